// @vitest-environment happy-dom
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { control, pressKey, show } from '../../desktop/renderer/src/state/testPage'
import { readWidth, sidebarMax, useSidebarSize } from './columnWidths'
import { clamp } from './ResizableDivider'
import { ResizableSidebar } from './ResizableSidebar'

// The lower limit wins over an upper one beneath it, so 50.4 within 100 and 80 is 100. Fractions
// round to whole pixels.
test.each([
  [50.4, 100, 80, 100],
  [150.6, 100, 300, 151],
  [250, 100, 200, 200],
  [260.5, 100, 300, 261],
])('%d within %d and %d is %d', (value, min, max, width) => expect(clamp(value, min, max)).toBe(width))

test.each([
  ['0', null],
  ['-5', null],
  ['abc', null],
  ['', null],
  ['260.5', 260.5],
])('a stored width "%s" reads as %s', (text, width) => {
  localStorage.setItem('w', text)
  expect(readWidth('w')).toBe(width)
})

test('the maximum gives way to the window, down to the minimum', () => {
  const limits = { min: 167, max: 420, keep: 553 }
  // A width of 0 leaves the maximum at 420. 500 - 553 is negative, so the minimum of 167 holds;
  // 900 - 553 gives 347; 1280 - 553 is 727, beyond 420.
  expect([0, 500, 900, 1280].map(containerWidth => sidebarMax({ ...limits, containerWidth }))).toEqual([
    420, 167, 347, 420,
  ])
})

/**
 * Grows with each call of Column, which lets a test show that a drag passes without one.
 */
let renders = 0
function Column({ side, windowWidth = 1280 }: { side: 'left' | 'right'; windowWidth?: number }) {
  renders++
  // At 1280 the maximum stays 640, as 1280 - 400 is more; at 700 it falls to 300.
  const size = useSidebarSize({
    storageKey: 'w',
    min: 239,
    max: 640,
    defaultWidth: 320,
    containerWidth: windowWidth,
    keep: 400,
  })
  return (
    <ResizableSidebar side={side} size={size} resizeLabel="Resize" resizeUiId="line" data-ui-id="panel" />
  )
}

const point = (type: string, clientX: number, button = 0) =>
  act(async () => {
    control('line').dispatchEvent(new PointerEvent(type, { pointerId: 1, clientX, button, bubbles: true }))
  })
const frame = () => act(() => new Promise(requestAnimationFrame))
const width = () => control('panel').style.width

beforeEach(() => {
  HTMLElement.prototype.setPointerCapture = vi.fn()
})

test('a drag shows widths without drawing the page again, and keeps the last one', async () => {
  await show(<Column side="left" />)
  await point('pointerdown', 320)
  // Read after the press, so that only renders during the moves would count.
  const rendersBefore = renders
  await point('pointermove', 350)
  await point('pointermove', 360)
  await frame()
  // 320 plus the 40 moved is 360. Storage is still empty, since a preview writes the style alone
  // and saving waits for the commit.
  expect([width(), renders, localStorage.getItem('w')]).toEqual(['360px', rendersBefore, null])
  await point('pointermove', 5000)
  await point('pointerup', 5000)
  expect([width(), localStorage.getItem('w'), document.body.style.cursor]).toEqual(['640px', '640', ''])
})

test('a press without movement and the other buttons keep nothing, a double click forgets', async () => {
  localStorage.setItem('w', '400')
  const render = await show(<Column side="left" />)
  await point('pointerdown', 400)
  await point('pointerup', 400)
  // Button 2 is the secondary one: its 50 px of movement must change nothing.
  await point('pointerdown', 400, 2)
  await point('pointermove', 450)
  await point('pointerup', 450)
  expect([width(), localStorage.getItem('w')]).toEqual(['400px', '400'])

  // The window takes room away and gives it back.
  await render(<Column side="left" windowWidth={700} />)
  // 700 - 400 leaves 300 to show, while the chosen 400 stays in state and comes back with the
  // wider window.
  expect(width()).toBe('300px')
  await render(<Column side="left" />)
  expect(width()).toBe('400px')

  await act(async () => {
    control('line').dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  })
  // The reset removes the stored entry, so the default of 320 applies again.
  expect([width(), localStorage.getItem('w')]).toEqual(['320px', null])
})

test('an arrow key moves the line its own way', async () => {
  await show(<Column side="right" />)
  // The panel lies right of its line, so ArrowRight narrows it: 320 - 16 is 304.
  await pressKey(control('line'), 'ArrowRight')
  expect(width()).toBe('304px')
  await pressKey(control('line'), 'ArrowRight', { shiftKey: true })
  expect(width()).toBe('256px')
  await pressKey(control('line'), 'ArrowRight', { shiftKey: true })
  // With Shift a step is 48: 256 would become 208, which the minimum lifts to 239.
  expect(width()).toBe('239px')
  await pressKey(control('line'), 'ArrowLeft')
  expect(width()).toBe('255px')
})
