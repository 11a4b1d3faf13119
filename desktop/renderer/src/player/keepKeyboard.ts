// An effect is looked at and never typed into, yet its code can call the keyboard to itself while the member types.
// Newer browsers refuse that by the page's rules. In all others the page sees it happen and takes the keyboard back.

/** Tells of every frame in the box that took the keyboard, once the member has it again. */
export function keepKeyboard(box: HTMLElement, onTaken: () => void): () => void {
  let left: EventTarget | null = null
  const onFocusOut = ({ target }: FocusEvent) => {
    left = target
    setTimeout(() => {
      left = null
    })
  }
  const onBlur = () => {
    const thief = document.activeElement
    if (!(thief instanceof HTMLIFrameElement) || !box.contains(thief)) return
    const field = left
    // Only then has the browser finished handing it over.
    setTimeout(() => {
      thief.blur()
      if (field instanceof HTMLElement) field.focus({ preventScroll: true })
      onTaken()
    })
  }
  document.addEventListener('focusout', onFocusOut)
  addEventListener('blur', onBlur)
  return () => {
    document.removeEventListener('focusout', onFocusOut)
    removeEventListener('blur', onBlur)
  }
}
