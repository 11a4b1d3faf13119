// @vitest-environment happy-dom

import { act, useState } from 'react'
import { expect, test } from 'vitest'
import { control, show } from '../../state/testPage'
import { clickOnce } from './doubleClicks'

/**
 * React keeps the same element for the first button when isOn flips, so one element turns from
 * 'download' into 'cancel', while each row button takes its own row away.
 */
function Downloads() {
  const [isOn, setOn] = useState(false)
  const [rows, setRows] = useState(['a', 'b', 'c'])
  return (
    <>
      <button type="button" data-ui-id={isOn ? 'cancel' : 'download'} onClick={() => setOn(!isOn)} />
      {rows.map(row => (
        <button
          key={row}
          type="button"
          data-ui-id={row}
          onClick={() => setRows(rows.filter(one => one !== row))}
        />
      ))}
    </>
  )
}

test('a double click presses no button that came with its first half, and the next of a row', async () => {
  clickOnce()
  await show(<Downloads />)
  const click = (id: string, detail: number) =>
    act(async () => void control(id).dispatchEvent(new MouseEvent('click', { bubbles: true, detail })))
  const shown = () => [...document.querySelectorAll('button')].map(button => button.dataset.uiId)
  await click('download', 1)
  // This is the element of the first click under a new name, so clickOnce stops the event and isOn
  // stays true.
  await click('cancel', 2)
  expect(shown()).toEqual(['cancel', 'a', 'b', 'c'])
  await click('cancel', 1)
  await click('a', 1)
  // 'b' was already there when 'a' was pressed, so its click goes through despite detail 2.
  await click('b', 2)
  expect(shown()).toEqual(['download', 'c'])
})
