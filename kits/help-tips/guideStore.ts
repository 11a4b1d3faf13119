// The guides that a page offers, how far the member is in each, and what the panel shows.
import { isRecord } from '../../shared/narrow'
import { createStore } from './store'

export type GuideDoc = {
  id: string
  /** Where its text lies. */
  path: string
  markdown: string
  /** Orders the guides of a panel, and names them there. */
  group: GuideGroup
  groupLabel?: string
  save?: (markdown: string) => Promise<void>
}
export const GROUP_ORDER = ['mockup', 'page', 'app', 'basics'] as const
export type GuideGroup = (typeof GROUP_ORDER)[number]

/** "waiting" and "missing": a control that is not there yet, or not there any more. */
export type Mark = 'done' | 'waiting' | 'missing'

export type GuideProgress = {
  /** Marks of what was followed, for each guide. */
  done: Readonly<Record<string, readonly string[]>>
  greeted: readonly string[]
}

export type GuideState = {
  docs: Readonly<Record<string, GuideDoc>>
  progress: GuideProgress
  /** Marks that go with the page, under the guide's id, "#" and the mark's key. */
  transient: Readonly<Record<string, 'waiting' | 'missing'>>
  open: boolean
  selected: string | null
  /** The guide that is new to the member, and greets them. */
  greeting: string | null
  /** There is a guide that the member has not seen. */
  dot: boolean
}

export const guideStore = createStore<GuideState>({
  docs: {},
  progress: { done: {}, greeted: [] },
  transient: {},
  open: false,
  selected: null,
  greeting: null,
  dot: false,
})
/**
 * The line at which a guide goes on by itself, also when its panel is opened again. Each request is an object of its own,
 * so that none is missed.
 */
export const nextStepStore = createStore<{ doc: string; line: number } | null>(null)

const change = (patch: (state: GuideState) => Partial<GuideState>) =>
  guideStore.set(state => ({ ...state, ...patch(state) }))

export const registerGuideDoc = (doc: GuideDoc) =>
  change(({ docs }) => ({ docs: { ...docs, [doc.id]: doc } }))

/** Shows the new text at once. Fails when it could not be saved. */
export async function saveGuide(id: string, markdown: string) {
  const doc = guideStore.get().docs[id]
  if (!doc) return
  registerGuideDoc({ ...doc, markdown })
  await doc.save?.(markdown)
}

export const openGuidePanel = (id?: string) =>
  change(({ selected }) => ({ open: true, dot: false, greeting: null, selected: id ?? selected }))
export const closeGuidePanel = () => change(() => ({ open: false, greeting: null }))
export const selectGuide = (id: string) => change(() => ({ selected: id, greeting: null }))

export const isDoneIn =
  ({ progress }: GuideState, id: string) =>
  (key: string) =>
    progress.done[id]?.includes(key) === true

export const markOf = (state: GuideState, id: string, key: string): Mark | undefined =>
  isDoneIn(state, id)(key) ? 'done' : state.transient[`${id}#${key}`]

export function setMark(id: string, key: string, mark: Mark | null) {
  change(({ transient, progress }) => {
    const { [`${id}#${key}`]: _old, ...others } = transient
    const keys = progress.done[id] ?? []
    const done = mark === 'done' ? [...new Set([...keys, key])] : keys.filter(one => one !== key)
    return {
      transient: mark === 'waiting' || mark === 'missing' ? { ...others, [`${id}#${key}`]: mark } : others,
      progress: { ...progress, done: { ...progress.done, [id]: done } },
    }
  })
  keepProgress()
}

export function resetMarks(id: string) {
  change(({ transient, progress }) => {
    const { [id]: _old, ...done } = progress.done
    const others = Object.entries(transient).filter(([key]) => !key.startsWith(`${id}#`))
    return { transient: Object.fromEntries(others), progress: { ...progress, done } }
  })
  nextStepStore.set(next => (next?.doc === id ? null : next))
  keepProgress()
}

let keptUnder: string | null = null

/** From now on the progress is kept in the page's storage under this key. */
export function loadGuideProgress(storageKey: string) {
  keptUnder = storageKey
  const { done, greeted } = readProgress(storageKey)
  change(() => ({
    progress: {
      done: Object.fromEntries(
        Object.entries(isRecord(done) ? done : {}).flatMap(([id, keys]) =>
          Array.isArray(keys) ? [[id, texts(keys)]] : [],
        ),
      ),
      greeted: Array.isArray(greeted) ? texts(greeted) : [],
    },
  }))
}

const texts = (list: unknown[]) => list.filter(one => typeof one === 'string')

function readProgress(storageKey: string) {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(storageKey) ?? 'null')
    return isRecord(kept) ? kept : {}
  } catch {
    return {} // storage that refuses, or a text that nobody can read: the member begins anew
  }
}

/** At once: a window may close right after a step. */
function keepProgress() {
  if (!keptUnder) return
  try {
    localStorage.setItem(keptUnder, `${JSON.stringify(guideStore.get().progress, null, 2)}\n`)
  } catch {
    // the ticks last as long as the page
  }
}
