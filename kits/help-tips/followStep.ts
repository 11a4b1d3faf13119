// What a press on a word of the guide does, and how the guide goes on after it. Marks are read when they are needed:
// the member may have pressed something while a control was waited for.
import { isKeyboardFree } from '../freeKeyboard'
import { type GuideLine, parseGuide } from './guideMarkdown'
import { firstUndoneBefore, lineDone, markKey, stepLines, stepTargets } from './guideSteps'
import { type GuideDoc, guideStore, isDoneIn, nextStepStore, setMark } from './guideStore'
import { type HelpHost, requestOpenPage } from './helpHost'
import { clearPointer, pointAt, pointedStore, presentNow, scheduleNext } from './pointing'
import { createStore } from './store'

const CHAIN_DELAY_MS = 200
const OPTIONAL_WAIT_MS = 800

/** The word whose control is looked for right now. Each search is an object of its own: a word may be pressed again. */
export const soughtStore = createStore<{ doc: string; key: string } | null>(null)

const isDoneNow = (doc: GuideDoc) => isDoneIn(guideStore.get(), doc.id)

type Step = { doc: GuideDoc; line: GuideLine; host: HelpHost }

/**
 * Points at a word's control, or opens its page. What the guide begins by itself opens no pages and leaves no notes: it
 * stops where it cannot go on.
 */
export async function followStep(step: Step, position: number, byGuide = false): Promise<void> {
  const { doc, line, host } = step
  const targets = stepTargets(line)
  const target = targets[position]
  if (!target) return
  const { link, label, index } = target
  const key = markKey(line.line, index)
  const mark = (now: 'done' | 'waiting' | 'missing' | null) => setMark(doc.id, key, now)
  const undoneBefore = () => firstUndoneBefore(targets, position, line.line, isDoneNow(doc))

  if (link.kind === 'go') {
    if (byGuide) return
    clearPointer()
    requestOpenPage(link.page)
    mark('done')
    return goOn(step, position)
  }
  const earlier = undoneBefore()
  if (earlier !== null && !presentNow(link)) {
    if (!byGuide) await followStep(step, earlier)
    return
  }

  if (!byGuide) mark(null)
  const sought = { doc: doc.id, key }
  soughtStore.set(sought)
  const before = document.activeElement
  const result = await pointAt({
    target: link.optional ? { wait: OPTIONAL_WAIT_MS, ...link } : link,
    ...(!byGuide && { navigate: requestOpenPage }),
    onHit() {
      mark('done')
      goOn(step, position)
    },
  })
  soughtStore.set(now => (now === sought ? null : now))
  if (byGuide || result === 'cancelled') return
  if (result === 'missing') {
    if (link.optional) {
      mark('done')
      return position + 1 < targets.length ? followStep(step, position + 1) : pointNextStep(doc, line.line)
    }
    const open = undoneBefore()
    if (open !== null) return followStep(step, open)
    return mark(isEarlierLineOpen(doc, line) ? 'waiting' : 'missing')
  }
  if (result === 'soft') host.tell(host.words.soft(label))
  const control = pointedStore.get()?.control
  // It may have come late, when the member is about to press something else.
  const isElsewhere = !isKeyboardFree() && document.activeElement !== before
  const isWriting = document.activeElement?.matches('input, textarea, [contenteditable]')
  if (host.isKeyboardUsed() && !isElsewhere && !isWriting && control instanceof HTMLElement)
    control.focus({ preventScroll: true })
}

const isEarlierLineOpen = (doc: GuideDoc, { line }: GuideLine) =>
  stepLines(parseGuide(doc.markdown)).some(step => step.line < line && !lineDone(step, isDoneNow(doc)))

function goOn(step: Step, position: number) {
  if (position + 1 < stepTargets(step.line).length)
    scheduleNext(() => void followStep(step, position + 1), CHAIN_DELAY_MS)
  else pointNextStep(step.doc, step.line.line)
}

function pointNextStep({ id }: GuideDoc, after: number) {
  const doc = guideStore.get().docs[id]!
  const isDone = isDoneNow(doc)
  const next = stepLines(parseGuide(doc.markdown)).find(step => step.line > after && !lineDone(step, isDone))
  if (next) nextStepStore.set({ doc: id, line: next.line })
}

/** Follows a request to go on at this line. */
export function followNext(step: Step) {
  const { doc, line } = step
  const isDone = isDoneNow(doc)
  const first = stepTargets(line).findIndex(({ index }) => !isDone(markKey(line.line, index)))
  if (first >= 0) scheduleNext(() => void followStep(step, first, true), CHAIN_DELAY_MS)
}
