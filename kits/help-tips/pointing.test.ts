// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { PointLink } from './guideMarkdown'
import { clearPointer, pointAt, pointedStore } from './pointing'

test('a control that a new screen brings in the place of the one pointed at is brought into sight, too', async () => {
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 9, 9))
  const scrolled = vi.spyOn(Element.prototype, 'scrollIntoView')
  const card = () => {
    const element = document.body.appendChild(document.createElement('button'))
    element.dataset.uiId = 'card'
    return element
  }
  const first = card()
  await pointAt({ target: { ui: ['card'] } as PointLink, onHit: () => {} })
  // The successor has the same `data-ui-id` but is another element. The store has to notice the
  // change without a second `pointAt`, hence the wait.
  first.remove()
  const second = card()
  await vi.waitFor(() => expect(pointedStore.get()?.control).toBe(second))
  clearPointer()
  // `contexts` holds the `this` of each call, so this proves which elements were scrolled to, once
  // each and in order.
  expect(scrolled.mock.contexts).toEqual([first, second])
})
