// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { pressKey, show } from '../state/testPage'
import { SubtitleLines } from './SubtitleLines'

// Rows are grouped by 100, so index 99 ends the first block and the first ArrowDown must cross
// into the second.
test('a long list is one stop, at the line that plays, and arrows lead through it', async () => {
  const lines = Array.from({ length: 250 }, (_, index) => ({
    index: index + 1,
    start: index,
    end: index + 1,
    text: `${index}`,
  }))
  const onSeek = vi.fn()
  await show(<SubtitleLines lines={lines} now={{ index: 99, inside: true }} onSeek={onSeek} />)
  // Queried anew at each call, because the tab stop moves with the focus.
  const stops = () => [...document.querySelectorAll<HTMLElement>('button[tabindex="0"]')]
  const focused = () => document.activeElement?.textContent
  expect(stops().map(({ textContent }) => textContent)).toEqual([expect.stringMatching(/^100.*99$/)])
  await act(async () => stops()[0]!.focus())
  const arrow = (key: string) => pressKey(document.activeElement!, key)
  await arrow('ArrowDown')
  expect(focused()).toMatch(/^101/)
  expect(stops()).toEqual([document.activeElement])
  await arrow('End')
  // There is no row 250, so the focus stays on the last.
  await arrow('ArrowDown')
  expect(focused()).toMatch(/^250/)
  await act(async () => stops()[0]!.click())
  // The row adds 0.001 to its start of 249, to land inside the line.
  expect(onSeek).toHaveBeenCalledWith(249.001)
})
