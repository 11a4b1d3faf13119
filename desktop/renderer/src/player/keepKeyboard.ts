// An effect is looked at and never typed into, yet its code can call the keyboard to itself while the member types.
// Newer browsers refuse that by the page's rules. In all others the page sees it happen and takes the keyboard back.

/** A busy browser takes its time between the field that loses the keyboard and the frame that gets it. */
const SAME_MOMENT_MS = 1000

/** Tells when a frame in the box took the keyboard. */
export function keepKeyboard(box: HTMLElement, onTaken: () => void): () => void {
  let left: FocusEvent | null = null
  const onFocusOut = (event: FocusEvent) => {
    left = event
  }
  const onBlur = ({ timeStamp }: Event) => {
    const thief = document.activeElement
    if (!(thief instanceof HTMLIFrameElement) || !box.contains(thief)) return
    const field = left && timeStamp - left.timeStamp < SAME_MOMENT_MS ? left.target : null
    // Only then has the browser finished handing it over.
    setTimeout(() => {
      onTaken()
      if (document.activeElement !== thief) return // the member was quicker
      thief.blur()
      if (field instanceof HTMLElement) field.focus({ preventScroll: true })
    })
  }
  document.addEventListener('focusout', onFocusOut)
  addEventListener('blur', onBlur)
  return () => {
    document.removeEventListener('focusout', onFocusOut)
    removeEventListener('blur', onBlur)
  }
}
