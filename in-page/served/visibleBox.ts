// What can be seen of an element: how strongly it paints, and the box that clips and scrolling frames leave of it.

export type Box = { x: number; y: number; width: number; height: number }

/** Elements that define something for others and paint nothing where they stand. */
export const SKIPPED = 'defs, clipPath, mask, pattern, marker, symbol, filter'

/**
 * Text of child elements does not count, and white space alone gives an empty string.
 */
export const ownText = (element: Element): string =>
  [...element.childNodes]
    .filter(node => node.nodeType === Node.TEXT_NODE)
    .map(node => node.textContent)
    .join('')
    .trim()

/**
 * Walks up from the element and stops before the container, whose own style is left out. Opacities
 * multiply: 0.5 within 0.5 leaves 0.25 of the paint. Being clipped away shows only in the box,
 * which shrinks to no size while `visible` stays.
 */
export function visibilityOf(element: Element, container: Element): { visible: number; box: Box } {
  const style = getComputedStyle(element)
  // Read on the element alone, since visibility is inherited and a child may turn it on again;
  // opacity has to be gathered from every ancestor.
  let visible = style.visibility === 'visible' ? ownPaint(element, style) : 0
  let box: Box = element.getBoundingClientRect()
  for (let node: Element | null = element; node && node !== container; node = node.parentElement) {
    const { display, opacity, clipPath, overflowX, overflowY } = getComputedStyle(node)
    if (display === 'none') return { visible: 0, box }
    visible *= numberOr(opacity, 1)
    const clip = clipBox(node, clipPath)
    if (clip) box = common(box, clip)
    const cuts = overflowX !== 'visible' || overflowY !== 'visible'
    // Overflow cuts what is inside, not the element's own box, and within SVG it is heeded only on
    // `svg` elements.
    if (cuts && node !== element && (!(node instanceof SVGElement) || node instanceof SVGSVGElement)) {
      box = common(box, node.getBoundingClientRect())
    }
  }
  return { visible, box }
}

/** Whether anything hides the element, whatever it paints itself. */
export function isShown(element: Element, container: Element): boolean {
  let opacity = getComputedStyle(element).visibility === 'visible' ? 1 : 0
  for (let node: Element | null = element; node && node !== container; node = node.parentElement) {
    const style = getComputedStyle(node)
    opacity *= style.display === 'none' ? 0 : numberOr(style.opacity, 1)
  }
  return opacity >= 0.05
}

/**
 * How strongly the element itself paints, from 0 to 1: the strongest of its paints, not their sum.
 * Ancestors and its own opacity are left to `visibilityOf`.
 */
function ownPaint(element: Element, style: CSSStyleDeclaration): number {
  if (element instanceof SVGElement) {
    const stroke =
      Number.parseFloat(style.strokeWidth) > 0 ? alphaOf(style.stroke) * numberOr(style.strokeOpacity, 1) : 0
    return Math.max(alphaOf(style.fill) * numberOr(style.fillOpacity, 1), stroke)
  }
  const hasPicture = style.backgroundImage !== 'none'
  if (ownText(element)) {
    if (hasPicture) return 1 // letters cut out of a gradient have no colour of their own
    const stroke =
      Number.parseFloat(style.webkitTextStrokeWidth) > 0 ? alphaOf(style.webkitTextStrokeColor) : 0
    return Math.max(alphaOf(style.color), stroke)
  }
  const hasBorder = sides.some(side => borderWidth(style, side) > 0)
  const isPicture = element instanceof HTMLImageElement || element instanceof HTMLCanvasElement
  if (hasPicture || hasBorder || isPicture || style.boxShadow !== 'none') return 1
  return alphaOf(style.backgroundColor)
}

export const sides = ['top', 'right', 'bottom', 'left'] as const

/**
 * In pixels: "2px" gives 2, and a side without a line style gives 0.
 */
export const borderWidth = (style: CSSStyleDeclaration, side: (typeof sides)[number]): number =>
  style.getPropertyValue(`border-${side}-style`) === 'none'
    ? 0
    : numberOr(style.getPropertyValue(`border-${side}-width`), 0)

/**
 * "rgba(0, 0, 0, 0.25)" gives 0.25. Without a fourth channel, or in another notation such as the
 * `url()` of a gradient, the paint counts as opaque.
 */
function alphaOf(color: string): number {
  if (!color || color === 'none' || color === 'transparent') return 0
  const channels = /^rgba?\(([^)]*)\)/.exec(color)?.[1]?.split(/[\s,/]+/)
  return channels?.[3] === undefined ? 1 : numberOr(channels[3], 1)
}

/**
 * A parsed 0 is kept; only text that starts with no number falls back.
 */
