// What the member sees while a video or picture is looked through: its stills as a mosaic that turns from one to the
// next, with a sharp spot wandering over it.
import { useRef } from 'react'
import { searchCell, searchGrid, searchMoment } from './mosaic'
import { type Cells, cellsOf, usePictures } from './pictures'
import { type Frame, useCanvas } from './useCanvas'

/**
 * Checked before an insert: the map is emptied once it holds more than this, so it reaches 7
 * entries at the most.
 */
const MOST_KEPT = 6

/**
 * The same picture read at one, two and four sub-cells per side, keyed by the `fine` of a search
 * cell.
 */
type Layers = Record<1 | 2 | 4, Cells>

export function SearchingArt({ sources, p }: { sources: string[]; p: number }) {
  const loaded = usePictures(sources)
  const known = useRef(loaded)
  // While a scan runs its stills change faster than they load: those before them stay until the next are there.
  if (loaded.length > 0) known.current = loaded
  // The pair of stills in play. It is kept across frames because the still shown now is the one
  // that was coming in the cycle before.
  const turn = useRef<{ cycle: number; shown: HTMLImageElement; coming: HTMLImageElement } | null>(null)
  const kept = useRef(new Map<string, Layers>())

  // Reading a picture's colours is slow, so the three layers are made once for each picture and
  // grid size. A change of `p` or of the canvas can alter the grid and so the key.
  function layersOf(picture: HTMLImageElement, columns: number, rows: number): Layers {
    const key = `${columns} ${rows} ${picture.src}`
    const known = kept.current.get(key)
    if (known) return known
    if (kept.current.size > MOST_KEPT) kept.current.clear()
    const layer = (fine: number) => cellsOf(picture, { columns: columns * fine, rows: rows * fine })
    const layers = { 1: layer(1), 2: layer(2), 4: layer(4) }
    kept.current.set(key, layers)
    return layers
  }

  const canvas = useCanvas(({ context, width, height, seconds, still }: Frame) => {
    const pictures = known.current
    const [first] = pictures
    // Nothing has loaded yet, so the painting rests. A picture that loads draws the component
    // again, which wakes the canvas.
    if (!first) return false
    const moment = searchMoment(width, height, seconds * 1000, still)
    // Runs once when the cycle number changes. The coming still takes over as the shown one, so
    // the end of a turn does not jump; the first cycle starts from the first picture. The
    // remainder keeps the index within the list, even with a single picture.
    if (turn.current?.cycle !== moment.cycle) {
      const coming = pictures[(moment.cycle * 5 + 3) % pictures.length]!
      turn.current = { cycle: moment.cycle, shown: turn.current?.coming ?? first, coming }
    }
    const grid = searchGrid(width, height, p)
    const { columns, rows } = grid
    const shown = layersOf(turn.current.shown, columns, rows)
    const coming = layersOf(turn.current.coming, columns, rows)

    // Cells are partly transparent and smaller than their places, so this near black dims them and
    // shows in the gaps.
    context.fillStyle = '#0b0b0d'
    context.fillRect(0, 0, width, height)
    const cellWidth = width / columns
    const cellHeight = height / rows
    for (let row = 0; row < rows; row++) {
      for (let column = 0; column < columns; column++) {
        const middleX = (column + 0.5) * cellWidth
        const middleY = (row + 0.5) * cellHeight
        // Distance as a share of the reach: below 0.62 a cell splits into 4 by 4, below 1 into 2
        // by 2, beyond that it stays whole.
        const far = Math.hypot(middleX - moment.focusX, middleY - moment.focusY) / moment.reach
        const { turned, alpha, fine, size } = searchCell(moment, grid, column, row, far)
        const fill = (turned ? coming : shown)[fine]
        const subWidth = cellWidth / fine
        const subHeight = cellHeight / fine
        // Centres a sub-cell in its place, as a share of that place: a size of 0.8 leaves 0.1 on
        // each side.
        const inset = (1 - size) / 2
        context.globalAlpha = alpha
        // Indexes count sub-cells over the whole picture: cell column 3 with `fine` 4 covers x
        // from 12 to 15.
        for (let y = row * fine; y < (row + 1) * fine; y++) {
          for (let x = column * fine; x < (column + 1) * fine; x++) {
            fill(
              context,
              x,
              y,
              (x + inset) * subWidth,
              (y + inset) * subHeight,
              subWidth * size,
              subHeight * size,
            )
          }
        }
      }
    }
    // Without motion one painting is enough; it is done again when the component is drawn or the
    // canvas changes its size.
    return !still
  })

  return (
    <canvas
      ref={canvas}
      data-ui-id="searching-art"
      className="pointer-events-none absolute inset-0 size-full"
    />
  )
}
