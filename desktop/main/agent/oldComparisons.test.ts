/*
 * Checks on a real temporary folder which old films can be played and which paths are served. One
 * run is written with a film, the build it shows and that build's cues; both functions are then
 * asked for it and for names and paths that must fail.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createOldComparisons } from './oldComparisons'

test('a comparison of an earlier version is played, and nothing else of its folder', () => {
  const home = mkdtempSync(join(tmpdir(), 'compare-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const run = join(home, 'extract', 'x_one')
  mkdirSync(join(run, '3'), { recursive: true })
  const cue = { id: 'a', class: 'a', start: 0, end: 1 }
  writeFileSync(join(run, 'compare.mov'), '0123456789')
  writeFileSync(join(run, 'compare.json'), '{"build":3}')
  writeFileSync(join(run, '3', 'content.json'), JSON.stringify({ cues: [cue] }))
  const { compareVideo, extractResponse } = createOldComparisons(home)

  expect(compareVideo('x_one', 3)).toEqual({ cues: [cue] })
  // The film exists but shows build 3, so the answer is an object without cues, not null.
  expect(compareVideo('x_one', 4)).toEqual({ cues: null })
  for (const [id, build] of [
    ['x_one', 3.5],
    ['x_two', 3],
    ['one', 3],
    ['x_/../x_one', 3],
  ] as const)
    expect(compareVideo(id, build), id).toBeNull()

  // A range of "-4" means the last four bytes: of ten, 6 to 9.
  const end = extractResponse({ path: '/x_one/compare.mov', range: 'bytes=-4' })
  expect([end.status, end.headers['content-range']]).toEqual([206, 'bytes 6-9/10'])
  for (const path of [
    '/x_one/3/content.json',
    '/x_one/compare.json',
    '/one/compare.mov',
    '/x_two/compare.mov',
  ])
    expect(extractResponse({ path, range: null }).status, path).toBe(404)
})
