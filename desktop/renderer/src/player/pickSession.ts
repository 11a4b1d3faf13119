// The talk with the picker's page: a copy of the effect that nobody sees, which paints every place in a colour of its
// own and tells what lies under a point. One question is out at a time, and only the last one's answer counts.
import type { Cue } from '../../../../shared/effectFormat'
import { isRecord } from '../../../../shared/narrow'
import type { FilmClock } from './clock'
import { textFields, textPlaces } from './cueText'
import { dyedCue } from './pack'
import {
  type PickSelection,
  pickedNow,
  pickPlanNow,
  SAME_POINT,
  same,
  setPicked,
  shownPick,
  thingsOf,
} from './picks'

/** How long a paused time must rest before the outline is measured again. */
const REST_MS = 60
const MOST_RELOADS = 3
/** A page that ran this long before an error was a usable one. */
const USABLE_MS = 5000

/** Reports after which a page goes on drawing: a missing font, and a notice of the browser that nothing failed by. */
export const isHarmlessReport = (message: string) =>
  message.startsWith('font: ') || message.startsWith('ResizeObserver loop')

type Question = { key: string; x: number; y: number; time: number; again: boolean }

export type PickSession = ReturnType<typeof createPickSession>

export function createPickSession(deps: {
  clock: Pick<FilmClock, 'time' | 'playing' | 'pause'>
  cue: () => Cue
  post: (message: object) => void
  /** Loads the page anew. */
  reload: () => void
  onAsking: (asking: { any: boolean; click: boolean }) => void
  nothingHere: () => void
}) {
  const { clock, cue, post, reload, onAsking, nothingHere } = deps
  let readyAtMs: number | null = null
  let reloads = 0
  let queued: object | null = null
  let question: Question | null = null
  let serial = 0
  let measureDue = false
  let restTimer: ReturnType<typeof setTimeout> | undefined

  function ask(about: { key: string; x: number; y: number }, again?: { keep: string[][]; show: string[] }) {
    const plan = pickPlanNow()
    if (!plan) return
    const original = cue()
    const message = {
      type: 'lumaquill-pick',
      id: ++serial,
      now: clock.time,
      original,
      cue: dyedCue(original, plan.cue) ?? original,
      styles: plan.styles,
      places: plan.places,
      // Of the cue that is drawn: what was typed and not saved yet can be picked too.
      texts: textFields(original)
        .filter(({ kind }) => kind === 'text')
        .map(field => ({ places: textPlaces(field), text: field.value })),
      ...(again ?? { x: about.x, y: about.y }),
    }
    question = { key: about.key, x: about.x, y: about.y, time: clock.time, again: again !== undefined }
    onAsking({ any: true, click: !again })
    if (readyAtMs !== null) post(message)
    else queued = message
  }

  /** Finds the picked things again in a picture that has changed. A click that is still out goes first. */
  function measure() {
    clearTimeout(restTimer)
    const selection = pickedNow()
    if (question && !question.again) {
      measureDue = true
      return
    }
    if (!selection || selection.key !== pickPlanNow()?.key || clock.playing) return
    ask(selection, {
      keep: selection.picks.map(({ places }) => places),
      show: shownPick(selection)?.places ?? [],
    })
  }

  function answered(picks: ReturnType<typeof thingsOf>) {
    const { key, x, y, time, again } = question!
    question = null
    onAsking({ any: false, click: false })
    const selection = pickedNow()
    if (again) {
      if (selection?.key === key && selection.picks.length === picks.length) {
        setPicked({ ...selection, picks, time })
      }
      return
    }
    setPicked(picks.length > 0 ? { key, x, y, time, picks, index: 0 } : null)
    if (picks.length === 0) nothingHere()
    const late = measureDue || !same(clock.time, time)
    measureDue = false
    if (late) measure()
  }

  function failed() {
    const wasClick = question !== null && !question.again
    const wasUsable = readyAtMs !== null && performance.now() - readyAtMs > USABLE_MS
    readyAtMs = null
    queued = null
    question = null
    measureDue = false
    onAsking({ any: false, click: false })
    if (wasClick) nothingHere()
    reloads = wasUsable ? 1 : reloads + 1
    if (reloads <= MOST_RELOADS) reload()
  }

  return {
    /** A click at shares of the effect's box, which is this large on the screen. */
    clicked(x: number, y: number, widthPx: number, heightPx: number) {
      clock.pause()
      if (x < 0 || x > 1 || y < 0 || y > 1) return setPicked(null)
      const plan = pickPlanNow()
      if (!plan) return
      if (reloads > MOST_RELOADS) return nothingHere()
      const selection = pickedNow()
      const samePoint =
        selection !== null &&
        selection.key === plan.key &&
        selection.picks.length > 1 &&
        same(selection.time, clock.time) &&
        Math.hypot((selection.x - x) * widthPx, (selection.y - y) * heightPx) < SAME_POINT
      if (!samePoint) return ask({ key: plan.key, x, y })
      setPicked({ ...selection, index: selection.index + 1 })
      measure()
    },

    /** Hears of every time while the clock is paused. */
    rested(time: number) {
      const selection = pickedNow()
      clearTimeout(restTimer)
      if (selection && !same(selection.time, time)) restTimer = setTimeout(measure, REST_MS)
    },
    cueChanged() {
      if (pickedNow()) measure()
    },

    received(data: unknown) {
      if (!isRecord(data)) return
      if (data.type === 'sceneforge-ready') {
        readyAtMs = performance.now()
        post({ type: 'sceneforge-cue', cue: cue() })
        if (queued) post(queued)
        queued = null
      } else if (data.type === 'sceneforge-error') {
        const message = String(data.message)
        // A page that listens goes on without the picture that it misses.
        const drawsOn = isHarmlessReport(message) || (readyAtMs !== null && message.endsWith(' missing'))
        if (!drawsOn) failed()
      } else if (data.type === 'lumaquill-picked' && data.id === serial && question) {
        reloads = 0
        answered(thingsOf(data.picks))
      }
    },

    /** The page is replaced by that of another effect or build. */
    replaced() {
      readyAtMs = null
      reloads = 0
    },
    end: () => clearTimeout(restTimer),
  }
}

/** The picks of a selection that may be shown: only at the moment at which they were measured. */
export const isOutlined = (
  selection: PickSelection | null,
  planKey: string | undefined,
  restTime: number | null,
) =>
  selection !== null &&
  selection.key === planKey &&
  selection.picks.length > 0 &&
  restTime !== null &&
  same(restTime, selection.time)
