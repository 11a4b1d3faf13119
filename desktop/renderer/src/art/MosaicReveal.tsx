import { coverLeft, revealAt } from './mosaic'
import { useCanvas } from './useCanvas'

/** A cover over its container that dissolves after `delay` seconds. */
export function MosaicReveal({ delay = 0, columns = 14 }: { delay?: number; columns?: number }) {
  const canvas = useCanvas(({ context, width, height, seconds, still, colour }) => {
    const at = revealAt(seconds, delay, still)
    if (at >= 1) return false
    const cell = width / columns
    const rows = Math.ceil(height / cell)
    context.fillStyle = colour
    for (let row = 0; row < rows; row++) {
      for (let column = 0; column < columns; column++) {
        const left = coverLeft(at, { columns, rows }, column, row)
        // Whole cells overlap a little, which hides the seams between them.
        const side = (cell + 0.6) * left ** 2
        const inset = (cell - side) / 2
        if (left > 0) context.fillRect(column * cell + inset, row * cell + inset, side, side)
      }
    }
    return true
  }, 'muted')
  return <canvas ref={canvas} aria-hidden className="pointer-events-none absolute inset-0 size-full" />
}
