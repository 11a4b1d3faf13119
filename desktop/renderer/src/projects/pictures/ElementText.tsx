// The words of a picture's element, to be typed anew. They are saved while the member types, and the picture follows.
import { LoaderCircle, RotateCcw } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { Cue } from '../../../../../shared/effectFormat'
import { Button } from '../../components/ui/button'
import { parseCues } from '../../player/pack'
import { bridge } from '../../state/bridge'
import { resolveNames } from '../../state/projects'
import { useStrings } from '../../words/useStrings'
import { withWords, wordsOf } from './elementWords'
import { dropWords, keepWords, unsavedWords } from './unsavedWords'

/**
 * The pause after the last letter before a save goes out; each further letter starts it again.
 */
const QUIET_MS = 700
const MOST_CHARS = 400
/**
 * The box asks for as many rows as the text has lines, up to this: two lines ask for 2, six for 4.
 */
const MOST_ROWS = 4

type Element = {
  projectId: string
  styleId: string
  effect: string
  /**
   * A cue that is null or has no lines leaves `original` as the text on show.
   */
  cue: Cue | null
  original: string
  /** Hears every letter, and null once nothing is being typed any more. */
  onTyping: (text: string | null) => void
}

/**
 * The box shows what `useWords` answers and holds no text itself. Leaving the box, Enter and retry
 * all call `save()` without a text, so each sends the newest one typed.
 */
export function ElementText(props: Element) {
  const { original } = props
  const { fx, pic, retry } = useStrings()
  const { shown, busy, wordless, failed, type, save, drop } = useWords(props)
  const box = useRef<HTMLTextAreaElement>(null)
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1">
      <div className="relative">
        <textarea
          ref={box}
          data-ui-id="pic-text"
          aria-label={fx.props.text}
          value={shown}
          rows={Math.min(MOST_ROWS, shown.split('\n').length)}
          maxLength={MOST_CHARS}
          spellCheck={false}
          readOnly={busy && wordless}
          onChange={event => type(event.target.value)}
          onBlur={() => save()}
          onKeyDown={event => {
            // Enter saves only where the original is a single line; otherwise it breaks the line,
            // as Shift+Enter does. While an input method is composing, Enter belongs to it and
            // must not save.
            const { key, shiftKey, nativeEvent } = event
            if (key === 'Escape') drop()
            if (key !== 'Enter' || shiftKey || nativeEvent.isComposing || original.includes('\n')) return
            event.preventDefault()
            save()
          }}
          className={
            'field-sizing-content block max-h-24 w-full resize-none rounded-md border border-input bg-card py-1.5 pr-9 pl-2.5 outline-none ' +
            'focus-visible:border-ring focus-visible:ring-[3px] focus-visible:ring-ring/50'
          }
        />
        {busy ? (
          <LoaderCircle aria-hidden className="absolute top-2 right-2.5 size-4 animate-spin opacity-60" />
        ) : (
          shown !== original && (
            <Button
              variant="ghost"
              size="icon-xs"
              data-ui-id="pic-text-reset"
              aria-label={pic.textReset}
              title={pic.textReset}
              onPointerDown={event => event.preventDefault()} // the text keeps the focus
              onClick={() => {
                // `type` puts the original in the box and clears the failure, then `save` stops
                // the timer that `type` started and acts at once. If the original is what is saved
                // already, nothing is sent and only the kept words go.
                type(original)
                save(original)
              }}
              className="absolute top-1 right-1"
            >
              <RotateCcw />
            </Button>
          )
        )}
      </div>
      {failed && (
        <div className="flex flex-col items-start gap-1.5 text-xs">
          <p role="status" data-ui-id="pic-text-failed" className="text-failure">
            {pic.textFailed}
          </p>
          <Button variant="outline" size="xs" data-ui-id="pic-text-retry" onClick={() => save()}>
            {retry}
          </Button>
        </div>
      )}
    </div>
  )
}

/**
 * Text lives in three places: `edit` for the screen, `now` for timers and running saves, and the
 * kept words for the next time the editor opens.
 */
