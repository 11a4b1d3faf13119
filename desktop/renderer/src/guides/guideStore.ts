// How far the member is in the tutorial's guide, and whether its panel is open.
import { asList, isRecord } from '../../../../shared/narrow'
import { createStore } from '../state/createStore'

export const GUIDE = 'howto.pic'

type GuideState = {
  open: boolean
  /** Keys of what was pressed. */
  done: string[]
  /** What could not be shown: not there yet, or not there any more. */
  notes: Record<string, 'waiting' | 'missing'>
}

const PROGRESS = 'lumaquill.help:help/progress.json'

const guide = createStore<GuideState>({ open: false, done: readDone(), notes: {} })
export const getGuide = guide.get
export const useGuide = guide.use

export const openGuidePanel = () => guide.set({ open: true })
export const closeGuidePanel = () => guide.set({ open: false })

export function setMark(key: string, mark: 'done' | 'waiting' | 'missing' | null) {
  guide.set(({ done, notes }) => {
    const { [key]: _old, ...others } = notes
    const rest = done.filter(one => one !== key)
    return {
      done: mark === 'done' ? [...rest, key] : rest,
      notes: mark === null || mark === 'done' ? others : { ...others, [key]: mark },
    }
  })
  keepDone()
}

export function resetMarks() {
  guide.set({ done: [], notes: {} })
  keepDone()
}

function keptProgress() {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(PROGRESS) ?? 'null')
    return isRecord(kept) ? kept : {}
  } catch {
    return {} // storage that refuses, or a text that nobody can read: the member begins anew
  }
}

function readDone(): string[] {
  const { done } = keptProgress()
  const own = isRecord(done) ? asList(done[GUIDE]) : []
  return own.filter(key => typeof key === 'string')
}

function keepDone() {
  const { done, greeted = [] } = keptProgress()
  const progress = { done: { ...(isRecord(done) && done), [GUIDE]: guide.get().done }, greeted }
  try {
    localStorage.setItem(PROGRESS, `${JSON.stringify(progress, null, 2)}\n`)
  } catch {
    // the ticks last as long as the page
  }
}
