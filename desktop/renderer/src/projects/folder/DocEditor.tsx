// A document as plain text, saved while it is written. What could not be saved stays here, also when the member
// looks at something else meanwhile.
import { useEffect, useRef, useState } from 'react'
import { Button } from '../../components/ui/button'
import { bridge } from '../../state/bridge'
import { useStrings } from '../../words/useStrings'

/**
 * Counted from the last keystroke, as each change starts the wait anew.
 */
const SAVE_AFTER_MS = 600

type Doc = {
  text: string
  /** What the file held when it was last read or written. */
  saved: string
  /** What somebody else wrote into the file while this text was not saved yet. */
  theirs?: string
}
/**
 * Lives outside the component, so text that is not saved outlasts its unmounting; the next editor
 * for the same key starts from it.
 */
const unsaved = new Map<string, Doc>()

export function DocEditor(props: {
  dir: string
  path: string
  revision: string
  onSave: (path: string, text: string) => Promise<void>
}) {
  const { dir, path, revision, onSave } = props
  const { folder, docPlaceholder } = useStrings()
  const key = `${dir}/${path}`
  const [doc, setDoc] = useState<Doc | null>(() => unsaved.get(key) ?? null)
  // The newest document for code that runs after an await or from a timer, where `doc` may be that
  // of an older render.
  const latest = useRef(doc)
  // The text being written at this moment, or null when no write is running.
  const writing = useRef<string | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)

  // Every change of the document goes through here, so that the ref, the map and the state agree.
  function keep(next: Doc) {
    latest.current = next
    if (next.text === next.saved) unsaved.delete(key)
    else unsaved.set(key, next)
    setDoc(next)
  }

  async function save() {
    clearTimeout(timer.current)
    const now = latest.current
    // While another's text waits for a decision nothing is written, or it would be lost. A call
    // during a running write may return too: that write looks for newer text when it is done.
    if (!now || now.theirs !== undefined || now.text === now.saved || writing.current !== null) return
    writing.current = now.text
    try {
      await onSave(path, now.text)
      // Built on `latest`, not `now`, since typing may have gone on. If "ab" was sent and "abc"
      // stands by now, `saved` becomes "ab" and the text stays "abc", still unsaved.
      keep({ ...latest.current!, saved: now.text })
    } catch {
      return // said by whoever refused; the text stays for the next try
    } finally {
      writing.current = null
    }
    if (latest.current!.text !== now.text) void save()
  }
  // The timer and the page listener outlive a render; through this ref they reach the newest
  // `path` and `onSave`.
  const newestSave = useRef(save)
  useEffect(() => {
    newestSave.current = save
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: read again whenever the folder has changed
  useEffect(() => {
    let live = true
    bridge()
      .projectFileText(dir, path)
      .then(text => {
        const now = latest.current
        // Text equal to `saved` or to the write under way is our own and no conflict.
        if (!live || text === null || text === now?.saved || text === writing.current) return
        // With "a" saved and "ab" typed, a file that now holds "ax" sets `theirs`; without typing,
        // "ax" is simply taken over.
        const isUntouched = !now || now.text === now.saved || now.text === text
        keep(isUntouched ? { text, saved: text } : { ...now, theirs: text })
      })
      .catch(() => {})
    return () => {
      live = false
    }
  }, [dir, path, revision])

  useEffect(() => {
    const saveNow = () => void newestSave.current()
    addEventListener('pagehide', saveNow)
    return () => {
      removeEventListener('pagehide', saveNow)
      // Leaving before the delay is over would otherwise put off the last words.
      saveNow()
    }
  }, [])

  const settle = (text: string) => {
    // Their text counts as what the file holds. Keeping mine then differs from it and is written;
    // taking theirs equals it, so the save returns at once.
    keep({ text, saved: latest.current!.theirs! })
    void save()
  }
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      {doc?.theirs !== undefined && (
        <div role="alert" className="flex flex-wrap items-center gap-2 border-b bg-warning/10 px-4 py-2">
          <span className="min-w-0 flex-1">{folder.text}</span>
          <Button size="xs" variant="outline" onClick={() => settle(doc.text)}>
            {folder.mine}
          </Button>
          <Button size="xs" variant="outline" onClick={() => settle(doc.theirs!)}>
            {folder.theirs}
          </Button>
        </div>
      )}
      <textarea
        data-ui-id="project-doc"
        aria-label={path}
        disabled={!doc}
        value={doc?.text ?? ''}
        placeholder={docPlaceholder}
        spellCheck={false}
        onChange={({ currentTarget }) => {
          keep({ ...doc!, text: currentTarget.value })
          clearTimeout(timer.current)
          timer.current = setTimeout(() => void newestSave.current(), SAVE_AFTER_MS)
        }}
        onBlur={() => void save()}
        className="min-h-40 flex-1 resize-none bg-transparent px-6 py-5 text-sm leading-6 outline-none"
      />
    </div>
  )
}
