// Menus, dialogs and fields for a name take the keyboard for a while. Whoever works without a mouse goes on where
// they were before.

import { isKeyboardFree } from '../../../../../kits/freeKeyboard'

const PASSING = '[role=menu], [role=dialog], [role=alertdialog], [data-keyboard-passing]'

let place: HTMLElement | null = null
let isByKey = false

if (typeof window !== 'undefined') {
  addEventListener('focusin', ({ target }) => {
    if (target instanceof HTMLElement && !target.closest(PASSING)) place = target
  })
  for (const type of ['keydown', 'pointerdown'])
    addEventListener(
      type,
      () => {
        isByKey = type === 'keydown'
      },
      true,
    )
}

/** Whether the member's last press was a key. */
export const isKeyboardUsed = () => isByKey

/** What had the keyboard last. It may have gone from the page since. */
export const keyboardPlace = () => place

/** After a click the keys stay with the page, where Space plays and pauses. */
export function returnKeyboard(to: HTMLElement | null = place) {
  if (isByKey && isKeyboardFree()) to?.focus({ preventScroll: true })
}
