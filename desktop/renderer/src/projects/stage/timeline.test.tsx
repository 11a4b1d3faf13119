// @vitest-environment happy-dom
import { act, useState } from 'react'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { Span } from '../../../../../shared/server/finder'
import { FilmClock } from '../../player/clock'
import { control, fakeBridge, pressKey, show } from '../../state/testPage'
import { Timeline } from './Timeline'
import { drawn, lanesOf, moved, shownLane, type TimelineMark } from './timeRange'

/**
 * The end lies off the hundredths, so the rows show that only the dragged end is rounded: the
 * start pulled to 9 stops at 5.123 - 0.5 = 4.623 and becomes 4.62, while 5.123 stays.
 */
const part: Span = { from: 3, to: 5.123 }
test.each([
  { what: moved('from', 9, part, 0, 10), is: { from: 4.62, to: 5.123 } },
  { what: moved('from', -1, part, 0, 10), is: { from: 0, to: 5.123 } },
  { what: moved('to', 0, part, 0, 10), is: { from: 3, to: 3.5 } },
  { what: moved('to', 11, part, 0, 10), is: { from: 3, to: 10 } },
  { what: moved('move', 9, { from: 3, to: 5 }, 4, 10), is: { from: 8, to: 10 } },
  { what: moved('move', 0, { from: 3, to: 5 }, 4, 10), is: { from: 0, to: 2 } },
  { what: drawn(2, 6, 10), is: { from: 2, to: 6 } },
  { what: drawn(6.1, 6, 10), is: { from: 6, to: 6.5 } },
  { what: drawn(10, 9.9, 10), is: { from: 9.5, to: 10 } },
])('range $is', ({ what, is }) => expect(what).toEqual(is))

// The third mark ends at 3.001 and the fourth starts at 3, within the margin of 0.001, so both get
// lane 2. The last mark gets lane 4 from `lanesOf`, which `shownLane` folds into 3.
test('marks that touch share a lane, and the fourth takes all the others', () => {
  const mark = (from: number, to: number): TimelineMark => ({ id: '', from, to, className: '', dim: false })
  const lanes = lanesOf([mark(0, 9), mark(1, 9), mark(2, 3.001), mark(3, 9), mark(4, 9), mark(5, 9)])
  expect(lanes.map(({ lane }) => shownLane(lane))).toEqual([0, 1, 2, 2, 3, 3])
})

// Ten seconds on a strip of 1000 px.
beforeAll(() => {
  // happy-dom lays nothing out, so all elements get this one rectangle; 100 px are then one
  // second.
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue({ left: 0, width: 1000 } as DOMRect)
  Object.assign(HTMLElement.prototype, { setPointerCapture() {}, hasPointerCapture: () => true })
})
beforeEach(() => fakeBridge({ ryAddress: address => address }))

const labels = { strip: 'Strip', from: 'Start', to: 'End', move: 'Move', draw: 'Draw' }
/**
 * Keeps the range as a parent would, since `Timeline` takes it as a prop and hands changes to
 * `onRange`. Each render copies it to `latest`, where the tests read it.
 */
function Chooser({ film, start, disabled }: { film: FilmClock; start: Span; disabled: boolean }) {
  const [range, setRange] = useState(start)
  latest = range
  return (
    <Timeline
      projectId="a"
      here
      duration={10}
      film={film}
      range={range}
      onRange={setRange}
      disabled={disabled}
      labels={labels}
    />
  )
}
let latest: Span
async function timeline(start: Span, disabled = false) {
  const film = new FilmClock(30)
  film.setDuration(10)
  await show(<Chooser film={film} start={start} disabled={disabled} />)
  return film
}
/**
 * All three events go to the element that was pressed, as they would under pointer capture. Each
 * has its own `act`, so React has rendered the result of one before the next arrives.
 */
async function drag(uiId: string, from: number, to: number, button = 0) {
  const at = (type: string, clientX: number) =>
    act(async () => {
      const event = new PointerEvent(type, { clientX, button, pointerType: 'mouse', bubbles: true })
      control(uiId).dispatchEvent(event)
    })
  await at('pointerdown', from)
  await at('pointermove', to)
  await at('pointerup', to)
}

// The first row moves exactly 5 px, which still counts as a press: the time goes to 7.05 and the
// range stays. With the whole video chosen, a drag on the part draws a new range, here 1 to 3,
// instead of moving the old one.
test.each([
  { uiId: 'seg-range', from: 700, to: 705, range: { from: 2, to: 4 }, time: 7.05 },
  { uiId: 'seg-range', from: 700, to: 900, range: { from: 7, to: 9 }, time: 9 },
  { uiId: 'seg-range-part', from: 300, to: 500, range: { from: 4, to: 6 }, time: 4 },
  { uiId: 'seg-range-to', from: 400, to: 900, range: { from: 2, to: 9 }, time: 9 },
  { uiId: 'seg-range-from', from: 200, to: 100, button: 2, range: { from: 2, to: 4 }, time: 0 },
  { uiId: 'seg-range-part', from: 300, to: 500, disabled: true, range: { from: 2, to: 4 }, time: 5 },
  { uiId: 'seg-range-to', from: 400, to: 900, disabled: true, range: { from: 2, to: 4 }, time: 0 },
  { uiId: 'seg-range-part', from: 300, to: 100, whole: true, range: { from: 1, to: 3 }, time: 1 },
])('$uiId dragged from $from to $to', async ({ uiId, from, to, button, disabled, whole, range, time }) => {
  const film = await timeline(whole ? { from: 0, to: 10 } : { from: 2, to: 4 }, disabled)
  await drag(uiId, from, to, button)
  expect(latest).toEqual(range)
  expect(film.time).toBeCloseTo(time)
})

test('keys on a grip move it and never reach the player', async () => {
  await timeline({ from: 2, to: 4 })
  const heard = vi.fn()
  addEventListener('keydown', heard)
  await pressKey(control('seg-range-to'), 'ArrowRight')
  await pressKey(control('seg-range-from'), 'ArrowLeft', { shiftKey: true })
  expect(latest).toEqual({ from: 1, to: 4.1 })
  // Home asks for the earliest end, which is half a second after the start at 1.
  await pressKey(control('seg-range-to'), 'Home')
  expect([latest, heard.mock.calls.length]).toEqual([{ from: 1, to: 1.5 }, 0])
  // Space is no key of the grip, so it does get through to the window.
  await pressKey(control('seg-range-to'), ' ')
  expect(heard.mock.calls.length).toBe(1)
  removeEventListener('keydown', heard)
})
