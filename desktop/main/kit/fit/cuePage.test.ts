/*
 * Draws small effects through `openCue` and checks the pixels and the read values that come back.
 * One kit and one temporary folder, set up before the tests and removed after them, serve the
 * whole run. The main test gives each kind of shape its own colour, so a value or style that
 * strays into another cell shows up as a wrong colour at a known point. The last cases check only
 * the row arithmetic.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openKit } from '../../../../tools/openKit'
import { newEffect } from '../../effects/library/newEffect'
import { type CuePage, type DrawJob, openCue, rowsFor } from './cuePage'

let home: string
let kit: Awaited<ReturnType<typeof openKit>>
beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'cue-page-'))
  kit = await openKit()
  kit.linkHere()
})
afterAll(async () => {
  await kit.close()
  rmSync(home, { recursive: true, force: true })
})

/**
 * The canvas is twice as wide as a cell, so a frame is drawn at half size and its 480 rows become
 * 240. `steps` is never read by the effect and must therefore be absent from the reads.
 */
const template = {
  canvas: { width: 960, height: 480, fps: 10 },
  tokens: { red: { name: 'Red', value: '#ff0000' } },
  parts: {
    bar: { styles: { x: 100, size: { list: [40, 60] }, color: '$red', steps: [1, 2] } },
    other: {},
  },
}
/**
 * The cue under test stands at index 1. Its one second at 10 fps gives the frames 0 to 9.
 */
const content = { cues: [{}, { id: 'a', class: 'a', start: 1, end: 2 }] }

/** Draws a cut-out square, a square by a style rule, a canvas, and a square that only the layout tells. */
const EFFECT = `import { useLayoutEffect, useRef, useState } from 'react'
import { useCurrentFrame } from 'remotion'
import { part } from './spec'
const p = part('bar')
export function Effect() {
  const frame = useCurrentFrame()
  if (frame === 5) throw new Error('no five')
  const canvas = useRef(null)
  const [left, setLeft] = useState(0)
  useLayoutEffect(() => {
    const brush = canvas.current.getContext('2d')
    brush.fillStyle = '#00f'
    brush.fillRect(0, 0, 40, 40)
    setLeft(800)
  }, [])
  const { list } = p('size')
  return <>
    <style>{'.ruled { position: absolute; background: #0f0; top: 200px; width: 40px; height: 40px; left: ' + p('x') + 'px }'}</style>
    <svg width="960" height="480" style={{ position: 'absolute' }}>
      <clipPath id="cut"><rect x={p('x')} y={frame * 10} width={list[0]} height={list[1]} /></clipPath>
      <rect width="960" height="480" fill={p('color')} clipPath="url(#cut)" />
    </svg>
    <div className="ruled" />
    <canvas ref={canvas} width="40" height="40" style={{ position: 'absolute', top: 300, left: p('x') }} />
    <div style={{ position: 'absolute', top: 400, left, width: 40, height: 40, background: 'rgb(255 255 0 / 50%)' }} />
  </>
}`

function makeEffect(name: string, source: string, template: object) {
  const { dir } = newEffect(home, name, { kind: 'new' })
  writeFileSync(join(dir, 'template.json'), JSON.stringify(template))
  writeFileSync(join(dir, 'content.json'), JSON.stringify(content))
  writeFileSync(join(dir, 'src/Effect.tsx'), source)
  return dir
}
async function drawAll(page: CuePage, jobs: DrawJob[]) {
  const drawings = []
  for await (const drawing of page.draw(jobs)) drawings.push(drawing)
  return drawings
}
/**
 * Value paths join their keys with this character, list positions included, so '1' means the
 * second entry of a list.
 */
const path = (...names: string[]) => names.join('\u0001')

