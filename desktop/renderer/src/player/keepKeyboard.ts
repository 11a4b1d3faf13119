// An effect is looked at and never typed into, yet its code can call the keyboard to itself while the member types.
// Newer browsers refuse that by the page's rules. In all others the page sees it happen and takes the keyboard back.

/** A busy browser takes its time between the field that loses the keyboard and the frame that gets it. */
const SAME_MOMENT_MS = 1000

/** One frame can take the keyboard from another, and no event tells. */
const LOOK_AGAIN_MS = 100

/** Tells when a frame in the box took the keyboard. */
export function keepKeyboard(box: HTMLElement, onTaken: () => void): () => void {
  let left: FocusEvent | null = null
  /** Where the member was typing when a frame last got the keyboard. */
  let field: HTMLElement | null = null
  function takeBack(thief: Element | null) {
    if (!(thief instanceof HTMLIFrameElement) || !box.contains(thief)) return
    onTaken()
    // Another frame or the member may have it by now; where the thief is gone already, nobody has.
    if (document.activeElement !== thief && document.activeElement !== document.body) return
    thief.blur()
    field?.focus({ preventScroll: true })
  }
  const onFocusOut = (event: FocusEvent) => {
    left = event
  }
  const onBlur = ({ timeStamp }: Event) => {
    const thief = document.activeElement
    const from = left && timeStamp - left.timeStamp < SAME_MOMENT_MS ? left.target : null
    field = from instanceof HTMLElement ? from : null
    setTimeout(() => takeBack(thief)) // only then has the browser finished handing it over
  }
  const timer = setInterval(() => takeBack(document.activeElement), LOOK_AGAIN_MS)
  document.addEventListener('focusout', onFocusOut)
  addEventListener('blur', onBlur)
  return () => {
    clearInterval(timer)
    document.removeEventListener('focusout', onFocusOut)
    removeEventListener('blur', onBlur)
  }
}
