// A page that draws many frames of one cue at once, each with numbers of its own.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { bundlePage, inPageModule, openPage, type PageHandle } from '../link'
import type { ValuePath } from './valuePaths'

/** Every frame is drawn this wide. */
export const CELL = 480
const COLUMNS = 6
/** The most pixels of height in one picture of the page, and the most frames below each other. */
const MAX_SHOT = 2400
const ROWS = 16
const READY_MS = 10_000

/**
 * The frame counts from the cue's start; beyond either end the nearest is drawn. `down` moves the drawing by so many
 * pixels of the canvas.
 */
export type DrawJob = { frame: number; down?: number; values?: [ValuePath, number][] }
export type Drawing = {
  /** Red, green, blue and alpha. */
  pixels: Uint8Array
  /** The numbers that it was drawn with, or why it could not be drawn. */
  reads: ValuePath[] | { failed: string }
}
export type CuePage = {
  /** The effect's canvas. */
  width: number
  height: number
  fps: number
  /** The height of a whole frame in its cell. */
  cell: number
  /** From now on only these rows of each frame are drawn, counted in the cell: the fewer, the quicker. */
  look(top: number, height: number): void
  /** In their order, as they come. More are under way meanwhile. */
  draw(jobs: readonly DrawJob[]): AsyncGenerator<Drawing>
  close(): Promise<void>
}

/** As many rows as fit in one picture, and at least one. */
export const rowsFor = (cellHeight: number) => Math.max(1, Math.min(ROWS, Math.floor(MAX_SHOT / cellHeight)))

export async function openCue(dir: string, cueIndex: number): Promise<CuePage> {
  const page = await openPage({
    html: HTML,
    texts: { '/fit.js': await pageScript(dir) },
    dirs: { '/public/': join(dir, 'public') },
  })
  try {
    const { cellHeight, ...canvas } = await ready(page)
    let view = { top: 0, height: cellHeight }
    let pageHeight = 0

    async function drawGroup(jobs: readonly DrawJob[]): Promise<Drawing[]> {
      const height = Math.ceil(jobs.length / COLUMNS) * view.height
      if (height !== pageHeight) await page.size(COLUMNS * CELL, height)
      pageHeight = height
      const call = `__cells.draw(${cueIndex}, ${JSON.stringify(jobs)}, ${JSON.stringify(view)})`
      const reads = (await page.evaluate(call)) as Drawing['reads'][]
      const shot = await page.shot(COLUMNS * CELL, height)
      return reads.map((read, index) => ({ reads: read, pixels: cellOf(shot, index, view.height) }))
    }

    async function* draw(jobs: readonly DrawJob[]) {
      const groupSize = COLUMNS * rowsFor(view.height)
      const start = (from: number) => {
        if (from >= jobs.length) return null
        const drawing = drawGroup(jobs.slice(from, from + groupSize))
        drawing.catch(() => {}) // told once its turn comes
        return drawing
      }
      let next = start(0)
      try {
        for (let from = groupSize; next; from += groupSize) {
          const drawings = await next
          next = start(from)
          yield* drawings
        }
      } finally {
        await next?.catch(() => {}) // the page draws one group at a time
      }
    }
    const look = (top: number, height: number) => {
      view = { top, height }
    }
    return { ...canvas, cell: cellHeight, look, draw, close: page.close }
  } catch (error) {
    await page.close()
    throw error
  }
}

type Ready = { width: number; height: number; fps: number; cellHeight: number }

async function ready(page: PageHandle): Promise<Ready> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('特效的网页没打开')), READY_MS)
  })
  try {
    const opened = page.evaluate(
      'window.__cells ? __cells.ready : Promise.reject(new Error(window.__failed))',
    )
    return (await Promise.race([opened, late])) as Ready
  } finally {
    clearTimeout(timer)
  }
}

function cellOf({ width, data }: { width: number; data: Uint8Array }, index: number, cellHeight: number) {
  const pixels = new Uint8Array(CELL * cellHeight * 4)
  const left = (index % COLUMNS) * CELL
  const top = Math.floor(index / COLUMNS) * cellHeight
  for (let row = 0; row < cellHeight; row++) {
    const from = ((top + row) * width + left) * 4
    pixels.set(data.subarray(from, from + CELL * 4), row * CELL * 4)
  }
  return pixels
}

const HTML = `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<style>html,body{margin:0;overflow:hidden;background:transparent}</style>
</head>
<body>
<script>
window.remotion_staticBase = '/public'
addEventListener('error', event => { window.__failed ??= event.message })
</script>
<script src="/fit.js"></script>
</body>
</html>
`

/** The values are watched before any code of the effect reads them. */
function pageScript(dir: string): Promise<string> {
  const module = (name: string) => JSON.stringify(inPageModule(name))
  const effect = existsSync(join(dir, 'src', 'Root.tsx'))
    ? "{ One as Effect } from './src/Root'"
    : "{ Effect } from './src/Effect'"
  return bundlePage({
    dir,
    contents: `import './install-values'
import ${effect}
import { canvas, cues, FPS, loadFonts } from './src/spec'
import { showCells } from ${module('fit/cells')}
const sizes = { cellWidth: ${CELL}, columns: ${COLUMNS} }
window.__cells = showCells({ Effect, FPS, canvas, cues, loadFonts }, sizes)
`,
    virtual: {
      './install-values': `import template from './template.json'
import { watchValues } from ${module('fit/watchedValues')}
watchValues(template)
`,
    },
  })
}