test('each cell shows its own frame with its own numbers', async () => {
  const page = await openCue(makeEffect('Squares', EFFECT, template), 1)
  expect(page).toMatchObject({ width: 960, height: 480, fps: 10, cell: 240 })
  const moved: DrawJob['values'] = [
    [path('bar', 'x'), 500],
    [path('bar', 'size', 'list', '1'), 120],
  ]
  // These fill the indexes 4 to 43 and push the last job, with moved values, into the eighth row
  // of cells.
  const jobs = Array.from({ length: 40 }, () => ({ frame: 0 }))
  const drawings = await drawAll(page, [
    { frame: 0 },
    { frame: 2, values: moved },
    { frame: 5 },
    { frame: 99 },
    ...jobs,
    { frame: 0, values: moved },
  ])
  expect(drawings).toHaveLength(45)
  const read = [path('bar', 'x'), path('bar', 'size', 'list', '0'), path('bar', 'size', 'list', '1')]
  expect(drawings[0]!.reads).toEqual(read)
  // A frame that throws reports its error and stays blank, while the jobs around it are still
  // drawn.
  expect(drawings[2]!.reads).toEqual({ failed: 'Error: no five' })
  expect(drawings[2]!.pixels.every(byte => byte === 0)).toBe(true)

  // In pixels of the canvas.
  const at = (index: number, x: number, y: number) => {
    // Canvas points are halved into the cell, four bytes to a pixel: (120, 30) is row 15, column
    // 60, so byte 29040.
    const from = (Math.round(y / 2) * 480 + Math.round(x / 2)) * 4
    return [...drawings[index]!.pixels.subarray(from, from + 4)]
  }
  const [none, red, green, blue] = [
    [0, 0, 0, 0],
    [255, 0, 0, 255],
    [0, 255, 0, 255],
    [0, 0, 255, 255],
  ]
  // The first and the last unmoved cell of frame 0 must look alike. The clip id and the class name
  // are the same in all cells, so this fails if one cell picks up another's.
  for (const index of [0, 43]) {
    expect([at(index, 120, 30), at(index, 120, 80), at(index, 520, 30)]).toEqual([red, none, none])
    expect([at(index, 120, 220), at(index, 120, 320), at(index, 820, 420)]).toEqual([
      green,
      blue,
      [255, 255, 0, 128],
    ])
  }
  // In frame 2 the clip starts at y 20. Row 120 is red only because the height went from 60 to
  // 120; with the old height it would end at 80.
  expect([at(1, 520, 10), at(1, 520, 120), at(1, 120, 30)]).toEqual([none, red, none])
  expect([at(1, 520, 220), at(1, 120, 220), at(1, 520, 320)]).toEqual([green, none, blue])
  // Frame 99 is held at frame 9, where the clip runs from 90 to 150.
  expect([at(3, 120, 100), at(3, 120, 80)]).toEqual([red, none]) // the last frame
  expect([at(44, 520, 30), at(44, 120, 30)]).toEqual([red, none])
  await page.close()
})

test('an effect that cannot be drawn tells why', async () => {
  const missing = { ...template, tokens: { font: { value: 'A', file: 'fonts/none.ttf' } } }
  await expect(openCue(makeEffect('Font', EFFECT, missing), 1)).rejects.toThrow('fonts/none.ttf')
  await expect(openCue(makeEffect('Throws', 'throw new Error("not at all")', template), 1)).rejects.toThrow()
  // `Effect` is exported here, but the module throws while loading. The message has to come
  // through the page's error listener, as `__cells` is never set.
  const early = `export const Effect = () => null\nthrow new Error('not at all')`
  await expect(openCue(makeEffect('Early', early, template), 1)).rejects.toThrow('not at all')
})

// 2400 / 120 gives 20 and is capped at 16, 2400 / 853 rounds down to 2, and 2400 / 2500 rounds
// down to 0 and is raised to 1.
test.each([
  { cell: 120, rows: 16 },
  { cell: 853, rows: 2 },
  { cell: 2500, rows: 1 },
])('cells of $cell pixels stand in $rows rows', ({ cell, rows }) => expect(rowsFor(cell)).toBe(rows))
