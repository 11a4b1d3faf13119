// Moves the numbers of an effect's template until its drawing agrees with the frames of the original. Each number is
// tried a little to the side, and from what changes in the picture follows how far all of them have to go.

import { join } from 'node:path'
import type { JsonRecord } from '../../../../shared/narrow'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import { prettyJson } from '../../base/jsonFiles'
import { hexRgb } from '../video/colorAreas'
import { CELL, openCue } from './cuePage'
import { openBoard, type State } from './drawingBoard'
import { type FitValue, fittedValues, roundedChange } from './fittedValues'
import { descend, nudge, takeBack } from './moveValues'
import { keyOf, writeValue } from './valuePaths'

export type ValueChange = { name: string; from: number; to: number }

/**
 * Answers what it wrote into the template: nothing unless that brings the drawing closer. `left` is the part of the
 * differences that remains.
 */
export async function fitValues(fit: {
  dir: string
  cueIndex: number
  template: JsonRecord
  /** Frames of the original as wide as a cell, by their number in the cue. */
  originals: ReadonlyMap<number, Uint8Array>
  /** The frames to mend; the others only have to stay as good as they are. */
  off: ReadonlySet<number>
  colors: readonly string[]
  budgetMs: number
}): Promise<{ changes: ValueChange[]; left: number }> {
  const { dir, template } = fit
  const untilMs = performance.now() + fit.budgetMs
  const isOver = () => performance.now() > untilMs
  const page = await openCue(dir, fit.cueIndex)
  try {
    const board = await openBoard(page, fit.originals, fit.colors.map(hexRgb))
    const { smooth, whole } = fittedValues(template, board.first, {
      off: fit.off,
      perPixel: page.width / CELL,
    })
    let state: State = new Map()
    // Timings first: frames of a movement at the wrong moment would pull at everything else.
    state = await nudge(board, state, whole, isOver)
    state = await descend(board, state, smooth, { radius: 4, rounds: 3, isOver })
    state = await nudge(board, state, whole, isOver)
    state = await descend(board, state, smooth, { radius: 1, rounds: 5, isOver })
    state = await takeBack(board, state, [...smooth, ...whole], isOver)
    const moved = smooth.filter(({ path }) => state.has(path))
    const finer = moved.map(value => ({ ...value, step: value.step / 2 }))
    state = await descend(board, state, finer, { radius: 1, rounds: 4, isOver })

    const aims = board.aim(board.first, 1)
    const left = board.cost(aims, await board.draw(state)) / board.cost(aims, board.first)
    const changes =
      left < 0.995 ? writeChanges(join(dir, 'template.json'), template, [...smooth, ...whole], state) : []
    return { changes, left }
  } finally {
    await page.close()
  }
}

function writeChanges(
  file: string,
  template: JsonRecord,
  values: readonly FitValue[],
  state: State,
): ValueChange[] {
  const changed = values.flatMap(value => {
    const to = state.has(value.path) ? roundedChange(value, state.get(value.path)!) : null
    if (to === null) return []
    writeValue(template, value.path, to)
    return { name: keyOf(value.path).join('.'), from: value.start, to }
  })
  if (changed.length > 0) writeAtomic(file, prettyJson(template))
  return changed
}
