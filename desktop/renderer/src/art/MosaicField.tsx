/*
 * Fills a canvas with small squares whose opacity follows their distance from the centre, a fixed
 * grid noise and a wave over time.
 */
import { cn } from '../../../../kits/cn'
import { fieldAlpha, fieldWave, noise } from './mosaic'
import { useCanvas } from './useCanvas'

const CELL = 22
const FILLED = 0.86
const LEAST_SEEN = 0.004

/** A quiet background that fills its container. */
export function MosaicField({ className }: { className?: string }) {
  const canvas = useCanvas(({ context, width, height, seconds, still, colour }) => {
    // Half the diagonal, so that far runs from 0 at the centre to about 1 in the corners.
    const reach = Math.hypot(width, height) / 2
    const wave = fieldWave(seconds, still)
    context.fillStyle = colour
    // Cells cut by the edge are drawn too: a width of 100 takes five columns, the last from 88.
    for (let row = 0; row * CELL < height; row++) {
      for (let column = 0; column * CELL < width; column++) {
        const x = column * CELL
        const y = row * CELL
        const far = Math.hypot(x + CELL / 2 - width / 2, y + CELL / 2 - height / 2) / reach
        const alpha = fieldAlpha(far, noise(column, row), wave)
        if (alpha < LEAST_SEEN) continue
        context.globalAlpha = alpha
        context.fillRect(x, y, CELL * FILLED, CELL * FILLED)
      }
    }
    return !still
  })
  return (
    <canvas
      ref={canvas}
      aria-hidden
      className={cn('pointer-events-none absolute inset-0 size-full', className)}
    />
  )
}