function useWords(props: Element) {
  const { effect, cue, original } = props
  const saved = wordsOf(cue) ?? original
  const [edit, setEdit] = useState(() => unsavedWords(effect))
  const [busy, setBusy] = useState(false)
  // Words kept from an earlier visit that differ from the saved ones show as a failed save, so
  // retry is there at once.
  const [failed, setFailed] = useState(edit !== null && edit !== saved)
  // Once the props bring the cue that holds the typed words, the edit has done its work and
  // `shown` falls back to `saved`.
  if (edit !== null && edit === saved && !busy) setEdit(null)

  /** What saves go by, also once the editor is gone. */
  const now = useRef({
    props,
    cue,
    saved,
    edit,
    timer: undefined as ReturnType<typeof setTimeout> | undefined,
    isSaving: false,
    /** Typed while an earlier text was on its way. */
    next: null as string | null,
  }).current
  useLayoutEffect(() => {
    // This runs after every commit, so a timer or a save that outlives a render still finds the
    // latest values.
    now.props = props
    now.saved = saved
    now.edit = edit
  })
  // Between a save and its way back through the props, the saved cue is the newest.
  useLayoutEffect(() => {
    now.cue = cue
  }, [now, cue])

  // Only one save runs at a time. A text that comes during it replaces the one waiting in `next`:
  // with "a" on its way, "ab" and then "abc" lead to one more write, of "abc".
  function save(text = now.edit) {
    clearTimeout(now.timer)
    if (text === null) return
    if (now.isSaving) now.next = text
    else if (text !== now.saved) void saveAll(text)
    else dropWords(effect)
  }

  async function saveAll(first: string) {
    // The flag is set here and not read from `busy`, which changes only with the next render; a
    // second call before that would start a second save.
    now.isSaving = true
    setBusy(true)
    for (let text: string | null = first; text !== null; text = now.next) {
      now.next = null
      // Each round reads `now.cue` afresh, so a later text builds on the cue just written. An
      // exception counts as a failed write and does not end the loop.
      const written = await write(now.props, now.cue, text).catch(() => null)
      if (written) {
        now.cue = written
        now.saved = wordsOf(written)!
        // Letters typed during the write have replaced the kept words, and those must stay until
        // they are saved too.
        if (unsavedWords(effect) === text) dropWords(effect)
      }
      setFailed(!written)
      // The box takes over the words as written, which may differ from those typed: for a cue of
      // one line, "a" and "b" on two lines come back as "a b".
      const sent = text
      // What was typed meanwhile stays, and so does what could not be saved.
      setEdit(edit => (written && edit === sent ? wordsOf(written) : edit))
    }
    now.isSaving = false
    setBusy(false)
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: only the text is news
  useEffect(() => props.onTyping(edit), [edit])

  // The effect below runs only on mount, so it reaches the current `save` through this ref.
  // Closing the page or the editor then sends what still waits for the timer.
  const newest = useRef(save)
  newest.current = save
  useEffect(() => {
    const leave = () => newest.current()
    addEventListener('pagehide', leave)
    return () => {
      removeEventListener('pagehide', leave)
      leave()
    }
  }, [])

  return {
    shown: edit ?? saved,
    busy,
    wordless: wordsOf(cue) === null,
    failed,
    type(text: string) {
      setFailed(false)
      setEdit(text)
      // Set at once, as a blur may call `save` before the next commit copies the edit over.
      now.edit = text
      keepWords(effect, text)
      clearTimeout(now.timer)
      now.timer = setTimeout(() => save(), QUIET_MS)
    },
    save,
    drop() {
      clearTimeout(now.timer)
      // With null here, the blur that follows finds nothing to save.
      now.edit = null
      dropWords(effect)
      setFailed(false)
      setEdit(null)
    },
  }
}

/** Answers the cue as it was written, or null. Nothing waits before the first call: a leaving page gets it out. */
async function write(
  { projectId, styleId, effect }: Element,
  cue: Cue | null,
  text: string,
): Promise<Cue | null> {
  // A cue without words has to be given them first, and is then read back from the gallery, since
  // the words can only be put into a cue with lines.
  let wordy = cue
  if (wordsOf(wordy) === null) {
    if (!(await bridge().wordElement(projectId, styleId, resolveNames()))) return null
    wordy = parseCues((await bridge().galleryRead(effect))?.content)[0] ?? null
  }
  if (!wordy || wordsOf(wordy) === null) return null
  const next = withWords(wordy, text)
  return (await bridge().gallerySave(effect, next)) ? next : null
}
