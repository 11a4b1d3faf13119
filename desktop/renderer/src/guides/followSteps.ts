// What a press on a word of the guide does, and how the guide goes on by itself after it. Marks are read when they are
// needed: the member may have pressed something while a control was waited for.
import { toast } from 'sonner'
import { createStore } from '../state/createStore'
import { langNow } from '../state/lang'
import { stringsFor } from '../words/useStrings'
import { getGuide, setMark } from './guideStore'
import { type Guide, type GuideLine, isLineDone, stepsOf, type Target, targetsOf } from './guideText'
import { isThere, pointAt, scheduleNext } from './pointing'

const CHAIN_MS = 200

/** The word whose control is looked for right now. */
const looking = createStore<{ key: string | null }>({ key: null })
export const useLookedFor = () => looking.use(({ key }) => key)

const placeOf = (line: GuideLine, { key }: Target) => targetsOf(line).findIndex(one => one.key === key)
const firstOpenBefore = (line: GuideLine, target: Target) =>
  targetsOf(line)
    .slice(0, placeOf(line, target))
    .find(one => !isDone(one))
const isDone = ({ key }: Target) => getGuide().done.includes(key)

export type Follow = { guide: Guide; openPage: (page: string) => void }

/** Points at a target of a line. The guide itself opens no pages and leaves no notes: it stops where it cannot go on. */
export async function follow(ask: Follow, line: GuideLine, target: Target, byMember = true) {
  const { openPage } = ask
  const firstOpen = firstOpenBefore(line, target)
  if (firstOpen && !isThere(target.link)) {
    if (byMember) await follow(ask, line, firstOpen)
    return
  }
  if (byMember) setMark(target.key, null)
  looking.set({ key: target.key })
  const result = await pointAt(target.link, {
    ...(byMember && { openPage }),
    onHit() {
      setMark(target.key, 'done')
      goOn(ask, line, target)
    },
  })
  if (looking.get().key === target.key) looking.set({ key: null })
  if (!byMember) return
  const { guide: words } = stringsFor(langNow())
  if (result === 'soft') toast(words.soft(target.label))
  if (result !== 'missing') return
  const openBefore = firstOpenBefore(line, target)
  if (openBefore) return follow(ask, line, openBefore)
  const isEarlierOpen = stepsOf(ask.guide).some(
    step => step.line < line.line && !isLineDone(step, getGuide().done),
  )
  setMark(target.key, isEarlierOpen ? 'waiting' : 'missing')
}

function goOn(ask: Follow, line: GuideLine, hit: Target) {
  const next = targetsOf(line)[placeOf(line, hit) + 1]
  if (next) return scheduleNext(() => void follow(ask, line, next), CHAIN_MS)
  const { done } = getGuide()
  const nextLine = stepsOf(ask.guide).find(step => step.line > line.line && !isLineDone(step, done))
  const first = nextLine && targetsOf(nextLine).find(target => !isDone(target))
  if (first) scheduleNext(() => void follow(ask, nextLine, first, false), CHAIN_MS)
}
