// What stands in an effect's place while it is made: the stills that show it, rebuilt cell by cell behind a sweeping
// light, one after another.
import { useRef } from 'react'
import {
  extractGrid,
  type Grid,
  grownCell,
  isSweeping,
  SPARKS,
  type Sweep,
  sparkAt,
  sweepAt,
  waitingAlpha,
} from './mosaic'
import { type Cells, cellsOf, usePictures } from './pictures'
import { useCanvas } from './useCanvas'

/**
 * Draws one canvas frame at a time: a slanted front moves across, and behind it the cells of the
 * next picture grow into place, while ahead of it the previous picture waits in dimmed, smaller
 * cells. The mosaic functions work out the grid, the front and each cell from size, time and
 * progress; paintFront then adds the light and its sparks on top.
 */
const BRAND = '#3c83f6'
/**
 * The share left free on each side of a waiting cell, which is so drawn at 84% of its width and
 * height.
 */
const INSET = 0.08

export function ExtractingArt({ sources, p, active }: { sources: string[]; p: number; active: boolean }) {
  const pictures = usePictures(sources)
  const cells = useRef<{ key: string; next: Cells; previous: Cells | null } | null>(null)

  // Cuts the pictures into cells only when the grid or a picture changes, not at every frame.
  // Pictures take turns: with three of them, sweep 3 brings the first over the third, and sweep 0
  // has nothing before it.
  function cellsAt(sweep: number, { columns, rows }: Grid) {
    const next = pictures[sweep % pictures.length]!
    const previous = sweep > 0 ? pictures[(sweep - 1) % pictures.length]! : null
    const key = [columns, rows, next.src, previous?.src].join(' ')
    if (cells.current?.key !== key) {
      const ofPicture = (picture: HTMLImageElement) => cellsOf(picture, { columns, rows })
      cells.current = { key, next: ofPicture(next), previous: previous && ofPicture(previous) }
    }
    return cells.current
  }

  const canvas = useCanvas(
    ({ context, width, height, seconds, still: noMotion, colour }) => {
      // Must come before cellsAt, where a remainder by zero would find no picture.
      if (pictures.length === 0) return false
      const still = noMotion || !active
      const ms = seconds * 1000
      const sweep = sweepAt(width, height, ms, still)
      const grid = extractGrid(width, height, p)
      const { columns, rows } = grid
      const { next, previous } = cellsAt(sweep.index, grid)
      const cellWidth = width / columns
      const cellHeight = height / rows
      for (let row = 0; row < rows; row++) {
        // The front leans: it is half of lean ahead in the top row and falls back row by row.
        // paintFront slants its light by the same amount, so the two must change together.
        const edge = sweep.at + sweep.lean * (0.5 - row / rows)
        for (let column = 0; column < columns; column++) {
          const x = column * cellWidth
          const y = row * cellHeight
          const passed = edge - x
          if (passed < 0) {
            if (!previous) break // the front has not come to the rest of the row either
            context.globalAlpha = waitingAlpha(-passed, width)
            previous(
              context,
              column,
              row,
              x + INSET * cellWidth,
              y + INSET * cellHeight,
              (1 - 2 * INSET) * cellWidth,
              (1 - 2 * INSET) * cellHeight,
            )
            continue
          }
          const { lift, size, alpha } = grownCell(passed, width, { active, still }, column, row, sweep.index)
          // Keeps a growing cell centred: at size 0.8 a tenth stays free on each side, before lift
          // moves it up and to the right.
          const inset = (1 - size) / 2
          context.globalAlpha = alpha
          next(
            context,
            column,
            row,
            x + inset * cellWidth + 0.6 * lift,
            y + inset * cellHeight - lift,
            size * cellWidth,
            size * cellHeight,
          )
        }
      }
      if (!still && isSweeping(ms)) paintFront(context, width, height, sweep, colour || BRAND)
      return !still
    },
    'brand',
    `${active} ${sources.join(' ')}`,
  )

  return (
    <canvas
      ref={canvas}
      data-ui-id="extracting-art"
      className="pointer-events-none absolute inset-0 size-full"
    />
  )
}

function paintFront(
  context: CanvasRenderingContext2D,
  width: number,
  height: number,
  sweep: Sweep,
  brand: string,
) {
  const { at, lean } = sweep
  context.save()
  context.globalCompositeOperation = 'lighter'
  // The inner pair of save and restore confines slant and shadow to the light; the sparks after it
  // are still added to what lies below.
  context.save()
  context.transform(1, 0, -lean / height, 1, lean / 2, 0)
  const glowWidth = 0.22 * width
  const glow = context.createLinearGradient(at - glowWidth, 0, at, 0)
  // Appending 00 as alpha needs a colour written as # and six digits, as BRAND is.
  glow.addColorStop(0, `${brand}00`)
  glow.addColorStop(1, brand)
  context.globalAlpha = 0.4
  context.fillStyle = glow
  context.fillRect(at - glowWidth, 0, glowWidth, height)
  context.globalAlpha = 0.95
  context.fillStyle = '#fff'
  context.shadowColor = brand
  // Shadows are measured in pixels of the canvas.
  context.shadowBlur = 18 * context.getTransform().d
  context.fillRect(at - 1, 0, 2, height)
  context.restore()

  for (let index = 0; index < SPARKS; index++) {
    const spark = sparkAt(width, height, sweep, index)
    if (!spark) continue
    context.globalAlpha = spark.alpha
    context.fillStyle = index % 3 === 0 ? brand : '#fff'
    context.fillRect(spark.x, spark.y, spark.size, spark.size)
  }
  context.restore()
}
