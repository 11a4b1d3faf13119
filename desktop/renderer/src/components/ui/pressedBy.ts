export const PRESSABLE = 'button, a[href], [role^=menuitem], [role=option]'

/** The button, link or line of a menu that a click or a key is meant for, also within the shell's own panels. */
export function pressedBy(event: Event): Element | null {
  const [target] = event.composedPath()
  return target instanceof Element ? target.closest(PRESSABLE) : null
}
