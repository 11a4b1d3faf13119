/*
 * Runs the look tools with a real kit on two scenes that hold the same yellow bar: a video drawn
 * frame by frame and a still PNG. Both tests share one kit and one temporary folder, and each
 * makes its own effect there. The first is a chain: study drafts the template, fit compares the
 * effect, then the source is broken and a last study is stopped, so the good comparison has to
 * come before the broken source.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp, { type OverlayOptions } from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { buildCore } from '../../../tools/build'
import { openKit } from '../../../tools/openKit'
import { newEffect } from '../effects/library/newEffect'
import { drawVideo } from '../kit/testVideo'
import { writeMeta } from '../projects/projectFolders'
import { createLookTools, type LookDeps } from './lookTools'

const dir = mkdtempSync(join(tmpdir(), 'kit-looks-'))
const project = join(dir, 'Bars')
let kit: Awaited<ReturnType<typeof openKit>>
beforeAll(async () => {
  await buildCore()
  kit = await openKit()
  mkdirSync(project)
  writeMeta(project, { id: 'p_bars', hub: 'get', video: 'bars.mp4', group: null })
  await drawVideo(join(project, 'bars.mp4'), { width: 320, height: 180, frames: 60 }, (fill, frame) => {
    fill({ x: 0, y: 0, w: 320, h: 180 }, [40, 60, 80])
    // The bar stands in frames 20 to 39, about 0.67 s to 1.33 s at 30 frames a second, which is
    // what the first span below asks for.
    if (frame >= 20 && frame < 40) fill({ x: 60, y: 60, w: 160, h: 40 }, [250, 210, 20])
  })
})
afterAll(async () => {
  await kit.close()
  rmSync(dir, { recursive: true })
})

test('an agent has an effect measured and drafted, until its task is stopped', async () => {
  const { dir: effect } = newEffect(dir, 'Bar', { kind: 'new' }, '', { width: 320, height: 180, fps: 30 })
  const stop = new AbortController()
  const look = createLookTools({
    userDataDir: dir,
    kit: kit.kit,
    effects: { ensureBuilt: kit.build },
    stopOf: () => stop.signal,
  } as never as LookDeps)
  // The second span ends in a word; study filters the list with isSpan before the kit gets it, so
  // a bad entry doesn't fail the call.
  const spans = [
    { from: 0.66, to: 1.33 },
    { from: 5, to: 'now' },
  ]
  const task = {
    id: 't1',
    run: 'r1',
    tool: 'study',
    turn: 'chat:1',
    input: { title: '黄条', names: 'en', spans },
  }
  const answer = await look('study', task, { effect, project })
  expect(answer).toMatchObject({
    ok: true,
    json: { report: expect.stringContaining('这个特效在：f19–f40'), properties: { x: { unit: 'px' } } },
  })
  const { images } = answer.json as { images: { name: string; still: boolean }[] }
  expect(images.map(({ name }) => name)).toEqual(answer.images!.map(({ label }) => label))
  expect(images[0]).toEqual({ name: '总图_f4-55', still: false })
  expect(answer.images!.at(-1)!.type).toBe('image/png')
  // The bar is drawn as #FAD214, but video coding can shift a colour slightly, so just the first
  // digit is held.
  const template = JSON.parse(readFileSync(join(effect, 'template.json'), 'utf8'))
  expect(Object.values(template.tokens)).toContainEqual({
    name: 'Yellow',
    value: expect.stringMatching(/^#F/),
  })

  // Of these frames fit keeps 25 alone: 2.5 is no whole number and -1 is negative.
  const asked = { ...task, tool: 'fit', input: { cue: 'effect_1', frames: [25, 2.5, -1] } }
  const compared = await look('fit', asked, { effect, project })
  expect(compared).toMatchObject({
    ok: true,
    text: expect.stringMatching(/没有动 template.json。\nf25 0.833s\n {2}特效这一帧什么都没画\n结论：/),
    json: { build: { ok: true } },
    images: [{ type: 'image/jpeg', label: '对比_25-25' }],
  })
  // A failed build still answers with ok true, and fit returns before it calls the kit. The column
  // counts from 0: the semicolon is the eleventh character.
  writeFileSync(join(effect, 'src/Effect.tsx'), 'const a = ;')
  expect(await look('fit', asked, { effect, project })).toMatchObject({
    ok: true,
    text: expect.stringMatching(/^the build failed, nothing compared:\nsrc.Effect.tsx:1:10/),
    json: { build: { ok: false } },
  })

  // The abort waits for a later turn of the event loop, so the look has been started when the
  // signal comes.
  const stopped = look('study', task, { effect, project })
  setImmediate(() => stop.abort())
  await expect(stopped).rejects.toThrow('cancelled')
  expect(readdirSync(join(dir, 'agent'))).toEqual([])
})

test('a picture is studied under its own name: its colours, their places, and itself', async () => {
  const { dir: effect } = newEffect(dir, 'Sale', { kind: 'new' }, '', { width: 320, height: 180, fps: 30 })
  const picture = join(dir, 'Sign')
  mkdirSync(picture)
  writeMeta(picture, { id: 'p_sign', hub: 'get', video: '50%d off.png', group: null })
  const bar = {
    input: { create: { width: 160, height: 40, channels: 3, background: '#FAD214' } },
    left: 60,
    top: 60,
  }
  const wall = sharp({ create: { width: 320, height: 180, channels: 3, background: '#283C50' } })
  await wall.composite([bar as OverlayOptions]).toFile(join(picture, '50%d off.png'))
  // No effects are passed, as study never builds.
  const deps = { userDataDir: join(dir, 'data'), kit: kit.kit, stopOf: () => undefined }
  const look = createLookTools(deps as never as LookDeps)
  const task = { id: 't1', run: 'r1', tool: 'study', turn: 'chat:1', input: {} }
  const { json, images } = await look('study', task, { effect, project: picture })
  const { report } = json as { report: string }
  expect(report).toMatch(/^# 复刻研究：50 d off.png/)
  // Both ends belong to the bar: 60 + 160 - 1 = 219 across, 60 + 40 - 1 = 99 down.
  expect(report).toContain('- #FAD214：y60-99 x60-219（160×40）')
  expect(images!.map(({ label }) => label)).toContain('大图_f0')
})
