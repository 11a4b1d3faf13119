// What the agent sees and draws, in the browser that does it for members.

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { measure } from '../desktop/main/agent/lookAtVideo'
import { renderEffect } from '../desktop/main/agent/renderEffect'
import { createStage } from '../desktop/main/effects/drawing/stage'
import { type KitVideoInfo, videoInfo } from '../desktop/main/kit/video/videoInfo'
import { ffmpegPath, run } from '../desktop/main/media/ffmpeg'
import type { Fitted, LetterAsk } from '../devserver/agent/seeing/letters/letterAsk'
import { letterCode } from '../devserver/agent/seeing/letters/letterCode'
import { ownFonts } from '../devserver/agent/writing/fonts'
import { createEffectBuild } from '../shared/node/effectBuild'
import { repoDir } from '../tools/build'
import { startOffscreenPages } from '../tools/offscreenPages'

/**
 * Filled once in beforeAll and shared by the tests, which read the video and put their own folders
 * inside dir.
 */
let dir: string
let video: KitVideoInfo
let pages: Awaited<ReturnType<typeof startOffscreenPages>>

/** A player page as every effect has one: a box that grows by 10 pixels a frame. */
const player = `<!doctype html><style>html,body{margin:0;background:transparent}#box{position:fixed;left:20px;top:12px;height:30px;background:#f00}</style>
<div id="root"><div id="box"></div></div><script>
const player = { current: { pause() {}, seekTo(frame) { box.style.width = (frame + 1) * 10 + 'px' } } }
addEventListener('message', ({ data }) => {
  window.__lq = { cue: data.cue, fps: 10, frames: 10, width: 200, height: 100, player }
})</script>`

