// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test } from 'vitest'
import type { AddHubResult, ResultLine } from '../../../../../shared/server/finder'
import { control, fakeBridge, pressKey, show } from '../../state/testPage'
import { drawnLines } from './drawnLines'
import { LineList } from './LineList'

// Ninety lines make nine blocks of ten. L60 is in the seventh and L89 in the last, and LineList
// makes the block of the stop even when it is not near.
test('one line is a stop of the keyboard, also the spoken one far away, and arrows lead on from it', async () => {
  fakeBridge({})
  const lines = Array.from(
    { length: 90 },
    (_, at): ResultLine => ({ id: `L${at}`, start: at, end: at + 1, text: `Line ${at}` }),
  )
  const result: AddHubResult = { lines, flowers: {}, regular: null, videoTags: [], language: 'en' }
  const drawn = drawnLines(result, { regular: null, lines: {} }, [])
  // The outer element is needed: LineList looks for the closest `panel` to measure what is in
  // sight and to tell where the focus is.
  const list = (current: number) => (
    <div data-ui-id="panel">
      <LineList
        result={result}
        drawn={drawn}
        library={[]}
        filter="all"
        current={lines[current]}
        onPlay={() => {}}
        onStyle={() => {}}
      />
    </div>
  )
  // Names the row of each button that Tab can reach. A row has three: play, add to chat and style.
  // So the same id three times means that one row is the stop and no other is.
  const stops = () =>
    [...document.querySelectorAll<HTMLElement>('[data-line] button[tabindex="0"]')].map(
      button => button.closest<HTMLElement>('[data-line]')!.dataset.line,
    )
  const render = await show(list(0))
  expect(stops()).toEqual(['L0', 'L0', 'L0'])
  await render(list(60))
  expect(stops()).toEqual(['L60', 'L60', 'L60'])
  // The row of the line before is gone by now.
  await render(list(30))
  expect(stops()).toEqual(['L30', 'L30', 'L30'])

  await act(async () => control('style-L30').focus())
  await pressKey(control('style-L30'), 'ArrowDown')
  // The focus was on the third button of L30 and lands on the third of L31: arrows change the row,
  // not the control.
  expect(document.activeElement).toBe(control('style-L31'))
  await pressKey(control('style-L31'), 'End')
  expect(document.activeElement).toBe(control('style-L89'))

  // Its first look at the styles, and the way back.
  await act(async () => control('style-L89').click())
  // The first click has to mount the popover and open it at once, with the focus inside.
  expect(control('style-picker').contains(document.activeElement)).toBe(true)
  await pressKey(document.activeElement!, 'Escape')
  // Polled, because the focus need not be back at the moment the key press is over.
  await expect.poll(() => document.activeElement).toBe(control('style-L89'))
})
