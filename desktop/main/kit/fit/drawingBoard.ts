// Draws a cue with changing numbers and tells how well each drawing agrees with the original.

import { visibleBox } from '../../media/visibleBox'
import type { Rgb } from '../video/colorAreas'
import { type Aim, aimAt, costOf, raisePale, residualOf } from './agreement'
import { CELL, type CuePage, type Drawing, type DrawJob } from './cuePage'
import type { ValuePath } from './valuePaths'

/** The values that moved so far. */
export type State = ReadonlyMap<ValuePath, number>
export type Drawings = ReadonlyMap<number, Drawing>
export type Aims = ReadonlyMap<number, Aim>

export type DrawingBoard = Awaited<ReturnType<typeof openBoard>>

/** Rows of an original for each row of a cell. */
export const FINE_ROWS = 4
/** The rows around the effect into which it may move. */
const ROOM = 32

/** The originals by their frame in the cue, as wide as a cell and with fine rows. */
export async function openBoard(
  page: CuePage,
  originals: ReadonlyMap<number, Uint8Array>,
  colors: readonly Rgb[],
) {
  const frames = [...originals.keys()].sort((a, b) => a - b)
  // Browsers set text on whole rows of pixels. Each frame lies a little further down than the one before, and so does
  // its original: together they tell places between two rows.
  const finesDown = new Map(frames.map((frame, index) => [frame, index % FINE_ROWS]))
  const jobOf = (frame: number, state: Iterable<[ValuePath, number]>): DrawJob => ({
    frame,
    values: [...state],
    down: (finesDown.get(frame)! / FINE_ROWS) * (page.width / CELL),
  })

  /** Draws the frames in several states: many at once take little longer than one. */
  async function drawEach(states: readonly State[], wanted: readonly number[] = frames): Promise<Drawings[]> {
    const drawings = states.map(() => new Map<number, Drawing>())
    const cells = states.flatMap((state, index) => wanted.map(frame => ({ frame, state, index })))
    let drawn = 0
    for await (const drawing of page.draw(cells.map(({ frame, state }) => jobOf(frame, state)))) {
      const { frame, index } = cells[drawn++]!
      drawings[index]!.set(frame, drawing)
    }
    return drawings
  }
  const draw = async (state: State, wanted?: readonly number[]) => (await drawEach([state], wanted))[0]!

  const whole = await draw(new Map())
  for (const { reads } of whole.values()) if ('failed' in reads) throw new Error(reads.failed)
  const view = rowsAround([...whole.values()], page.cell)
  page.look(view.top, view.height)
  const size = { width: CELL, height: view.height }
  const targets = new Map(
    frames.map(frame => [frame, rowsOf(originals.get(frame)!, view, finesDown.get(frame)!)]),
  )
  const shown = ({ reads, pixels }: Drawing): Drawing => {
    const rowBytes = 4 * CELL
    return { reads, pixels: pixels.subarray(view.top * rowBytes, (view.top + view.height) * rowBytes) }
  }
  const costAt = (aims: Aims, frame: number, drawing: Drawing) =>
    costOf(residualOf(aims.get(frame)!, drawing))

  return {
    /** As the template has it. */
    first: new Map([...whole].map(([frame, drawing]) => [frame, shown(drawing)])),
    draw,
    drawEach,
    jobOf,
    drawJobs: page.draw,
    aim(drawings: Drawings, radius: number): Aims {
      const aims = new Map(
        [...drawings].map(([frame, drawing]) => [
          frame,
          aimAt(targets.get(frame)!, drawing, size, colors, radius),
        ]),
      )
      raisePale(aims, drawings)
      return aims
    },
    costAt,
    cost: (aims: Aims, drawings: Drawings) =>
      [...drawings].reduce((sum, [frame, drawing]) => sum + costAt(aims, frame, drawing), 0),
  }
}

/** Most effects take up a part of the frame. */
function rowsAround(drawings: readonly Drawing[], cellHeight: number): { top: number; height: number } {
  const boxes = drawings.flatMap(({ pixels }) => visibleBox(pixels, CELL, cellHeight, 0) ?? [])
  if (boxes.length === 0) return { top: 0, height: cellHeight }
  const top = Math.max(0, Math.min(...boxes.map(box => box.y)) - ROOM)
  const bottom = Math.min(cellHeight, Math.max(...boxes.map(box => box.y + box.height)) + ROOM)
  return { top, height: bottom - top }
}

/** Rows of a frame that lies so many fine rows further down. */
function rowsOf(original: Uint8Array, { top, height }: { top: number; height: number }, down: number) {
  const rowBytes = 3 * CELL
  const rows = new Uint8Array(height * rowBytes)
  for (let at = 0; at < rows.length; at++) {
    const column = at % rowBytes
    const first = (top + (at - column) / rowBytes) * FINE_ROWS - down
    let sum = 0
    for (let fine = first; fine < first + FINE_ROWS; fine++) {
      sum += original[Math.max(0, fine) * rowBytes + column] ?? 0 // the video may be a little lower than the canvas
    }
    rows[at] = sum / FINE_ROWS
  }
  return rows
}