function numberOr(text: string, other: number): number {
  const number = Number.parseFloat(text)
  return Number.isNaN(number) ? other : number
}

/** The screen box of a clip path that another element defines; none when that one cannot be measured. */
function clipBox(element: Element, clipPath: string): Box | null {
  // Shapes such as `inset()` name no element, so they give null and leave the box uncut.
  const id = addressedId(clipPath)
  const clip = id ? document.getElementById(id) : null
  if (!(clip instanceof SVGClipPathElement)) return null
  const toScreen = userSpace(
    element,
    clip.clipPathUnits.baseVal === SVGUnitTypes.SVG_UNIT_TYPE_OBJECTBOUNDINGBOX,
  )
  const boxes = [...clip.children]
    .filter(shape => shape instanceof SVGGraphicsElement)
    .map(shape => {
      // `getBBox` leaves out the shape's own transform, so that is applied first, then the way to
      // the screen.
      const own = shape.transform.baseVal.consolidate()?.matrix
      const { x, y, width, height } = shape.getBBox()
      return moved({ x, y, width, height }, own ? toScreen.multiply(DOMMatrix.fromMatrix(own)) : toScreen)
    })
    .filter(({ width, height }) => width > 0 && height > 0)
  // One box round all shapes, so it may be larger than what the clip path really lets through.
  return boxes.length > 0 ? boxes.reduce(union) : null
}

/** From the coordinates in which an element is clipped to those of the screen. */
function userSpace(element: Element, inOwnBox: boolean): DOMMatrix {
  if (element instanceof SVGGraphicsElement) {
    const matrix = DOMMatrix.fromMatrix(element.getScreenCTM() ?? undefined)
    if (!inOwnBox) return matrix
    const { x, y, width, height } = element.getBBox()
    // Here the clip's coordinates run from 0 to 1 across the element: in a box at 10, 20 of 100 by
    // 50, the point 0.5, 0.5 becomes 60, 45 before the screen matrix applies.
    return matrix.translate(x, y).scale(width, height)
  }
  const { left, top, width, height } = element.getBoundingClientRect()
  const matrix = new DOMMatrix().translate(left, top)
  if (inOwnBox) return matrix.scale(width, height)
  const { offsetWidth, offsetHeight } = element as HTMLElement
  // Layout pixels to screen pixels: 200 laid out and 100 shown gives 0.5. A layout size of 0 is
  // replaced by 1 to avoid dividing by it.
  return matrix.scale(width / (offsetWidth || 1), height / (offsetHeight || 1))
}

/**
 * All four corners are needed, since after a rotation any of them may lie outermost. The answer is
 * the upright box round them.
 */
function moved({ x, y, width, height }: Box, matrix: DOMMatrix): Box {
  const corners = [
    [x, y],
    [x + width, y],
    [x, y + height],
    [x + width, y + height],
  ].map(([cornerX, cornerY]) => matrix.transformPoint({ x: cornerX, y: cornerY }))
  const xs = corners.map(corner => corner.x)
  const ys = corners.map(corner => corner.y)
  return around(Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys))
}

/**
 * Boxes that do not meet come here with their edges crossed: 0 to 10 and 20 to 30 have left 20 and
 * right 10 in common, which becomes width 0 rather than -10.
 */
const around = (left: number, top: number, right: number, bottom: number): Box => ({
  x: left,
  y: top,
  width: Math.max(0, right - left),
  height: Math.max(0, bottom - top),
})

const union = (a: Box, b: Box): Box =>
  around(
    Math.min(a.x, b.x),
    Math.min(a.y, b.y),
    Math.max(a.x + a.width, b.x + b.width),
    Math.max(a.y + a.height, b.y + b.height),
  )

const common = (a: Box, b: Box): Box =>
  around(
    Math.max(a.x, b.x),
    Math.max(a.y, b.y),
    Math.min(a.x + a.width, b.x + b.width),
    Math.min(a.y + a.height, b.y + b.height),
  )

/**
 * The larger of the sideways and the upright gap, and 0 inside. From a box ending at 10, 10 the
 * point 13, 14 is 4 away, not 5.
 */
export function distanceTo({ x, y, width, height }: Box, pointX: number, pointY: number): number {
  const beside = Math.max(x - pointX, 0, pointX - x - width)
  const above = Math.max(y - pointY, 0, pointY - y - height)
  return Math.max(beside, above)
}

/**
 * Takes what follows the hash, quoted or not, also when a file name stands before it; undefined
 * when there is none.
 */
export const addressedId = (value: string): string | undefined =>
  /url\(["']?[^"')#]*#([^"')]+)["']?\)/.exec(value)?.[1]
