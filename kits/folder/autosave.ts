// Keeps one text in step with its file while the member types: saved a pause after the last keystroke, changes made
// elsewhere taken over, and the member asked where both sides changed. No typed text is ever dropped but by choice.

/** What the file holds. A revision is the store's own business; without one, texts are compared. */
export type Copy = { text: string; revision?: unknown }

export type AutosaveStore = {
  /** Fails when the text cannot be read. */
  read(): Promise<Copy>
  /** Fails when nothing was saved; answers "conflict" when the file has moved on since `based`. */
  write(text: string, based?: unknown): Promise<{ revision?: unknown } | 'conflict' | undefined>
}

/** Typed text that is in no file yet, and the file's text that it was typed over. */
export type Unsaved = { text: string; disk: Copy | null }

export type AutosaveOptions = {
  delayMs: number
  /** Known before the first read: shown at once. */
  initial?: Copy
  /** Left over from when this text was open before. */
  unsaved?: Unsaved | null
  same?: (left: string, right: string) => boolean
  onChange: () => void
}

/** How many of its own saves it knows again when the file is read. */
const ECHOES = 8

export function createAutosave(store: () => AutosaveStore, options: AutosaveOptions) {
  const { delayMs, initial, unsaved, onChange, same = (left, right) => left === right } = options
  let body: string | null = unsaved?.text ?? initial?.text ?? null
  let disk: Copy | null = unsaved?.disk ?? initial ?? null
  let pending: string | null = unsaved?.text ?? null
  let outgoing: string | null = null
  let conflict: { theirs: Copy | null } | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let isOpen = true

  const inFlight = new Set<Promise<void>>()
  let writes = 0
  let landed = 0
  let reads = 0
  let isReadQueued = false
  let echoes: Copy[] = []

  const isSameCopy = (left: Copy, right: Copy) =>
    left.revision !== undefined && right.revision !== undefined
      ? left.revision === right.revision
      : same(left.text, right.text)

  async function allWritten() {
    while (inFlight.size > 0) await Promise.all(inFlight)
  }

  async function read(): Promise<void> {
    if (inFlight.size > 0) {
      isReadQueued = true
      return
    }
    const writesBefore = writes
    const own = ++reads
    let copy: Copy
    try {
      copy = await store().read()
    } catch {
      // Better an empty page to write on than waiting for ever; the store guards what it could not read.
      if (isOpen && !disk && pending === null && body === null) show('')
      return
    }
    if (!isOpen || own !== reads) return
    if (writes !== writesBefore) return read()
    if ((disk && isSameCopy(copy, disk)) || echoes.some(echo => isSameCopy(copy, echo))) return
    if (pending !== null && !same(pending, copy.text)) enterConflict(copy)
    else adopt(copy)
  }

  function show(text: string) {
    body = text
    onChange()
  }
  function adopt(copy: Copy) {
    clearTimeout(timer)
    disk = copy
    pending = null
    conflict = null
    echoes = []
    show(copy.text)
  }
  function enterConflict(theirs: Copy | null) {
    clearTimeout(timer)
    conflict = { theirs }
    onChange()
  }

  function write(text: string, based: unknown) {
    const order = ++writes
    outgoing = text
    if (pending === text) pending = null
    const isNewest = () => writes === order
    const putBack = () => {
      // A newer text on its way, or typed since, must not give way to this one.
      if (isNewest()) pending ??= text
    }
    const work = store()
      .write(text, based)
      .then(
        answer => {
          if (isNewest()) outgoing = null
          if (answer === 'conflict') {
            putBack()
            return enterConflict(null)
          }
          if (order < landed) return
          landed = order
          disk = { text, revision: answer?.revision }
          echoes = [...echoes, disk].slice(-ECHOES)
        },
        () => {
          if (isNewest()) outgoing = null
          putBack()
        },
      )
      .then(() => {
        inFlight.delete(work)
        onChange()
        if (inFlight.size > 0 || !isReadQueued || !isOpen) return
        isReadQueued = false
        void read()
      })
    inFlight.add(work)
  }

  async function flush() {
    clearTimeout(timer)
    // Each save is based on the revision that the one before it gave.
    if (disk?.revision !== undefined) await allWritten()
    if (pending !== null && !conflict) {
      const newest = outgoing ?? disk?.text
      if (newest !== undefined && same(pending, newest)) pending = null
      else write(pending, disk?.revision)
    }
    await allWritten()
  }
  const flushLater = () => {
    clearTimeout(timer)
    timer = setTimeout(() => void flush(), delayMs)
  }
  if (pending !== null) flushLater()

  return {
    /** Null until anything is known. */
    body: () => body,
    isInConflict: () => conflict !== null,
    /** The newest text, wherever it is. */
    text: () => pending ?? outgoing ?? disk?.text ?? null,
    unsaved(): Unsaved | null {
      const text = pending ?? outgoing
      return text === null ? null : { text, disk }
    },
    read,
    flush,
    edit(text: string, now = false) {
      pending = text
      show(text)
      clearTimeout(timer)
      if (conflict) return
      if (now) void flush()
      else flushLater()
    },
    async resolve(choice: 'mine' | 'theirs') {
      if (!conflict) return
      const { theirs } = conflict
      if (choice === 'theirs') {
        const copy =
          theirs ??
          (await store()
            .read()
            .catch(() => null)) // still unreadable: the question stays
        if (copy && isOpen) adopt(copy)
        return
      }
      conflict = null
      if (theirs) disk = theirs
      onChange()
      await allWritten()
      if (pending !== null && !conflict) write(pending, theirs?.revision)
      await allWritten()
    },
    /** Saves what is unsaved and looks at nothing more. */
    close() {
      isOpen = false
      void flush()
    },
  }
}
