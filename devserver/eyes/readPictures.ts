// Reads the pictures named as arguments and prints their lines as JSON, the way the text recognition of macOS and
// Windows answers the measuring kit. Linux has none, so a developer's application borrows these eyes.

import { basename } from 'node:path'
import { boxOf, readRaster } from './raster'
import { findWriting, readLine } from './readLines'

const SEARCH_PX = 736
const READ_PX = 1600
/** The picture of a picture project: the server reads it with the same eyes, and better, as slopes are no boxes. */
const READ_BY_SERVER = 'picture.png'

type Line = { text: string; confidence: number; x: number; y: number; w: number; h: number }

async function linesIn(file: string): Promise<Line[]> {
  if (basename(file) === READ_BY_SERVER) return []
  const lines: Line[] = []
  const places = await findWriting(await readRaster(file, SEARCH_PX))
  const picture = await readRaster(file, READ_PX)
  for (const corners of places) {
    const { text, score: confidence } = await readLine(picture, corners)
    const { x, y, width: w, height: h } = boxOf(corners)
    if (text) lines.push({ text, confidence, x, y, w, h })
  }
  return lines
}

const answer: Line[][] = []
for (const file of process.argv.slice(2)) answer.push(await linesIn(file))
// The networks' threads would keep the process alive.
process.stdout.write(JSON.stringify(answer), () => process.exit())
