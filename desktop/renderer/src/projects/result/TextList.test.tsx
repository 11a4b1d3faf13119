// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test } from 'vitest'
import type { ResultLine } from '../../../../../shared/server/finder'
import { control, pressKey, show } from '../../state/testPage'
import type { ResultModel } from './resultModel'
import { TextList } from './TextList'

test('Tab stops at the picked line, else where the member was last; arrows lead on', async () => {
  // The index serves as start, so a runs from 0 to 1, b from 1 to 2 and c from 2 to 3.
  const lines = ['a', 'b', 'c'].map((id, start): ResultLine => ({ id, start, end: start + 1, text: id }))
  // An empty map is enough, since a line without a style falls back to the neutral dot.
  const model = { byLine: new Map() } as unknown as ResultModel
  // Read anew at each call, because the stop moves with the focus.
  const stops = () => lines.map(({ id }) => control(`text-${id}`).tabIndex)
  await show(<TextList lines={lines} model={model} picked={lines[1]!} onPick={() => {}} />)
  expect(stops()).toEqual([-1, 0, -1])
  act(() => control('text-b').focus())
  await pressKey(control('text-b'), 'ArrowDown')
  expect([document.activeElement, stops()]).toEqual([control('text-c'), [-1, -1, 0]])
  await pressKey(control('text-c'), 'ArrowDown')
  // The ArrowDown before this was pressed on the last line and has nowhere to go; Home then leads
  // from there to the first.
  await pressKey(control('text-c'), 'Home')
  expect(stops()).toEqual([0, -1, -1])
})
