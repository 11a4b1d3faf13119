import { pressedBy } from './pressedBy'

/**
 * Browsers take a key that is held down for many presses. The second would already answer the menu or the question that
 * the first one opened.
 */
export const pressOnce = () =>
  addEventListener(
    'keydown',
    event => {
      if (!event.repeat || (event.key !== 'Enter' && event.key !== ' ')) return
      if (pressedBy(event)) event.preventDefault()
    },
    true,
  )
