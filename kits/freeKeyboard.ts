/** Nothing on the page has the keyboard: what had it may just have gone. */
export const isKeyboardFree = () => !document.activeElement || document.activeElement === document.body

/**
 * For `onCloseAutoFocus` of menus and dialogs. They give the keyboard back once they have faded out, which takes a slow
 * computer long enough for the member to be elsewhere: the next key must arrive there.
 */
export function keepKeyboard(event: Event) {
  if (!isKeyboardFree()) event.preventDefault()
}
