// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { control, isShown, pressKey, show } from '../../state/testPage'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from './dropdownMenu'
import { pressOnce } from './heldKeys'

test('a key that is held down opens a menu and chooses nothing in it, but writes on in a field', async () => {
  pressOnce()
  const choose = vi.fn()
  await show(
    <>
      <DropdownMenu>
        <DropdownMenuTrigger data-ui-id="menu" />
        <DropdownMenuContent>
          <DropdownMenuItem data-ui-id="first" onSelect={choose} />
        </DropdownMenuContent>
      </DropdownMenu>
      <textarea data-ui-id="field" />
    </>,
  )
  await pressKey(control('menu'), 'Enter')
  // pressOnce prevents the default in the capture phase, before the item's own key handler, which
  // then leaves the choice out.
  await pressKey(control('first'), 'Enter', { repeat: true })
  expect([isShown('first'), choose.mock.calls.length]).toEqual([true, 0])
  // A textarea does not match PRESSABLE, so pressedBy gives null and the repeated Enter stays a
  // new line.
  expect((await pressKey(control('field'), 'Enter', { repeat: true })).defaultPrevented).toBe(false)
  // A fresh press does choose, which shows that the zero above came from the repeat and not from a
  // deaf item.
  await pressKey(control('first'), 'Enter')
  expect(choose).toHaveBeenCalledOnce()
})
