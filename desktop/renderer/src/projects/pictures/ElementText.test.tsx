// @vitest-environment happy-dom
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Cue } from '../../../../../shared/effectFormat'
import { control, fakeBridge, isShown, press, pressKey, show } from '../../state/testPage'
import { ElementText } from './ElementText'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  // Words that could not be saved are kept for the next look, and would otherwise fill the box of
  // the following test.
  vi.useRealTimers()
  localStorage.clear()
})

const cueOf = (...texts: string[]): Cue => ({
  id: 'element_1',
  class: 'element',
  start: 0,
  end: 3,
  lines: texts.map(text => ({ text, color: 'red' })),
})

async function open(cue: Cue | null, original: string) {
  const saved: unknown[] = []
  // A save stays open until the test answers it, oldest first, so typing during a save can be
  // played.
  const answers: ((ok: boolean) => void)[] = []
  fakeBridge({
    gallerySave: (_id, next) => {
      saved.push((next.lines as { text: string }[]).map(({ text }) => text))
      return new Promise(resolve => answers.push(resolve))
    },
    // These two serve the picture that has no cue yet: it is worded first, and the file then read
    // holds a cue with the single line SUMMER.
    wordElement: async () => true,
    galleryRead: async () => ({ content: JSON.stringify({ cues: [cueOf('SUMMER')] }) }) as never,
  })
  const element = (now: Cue | null) => (
    <ElementText projectId="p" styleId="S1" effect="fx" original={original} cue={now} onTyping={() => {}} />
  )
  const render = await show(element(cue))
  const box = () => control('pic-text') as HTMLTextAreaElement
  const type = (text: string) =>
    act(async () => {
      // React remembers the value set through the element's own property and ignores an input
      // event that brings no change. The setter of the prototype goes round that memory, so the
      // event counts as typing.
      Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')!.set!.call(box(), text)
      box().dispatchEvent(new Event('input', { bubbles: true }))
    })
  return {
    saved,
    box,
    type,
    bringBack: (now: Cue) => render(element(now)),
    // Rendering nothing unmounts the box, as when the member goes elsewhere.
    leave: () => render(null),
    wait: (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms)),
    answer: (ok: boolean) => act(async () => answers.shift()!(ok)),
  }
}

test('words are saved once typing rests; what is typed meanwhile stays, and is saved after them', async () => {
  const { saved, box, type, wait, answer, bringBack } = await open(cueOf('SUMMER'), 'SUMMER')
  await type('W')
  await wait(500)
  await type('WI')
  // The second letter came at 500 ms and began the wait of 700 anew. The save is therefore due at
  // 1200 ms, and this stops at 1199.
  await wait(699)
  expect(saved).toEqual([])
  await wait(1)
  await type('WINTER')
  await wait(700)
  // WINTER has rested long enough too, but the save of WI is still open, and two must not run at
  // once.
  expect(saved).toEqual([['WI']])
  await answer(true)
  // The answer to WI neither puts the older word back in the box nor loses the newer one, which is
  // sent right away.
  expect([box().value, saved]).toEqual(['WINTER', [['WI'], ['WINTER']]])
  await answer(true)
  await bringBack(cueOf('WINTER'))
  expect(box().value).toBe('WINTER')
  await press('pic-text-reset')
  expect(saved.at(-1)).toEqual(['SUMMER'])
})

test('lines beyond those of the effect go on in its last; Enter saves only where there is one', async () => {
  const two = await open(cueOf('BIG', 'SALE'), 'BIG\nSALE')
  // Three lines meet an effect of two: a stays the first, and the rest is trimmed and joined to `b
  // c`.
  await two.type('a\nb \nc')
  expect((await pressKey(two.box(), 'Enter')).defaultPrevented).toBe(false)
  await two.leave() // what waits is saved
  expect(two.saved).toEqual([['a', 'b c']])

  const one = await open(cueOf('SUMMER'), 'SUMMER')
  await one.type('FALL')
  // During composition Enter confirms the choice of an input method, so it must not save
  // half-finished words.
  expect((await pressKey(one.box(), 'Enter', { isComposing: true })).defaultPrevented).toBe(false)
  expect(one.saved).toEqual([])
  // Saves at once, without waiting for the typing to rest.
  await pressKey(one.box(), 'Enter')
  expect(one.saved).toEqual([['FALL']])
})

test('words that could not be saved stay, here and for the next look, until they are; a picture learns its letters first', async () => {
  const first = await open(null, 'SUMMER')
  await first.type('FALL')
  await first.wait(700)
  expect([first.saved, isShown('pic-text-failed')]).toEqual([[['FALL']], false])
  await first.answer(false)
  expect([first.box().value, isShown('pic-text-failed')]).toEqual(['FALL', true])
  await press('pic-text-retry')
  expect(first.saved).toEqual([['FALL'], ['FALL']])
  await first.answer(false)
  await first.leave()
  // Leaving tried the save once more, and that attempt is refused as well, so the words are still
  // unsaved.
  await first.answer(false)

  const second = await open(cueOf('SUMMER'), 'SUMMER')
  // The cue says SUMMER, but the kept words win, and the failure is shown again with them.
  expect([second.box().value, isShown('pic-text-failed')]).toEqual(['FALL', true])
  await press('pic-text-retry')
  await second.answer(true)
  expect(isShown('pic-text-failed')).toBe(false)
  await second.leave()

  const third = await open(cueOf('FALL'), 'SUMMER')
  await third.type('F')
  // Escape goes back to the saved words of the cue, FALL, and not to the original SUMMER.
  await pressKey(third.box(), 'Escape')
  expect(third.box().value).toBe('FALL')
})