beforeAll(async () => {
  dir = mkdtempSync(join(tmpdir(), 'eyes-'))
  // The numbers in this picture are the truth for the font tests: text, family, weight, size, left
  // end and baseline are compared with them below. Change one here and the expectations there must
  // follow.
  const title = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="200"><rect width="640" height="200" fill="#4a7a9c"/>
    <text x="90" y="120" font-family="Liberation Serif" font-weight="700" font-size="72" fill="#ffe14d">Golden Hour</text>
    <text x="92" y="170.5" font-family="Liberation Serif" font-style="italic" font-size="34" fill="#fff">by the river</text>
    <text x="330" y="50" font-family="Liberation Sans" font-weight="700" font-size="36" fill="#fff">Salt &amp; <tspan fill="#e03020">Pepper</tspan></text>
    <rect width="300" height="62" fill="#b4c0bc"/><text x="30" y="46" font-family="Liberation Sans" font-weight="700" font-size="36" fill="#fff" stroke="#000" stroke-width="4" paint-order="stroke">Jonas <tspan fill="#ffe000">Weber</tspan></text></svg>`
  await sharp(Buffer.from(title)).png().toFile(join(dir, 'title.png'))
  // The still is repeated for one second at 10 frames a second, so any time within it shows the
  // same picture.
  const loop = ['-loop', '1', '-framerate', '10', '-t', '1', '-i', join(dir, 'title.png')]
  await run(ffmpegPath(), ['-v', 'error', ...loop, '-crf', '4', '-pix_fmt', 'yuv420p', join(dir, 'v.mp4')])
  video = await videoInfo(join(dir, 'v.mp4'))
  const script = `<script>${await createEffectBuild(repoDir).pageScripts.last()}</script>`
  // Whatever address is opened, the answer is this one player page with the built script behind
  // it.
  pages = await startOffscreenPages(() => ({
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: player + script,
  }))
})
// The pages are closed before the folder goes, and the folders made by look go with it.
afterAll(async () => {
  await pages.close()
  rmSync(dir, { recursive: true, force: true })
})
/**
 * Runs the code on the frame at 0.5 s unless more names other times. Each call has a folder of its
 * own, because the first test starts several at once.
 */
const look = (code: string, more = {}) =>
  measure(video, { code, times: [0.5], ...more }, mkdtempSync(join(dir, 'look-')), pages.openOffscreen)

test('measuring code sees its frames and nothing else', async () => {
  // The five cases in turn: a cut region, a search by colour for the yellow title, code that
  // returns nothing, code that throws, and code that tries to fetch from a local port, the
  // application's own scheme and a path outside its folder.
  const answers = await Promise.all([
    look('return [frames[0].width, help.hex(help.px(frames[0], 1, 1))]', { x: 10, y: 70, w: 30, h: 40 }),
    look(
      'const box = help.bbox(frames[0], (r, g, b) => r > 200 && b < 120); return box.x > 80 && box.w > 300',
    ),
    look('frames.length'),
    look('throw new Error("no")'),
    look(`const tried = await Promise.allSettled(['http://127.0.0.1:9', 'ry://gallery/x', '/../title.png'].map(async a => {
      const answer = await fetch(a); if (!answer.ok) throw new Error('refused') }))
      return tried.map(({ status }) => status)`),
  ])
  // The background is #4A7A9C, and the video encoding may shift it a little, hence the ranges.
  // Code without a return gives neither json nor error, so it ends as null.
  expect(answers.map(({ json, error }) => json ?? error ?? null)).toEqual([
    [30, expect.stringMatching(/^#4[89AB]7[89AB]9[A-D]$/)],
    true,
    null,
    'the code failed: no',
    ['rejected', 'rejected', 'rejected'],
  ])
  expect(answers[0]!.text).toBe('ran on 1 frames (0.5 s), region x 10 y 70 w 30 h 40')
})

test('an effect is drawn beside its video, with the exact box of what it draws', async () => {
  const effectDir = join(dir, 'effect')
  mkdirSync(effectDir)
  writeFileSync(join(effectDir, 'template.json'), '{"canvas": {"width": 200, "height": 100, "fps": 10}}')
  // Cue one lasts from 0 to 1 s and cue two from 2 to 3 s, which leaves a gap in which nothing is
  // to be drawn.
  const cues = ['one', 'two'].map((id, index) => ({ id, class: id, start: index * 2, end: index * 2 + 1 }))
  writeFileSync(join(effectDir, 'content.json'), `\uFEFF${JSON.stringify({ cues })}`) // as some editors save it
  const openStage = createStage(pages)
  // The input is copied for each call; beside is the video to compare with, or null for the effect
  // alone.
  const render = (input: object, beside: KitVideoInfo | null) =>
    renderEffect({
      openStage,
      address: 'ry://gallery/x/live/index.html?export',
      effectDir,
      workDir: dir,
      input: { ...input },
      video: beside,
    })
  const answer = await render({ times: [0.35, 1.5] }, video)
  // At 10 frames a second 0.35 s falls in frame 3, and the box is (3 + 1) × 10 = 40 pixels wide
  // there. 1.5 s lies in the gap between the cues, so it has neither a cue nor a box.
  expect(answer.json.times).toEqual([
    { t: 0.35, cue: 'one', drawn: { x: 20, y: 12, w: 40, h: 30 } },
    { t: 1.5, cue: null, drawn: null },
  ])
  const { width, height } = await sharp(Buffer.from(answer.images![0]!.data, 'base64')).metadata()
  expect([width, height, answer.images![0]!.label]).toEqual([600, 200, '对比 2 个时间点'])
  // Without times, the middle of each cue is taken: 0.5 and 2.5.
  expect((await render({}, null)).json.times).toMatchObject([{ t: 0.5 }, { t: 2.5, cue: 'two' }])
  expect((await render({ cues: ['two'] }, null)).images).toMatchObject([{ label: '特效 1 个时间点' }])
  // Asking for an unknown cue must fail with a message, not give an empty picture.
  await expect(render({ cues: ['three'] }, null)).rejects.toThrow('content.json has no cue to draw')
})

test('the scripted agent tells fonts, their sizes and places from the picture', async () => {
  // The places are rough, as a reader of the picture would give them: x and y lie near the middle
  // of a line, while the answer is its left end and baseline, so 290 and 98 must become 90 and
  // 120. Some fonts come with their data and others by name alone, and one of those does not
  // exist.
  const ask: LetterAsk = {
    lines: [
      { text: 'Golden Hour', x: 290, y: 98, length: 410, height: 70, turn: 0, ink: [240, 210, 90] },
      { text: 'by the river', x: 176, y: 162, length: 172, height: 34, turn: 0, ink: [240, 240, 240] },
    ],
    fonts: [
      ...ownFonts().map(({ family, data }) => ({ family, data })),
      ...['Liberation Sans', 'Liberation Serif', 'Liberation Mono', 'No such font'].map(family => ({
        family,
      })),
    ],
    weights: [400, 700],
  }
  const { json } = await look(await letterCode(ask))
  const [line, second] = (json as Fitted).lines
  expect(line).toMatchObject({ family: 'Liberation Serif', weight: 700, italic: false })
  // Each value is divided by the true one, so the tolerance is relative. closeTo allows half of 10
  // to the power of -1.7, about 0.01, which is 1 %: 0.72 of the size 72.
  expect([line!.size / 72, line!.x / 90, line!.y / 120]).toEqual(
    [1, 1, 1].map(value => expect.closeTo(value, 1.7)),
  )
  expect(line!.score).toBeGreaterThan(0.95)
  expect(second).toMatchObject({ family: 'Liberation Serif', weight: 400, italic: true })
  // Not divided here, so the tolerance is in pixels: half of 10 to the power of -0.3, about 0.25.
  expect([second!.size, second!.x, second!.y]).toEqual(
    [34, 92, 170.5].map(value => expect.closeTo(value, 0.3)),
  )
})

test('letters are told apart from what has their colour, and from what the reader made of them', async () => {
  const white = { turn: 0, ink: [255, 255, 255] }
  // Both lines are asked for with small errors: the first lacks the blanks around its sign, the
  // second is said to be tilted by 0.04 though it is level. The turn stands after the spread so
  // that it replaces the 0 in white.
  const lines = [
    { text: 'Salt&Pepper', x: 451, y: 38, length: 246, height: 42, ...white },
    { text: 'Jonas Weber', x: 135, y: 34, length: 222, height: 42, ...white, turn: 0.04 },
  ]
  const fonts = ['Liberation Sans', 'Liberation Serif', 'DejaVu Sans'].map(family => ({ family }))
  const { json } = await look(await letterCode({ lines, fonts, weights: [400, 700] }))
  const [found, outlined] = (json as Fitted).lines
  // The blanks are put back from what the picture shows.
  expect(found).toMatchObject({ text: 'Salt & Pepper', family: 'Liberation Sans', weight: 700 })
  // A negative precision widens the tolerance: half of 10 to the power of 0.4, about 1.26 pixels.
  expect(found!.size).toBeCloseTo(36, -0.4)
  expect(found!.score).toBeGreaterThan(0.85)
  // The wall behind them is nearly as light, one word has another colour, and the line is level.
  expect(outlined).toMatchObject({ family: 'Liberation Sans', weight: 700, turn: 0 })
  expect(outlined!.size).toBeCloseTo(36, -0.4)
  expect(outlined!.score).toBeGreaterThan(0.9)

  // With no usable font in the list, the line must still be answered, with the generic family and
  // its text as it was asked.
  const gone = { lines: lines.slice(1), fonts: [{ family: 'No such font', isFace: true }], weights: [400] }
  const other = await look(await letterCode(gone))
  expect((other.json as Fitted).lines[0]).toMatchObject({ text: 'Jonas Weber', family: 'sans-serif' })
})
