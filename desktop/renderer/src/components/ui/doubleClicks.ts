import { PRESSABLE, pressedBy } from './pressedBy'

const nameOf = (element: Element) =>
  element.getAttribute('data-ui-id') ?? element.getAttribute('aria-label') ?? element.textContent

/**
 * Many people click twice where once is enough. The second click would already cancel the download that the first one
 * began, or answer the question that it opened. What was there before may be pressed as quickly as one likes.
 */
export function clickOnce() {
  let first: { button: Element | null; name: string | null; there: Set<Element> } | null = null
  addEventListener(
    'click',
    event => {
      const button = pressedBy(event)
      if (event.detail < 2 || !first) {
        first = {
          button,
          name: button && nameOf(button),
          there: new Set(document.querySelectorAll(PRESSABLE)),
        }
        return
      }
      // One element may be drawn as another button.
      const isNew = button && (button === first.button || !first.there.has(button))
      if (!isNew || nameOf(button) === first.name) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
}
