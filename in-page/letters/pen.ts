// Letters drawn unseen, to compare them with those of a picture.

export type Pen = OffscreenCanvasRenderingContext2D

/** Else some computers round how far letters stand apart and set them on whole pixels. */
export const EXACT = 'geometricPrecision'

export function createPen(width: number, height: number): Pen {
  const pen = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  pen.textRendering = EXACT
  return pen
}

/** Of a text: how far its ink reaches from where it begins on the baseline, and how long it is with its side bearings. */
export type InkBox = { left: number; ascent: number; width: number; height: number; advance: number }

/** In the font and size that the pen has. */
export function inkBox(pen: Pen, text: string): InkBox {
  const box = pen.measureText(text)
  const { actualBoundingBoxLeft: left, actualBoundingBoxAscent: ascent } = box
  return {
    left,
    ascent,
    width: left + box.actualBoundingBoxRight,
    height: ascent + box.actualBoundingBoxDescent,
    advance: box.width,
  }
}

/**
 * Where a text begins on its baseline, how much larger it is drawn there than the pen has it, and by how much it falls
 * for each pixel of the pen.
 */
export type Placed = { x: number; y: number; scaleX: number; scaleY: number; fall?: number }

/** Browsers set level writing on whole pixels, and draw it a little otherwise for that. This is as good as level. */
export const NEARLY_LEVEL = 0.0005

/** The pixels of the text alone, or of a part of them; every fourth byte says how much of a pixel it covers. */
export function pixelsOf(
  pen: Pen,
  text: string,
  { x, y, scaleX, scaleY, fall = 0 }: Placed,
  width: number,
  height: number,
  part = { left: 0, top: 0, width, height },
): Uint8ClampedArray {
  pen.setTransform(1, 0, 0, 1, 0, 0)
  pen.clearRect(0, 0, width, height)
  pen.setTransform(scaleX, fall, 0, scaleY, x, y)
  pen.fillText(text, 0, 0)
  return pen.getImageData(part.left, part.top, part.width, part.height).data
}
