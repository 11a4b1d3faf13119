/*
 * Checks the pane size and bar width that filmLayout answers for a given room, each case changing
 * a few values of one usual player.
 */
import { expect, test } from 'vitest'
import { filmLayout } from './filmLayout'

const usual = { barHeight: 32, count: 2, ratio: 16 / 9, titled: false, fit: 'box', maximized: false } as const

// Pane sizes are whole pixels, rounded down: 494 * 9 / 16 = 277.875 gives 277. In the last two
// cases the bar is wider than the 100 pixel pane, but no wider than the room of 200.
test.each([
  { player: { room: { width: 1000, height: 600 } }, pane: [494, 277], bar: 1000 },
  { player: { room: { width: 1000, height: 300 }, titled: true }, pane: [423, 238], bar: 858 },
  {
    player: { room: { width: 300, height: 0 }, count: 1, ratio: 9 / 16, fit: 'width' },
    pane: [300, 533],
    bar: 300,
  },
  { player: { room: { width: 600, height: 138 }, count: 1, ratio: 1 }, pane: [100, 100], bar: 280 },
  { player: { room: { width: 200, height: 138 }, count: 1, ratio: 1 }, pane: [100, 100], bar: 200 },
] as const)('$player', ({ player, pane, bar }) => {
  const { shared, barWidth } = filmLayout({ ...usual, ...player })
  expect([shared.width, shared.height]).toEqual(pane)
  expect(barWidth).toBe(bar)
})
