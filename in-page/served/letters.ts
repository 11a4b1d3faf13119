// What the browser does with letters decides how a recording of them has to be drawn.

import { matrixOf } from './layers'
import { ownStyle } from './pageFiles'

/** Letters up to this size are pictures that the browser keeps, larger ones are drawn as shapes. */
const LARGEST_PICTURE = 250
/** Names that stand in a page of nothing but letters, moved and faded. */
const ONLY_LETTERS = new RegExp(
  `^(${[
    '<(div|span|p|b|i|em|strong|br|style)|root|background(-color)?',
    'position|left|right|top|bottom|inset|width|height|(min|max)-(width|height)|margin(-[a-z]+)?',
    'padding(-[a-z]+)?|overflow(-[xy])?|box-sizing|z-index|pointer-events|user-select',
    'display|flex(-[a-z]+)?|align-[a-z]+|justify-content|gap|column-gap|row-gap',
    'color|rgba?|opacity|transform(-origin)?|translate[XY]?|rotate|scale',
    'font(-[a-z]+)*|line-height|letter-spacing|text-(align|shadow|transform)|white-space',
    '-webkit-text-(stroke|fill)(-[a-z]+)?|paint-order',
  ].join('|')})$`,
)

/**
 * The browser reckons how far letters reach without the corners of their strokes, and records no further. Something
 * that nobody sees reaches beyond them. An outline of the letters' own would do more: what is faded or filtered lacks
 * those corners on the page, too.
 *
 * Answers whether the frame may be drawn in pieces: nothing in it looks different at a cut.
 */
export function prepareLetters(features: readonly string[]): boolean {
  const hasOnlyLetters = features.every(name => ONLY_LETTERS.test(name))
  const isStroked = features.some(name => name.startsWith('-webkit-text-stroke'))
  let largest = 0
  let hasPlates = false
  const corners = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity }
  function look(element: Element, stretchedBefore: number) {
    const style = getComputedStyle(element)
    hasPlates ||= style.backgroundColor !== 'rgba(0, 0, 0, 0)' || style.backgroundImage !== 'none'
    const { a, b, c, d } = matrixOf(style)
    const scales = style.scale === 'none' ? [1] : style.scale.split(' ').map(Number)
    const stretched = stretchedBefore * Math.max(Math.hypot(a, b), Math.hypot(c, d)) * Math.max(...scales)
    largest = Math.max(largest, Number.parseFloat(style.fontSize) * stretched)
    const stroke = Number.parseFloat(style.webkitTextStrokeWidth) * stretched
    if (stroke > 0) {
      const { left, top, right, bottom } = element.getBoundingClientRect()
      const reach = 2 * stroke // sharper corners are cut off
      corners.left = Math.min(corners.left, left - reach)
      corners.top = Math.min(corners.top, top - reach)
      corners.right = Math.max(corners.right, right + reach)
      corners.bottom = Math.max(corners.bottom, bottom + reach)
    }
    for (const child of element.children) if (child instanceof HTMLElement) look(child, stretched)
  }
  if (hasOnlyLetters || isStroked) look(document.getElementById('root')!, 1)
  reachOver(corners)
  return hasOnlyLetters && !hasPlates && largest * devicePixelRatio <= LARGEST_PICTURE
}

const unseen = ownStyle(
  '#root::after { content: ""; position: absolute; outline: 1px solid rgb(0 0 0 / 0.001) }',
)

function reachOver({ left, top, right, bottom }: Record<'left' | 'top' | 'right' | 'bottom', number>) {
  if (!unseen.isConnected) document.head.append(unseen)
  const { style } = unseen.sheet!.cssRules[0] as CSSStyleRule // a change there is none of the page
  style.display = left < right ? 'block' : 'none'
  if (left >= right) return
  style.left = `${left}px`
  style.top = `${top}px`
  style.width = `${right - left}px`
  style.height = `${bottom - top}px`
}
