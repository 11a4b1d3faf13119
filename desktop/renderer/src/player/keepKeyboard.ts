// An effect is looked at and never typed into, yet its code can call the keyboard to itself while the member types.
// Newer browsers refuse that by the page's rules. In all others the page sees it happen and takes the keyboard back.

/** A busy browser takes its time between the field that loses the keyboard and the frame that gets it. */
const SAME_MOMENT_MS = 1000

/** One frame can take the keyboard from another, and no event tells. */
const LOOK_AGAIN_MS = 100

/** Tells when a frame in the box took the keyboard. */
export function keepKeyboard(box: HTMLElement, onTaken: () => void): () => void {
  let left: FocusEvent | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  const onFocusOut = (event: FocusEvent) => {
    left = event
  }
  /** `thief` is told even if it has lost the keyboard again, be it to the member or to another frame. */
  function takeBack(thief: Element | null, field: EventTarget | null) {
    if (!(thief instanceof HTMLIFrameElement) || !box.isConnected) return
    if (box.contains(thief)) {
      onTaken()
      if (document.activeElement === thief) {
        thief.blur()
        if (field instanceof HTMLElement) field.focus({ preventScroll: true })
      }
    }
    clearTimeout(timer)
    timer = setTimeout(() => takeBack(document.activeElement, field), LOOK_AGAIN_MS)
  }
  const onBlur = ({ timeStamp }: Event) => {
    const thief = document.activeElement
    const field = left && timeStamp - left.timeStamp < SAME_MOMENT_MS ? left.target : null
    setTimeout(() => takeBack(thief, field)) // only then has the browser finished handing it over
  }
  document.addEventListener('focusout', onFocusOut)
  addEventListener('blur', onBlur)
  return () => {
    clearTimeout(timer)
    document.removeEventListener('focusout', onFocusOut)
    removeEventListener('blur', onBlur)
  }
}
