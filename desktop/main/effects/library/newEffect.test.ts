/*
 * Checks how effect folders come to be, on real files in a temporary root that each test gets
 * anew. The first test makes effects and reads their records back, the second passes raw request
 * values through the two parsers, and the third turns one effect into a copy of another and
 * compares identity, base and page.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readJson } from '../../base/jsonFiles'
import { readMeta, writeEffectMeta } from './effectFiles'
import { canvasAsked, effectParent, newEffect, originAsked, renewEffect } from './newEffect'
import { isChanged } from './sourceHash'

let root: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'root-'))
})
afterEach(() => rmSync(root, { recursive: true }))

test('a begun effect and an empty shell', () => {
  const canvas = { width: 1080, height: 1920, fps: 29.97 }
  // Passing a canvas is what adds `unfinished` and the one type to fill. The slash cannot stand in
  // a folder name, so folder and template say `A-B`, while the type keeps `A/B`.
  const begun = newEffect(root, 'A/B', { kind: 'made', project: 'p' }, 'Group', canvas)
  expect(begun.dir).toBe(join(root, 'Effects', 'Group', 'A-B'))
  expect(readMeta(begun.dir)).toEqual({
    lumaquill: 1,
    id: begun.id,
    origin: { kind: 'made', project: 'p' },
    unfinished: true,
  })
  expect(readJson(join(begun.dir, 'template.json'))).toMatchObject({
    name: 'A-B',
    canvas,
    effects: [{ class: 'effect', name: 'A/B', kind: 'other', parts: [] }],
  })
  expect(readFileSync(join(begun.dir, 'src', 'Effect.tsx'), 'utf8')).toMatch(/=> <AbsoluteFill \/>\s*$/)

  // An empty name falls back to `Effect`. This folder must exist before the next call, which names
  // it as its group: an effect cannot hold others, so the new one lands beside it as `Effect 2`.
  expect(newEffect(root, '', { kind: 'new' }).dir).toBe(join(root, 'Effects', 'Effect'))
  const shell = newEffect(root, '', { kind: 'new' }, 'Effect') // the group's name is an effect's
  expect(shell.dir).toBe(join(root, 'Effects', 'Effect 2'))
  expect(readMeta(shell.dir)).toEqual({ lumaquill: 1, id: shell.id, origin: { kind: 'new' } })
  expect(readJson(join(shell.dir, 'content.json'))).toEqual({ cues: [] })
  expect(effectParent(root, 'New')).toBe(join(root, 'Effects', 'New'))
})

test('what a request may ask for', () => {
  // Sides are rounded, 1919.5 up to 1920, but the frame rate keeps its fraction.
  expect(canvasAsked({ width: 1080.4, height: 1919.5, fps: 29.97 })).toEqual({
    width: 1080,
    height: 1920,
    fps: 29.97,
  })
  // The first fails for its rate of 0. The second passes the check for positive numbers, but 0.2
  // rounds to 0, which the check after rounding catches.
  expect([
    canvasAsked({ width: 1, height: 1, fps: 0 }),
    canvasAsked({ width: 0.2, height: 9, fps: 9 }),
  ]).toEqual([null, null])
  const made = { kind: 'made', project: 'p_abc', style: 'S1' }
  // Only known fields are taken over, so `run` is dropped. A malformed project id, or any kind but
  // `made`, falls back to `new`.
  expect(originAsked({ ...made, run: 'r' })).toEqual(made)
  expect(originAsked({ kind: 'made', project: '../x' })).toEqual({ kind: 'new' })
  expect(originAsked({ kind: 'library', pack: '0123456789', hash: '' })).toEqual({ kind: 'new' })
})

test('a copy gets an identity of its own', () => {
  const original = newEffect(root, 'One', { kind: 'new' })
  const copy = newEffect(root, 'Two', { kind: 'new' }).dir
  writeEffectMeta(original.dir, {
    ...readMeta(original.dir),
    keywords: ['title'],
    formerly: ['0123456789#a'],
    unsaved: true,
  })
  // `newEffect` writes no player page, and without one `renewEffect` would have nothing to point
  // at the new id.
  mkdirSync(join(copy, 'live'))
  const page = join(copy, 'live', 'index.html')
  writeFileSync(page, '<script>window.remotion_staticBase = "/old/public";a=1</script>')
  const id = renewEffect(copy, original.dir)
  const meta = readMeta(copy)!
  expect(meta).toEqual({
    lumaquill: 1,
    id,
    origin: { kind: 'copy', from: original.id, name: basename(original.dir) },
    base: expect.any(String),
    keywords: ['标题'],
  })
  // The base is taken before the record and the page are rewritten, so neither may count as a
  // source.
  expect(isChanged({ dir: copy, base: String(meta.base) })).toBe(false)
  expect(readFileSync(page, 'utf8')).toBe(`<script>window.remotion_staticBase="/${id}/public";a=1</script>`)
  // Without its record the original has no id to name as the origin, so the call ends before it
  // writes and the copy's record stays.
  rmSync(join(original.dir, 'effect.json'))
  expect(renewEffect(copy, original.dir)).toBeNull()
  expect(existsSync(join(copy, 'effect.json'))).toBe(true)
})
