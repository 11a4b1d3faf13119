// The browser draws some elements into layers of their own, and then moves, turns and stretches those as pictures. A
// recording draws the same elements afresh, and so does a page that is looked at in another size. Here stands what was
// seen to be equal to the last pixel.

import { type Markup, showsMoreThanMarkup } from './pageFiles'

const MAKES_LAYERS =
  /preserve-3d|perspective|will-change|backface|sticky|3d\(|translateZ|rotate([XY]|: ?(x|y|-?[\d.]+ ))|<canvas/
/** Pictures of their own, and what is blurred by what lies around it. */
const OUT_OF_REACH = /<(iframe|video|object|embed)|backdrop-filter/
const COARSE = /pixelated|crisp-edges/
/** Such a layer is drawn once, and stretched for as long as it lives. */
const KEEPS_PICTURE = /transform|translate|rotate|scale|perspective/

export type Layers = {
  /** A recording looks just as the page. */
  isRecordable: boolean
  /** The page shows all of its elements when it is drawn small, and looks the same as before afterwards. */
  isResizable: boolean
}

/** Canvases whose picture is gone once it was shown, or comes from elsewhere. */
const unreadable = new WeakSet<Element>()

export function watchCanvases() {
  const { getContext, transferControlToOffscreen } = HTMLCanvasElement.prototype
  Object.assign(HTMLCanvasElement.prototype, {
    getContext(this: HTMLCanvasElement, ...wish: [string]) {
      if (wish[0] !== '2d') unreadable.add(this)
      return Reflect.apply(getContext, this, wish)
    },
    transferControlToOffscreen(this: HTMLCanvasElement) {
      unreadable.add(this)
      return transferControlToOffscreen.call(this)
    },
  })
}

export function layersOf({ elements, rules }: Markup): Layers {
  const has = (style: RegExp) => style.test(elements) || style.test(rules)
  const isCoarse = has(COARSE)
  // The way into a recording and out of it also undoes highlights: their words are moved.
  if (has(OUT_OF_REACH) || showsMoreThanMarkup()) return { isRecordable: false, isResizable: false }
  if (!has(MAKES_LAYERS)) return { isRecordable: true, isResizable: !isCoarse }

  const shown = [...document.body.querySelectorAll('*:not([layoutsubtree])')]
  const styles = shown.flatMap(element =>
    [null, '::before', '::after'].map(part => getComputedStyle(element, part)),
  )
  const isStretched = styles.some(stretches)
  const canvases = shown.filter(element => element instanceof HTMLCanvasElement)
  const kept = shown.filter(element => KEEPS_PICTURE.test(getComputedStyle(element).willChange))
  const isEqual =
    (canvases.length + kept.length === 0 || !isStretched) &&
    canvases.every(canvas => !unreadable.has(canvas) && fillsPixels(canvas)) &&
    kept.every(beganOnPixel)
  return {
    // Whatever is turned and lies over a layer gets one, too.
    isRecordable: isEqual && !styles.some(turns),
    isResizable: !isCoarse && canvases.length === 0 && (kept.length === 0 || !isStretched),
  }
}

export const matrixOf = ({ transform }: CSSStyleDeclaration) => new DOMMatrix(transform)

function turns(style: CSSStyleDeclaration): boolean {
  const { is2D, b, c } = matrixOf(style)
  const isDeep = !is2D || style.translate.split(' ').length > 2
  return isDeep || b !== 0 || c !== 0 || style.rotate !== 'none' || style.offsetPath !== 'none'
}

function stretches(style: CSSStyleDeclaration): boolean {
  const { is2D, a, d } = matrixOf(style)
  return (
    !is2D ||
    a !== 1 ||
    d !== 1 ||
    [style.scale, style.translate, style.rotate].some(value => value !== 'none')
  )
}

function fillsPixels(canvas: HTMLCanvasElement): boolean {
  const { left, top, width, height } = canvas.getBoundingClientRect()
  const isUnscaled = width * devicePixelRatio === canvas.width && height * devicePixelRatio === canvas.height
  return isUnscaled && isWhole(left) && isWhole(top)
}

/** Whether the element stood on a whole pixel before it was moved. */
function beganOnPixel(element: Element): boolean {
  let { left, top } = element.getBoundingClientRect()
  for (let moved: Element | null = element; moved; moved = moved.parentElement) {
    const { e, f } = matrixOf(getComputedStyle(moved))
    left -= e
    top -= f
  }
  return isWhole(left) && isWhole(top)
}

/** Browsers count in 64ths of a pixel. */
function isWhole(length: number): boolean {
  const pixels = length * devicePixelRatio
  return Math.abs(pixels - Math.round(pixels)) < 1 / 128
}
