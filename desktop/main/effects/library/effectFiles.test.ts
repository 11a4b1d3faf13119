/*
 * Checks on real files which of them count as an effect's sources, when a folder is taken for an
 * effect, and which stills are reported. Each test fills the shared `folder` with `put` and then
 * has the tested functions read it from disk. The folder is made anew before each test and removed
 * afterwards, so nothing carries over from one to the next.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readEffectFile } from '../../../../shared/node/readEffectFile'
import { isEffectFolder, readStills, splitId } from './effectFiles'
import { describeKey, filesHash, isChanged, sourceFiles, sourceHash } from './sourceHash'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'effect-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

function put(path: string, text = '') {
  mkdirSync(join(folder, path, '..'), { recursive: true })
  writeFileSync(join(folder, path), text)
}

test('the source hash covers names and bytes of the sources alone', () => {
  put('template.json', '{}\n')
  put('src/Live.tsx', 'a')
  put('src/Effect.tsx', '')
  // If one of these counted as a source, both the list and the fixed hash below would come out
  // different.
  for (const path of [
    'effect.json',
    'live/live.js',
    'preview/a.png',
    'output/a.mov',
    '.DS_Store',
    'src/.b',
    'content.json.part',
  ]) {
    put(path, 'not a source')
  }
  put('public/live/a.txt') // only the folders at the top are output
  const sources = ['public/live/a.txt', 'src/Effect.tsx', 'src/Live.tsx', 'template.json']
  expect(sourceFiles(folder)).toEqual(sources)
  // Made with sha256sum and printf, so that other computers and the server find the same.
  const hash = 'd9b71381767218228fd7f4786f946979bb137342abc0d01fcb13bf11f3a660e6'
  expect(sourceHash(folder)).toBe(hash)
  // The describe key leaves out `public/live/a.txt`, which sorts first, and keeps 16 of the hash's
  // 64 hex digits.
  expect(describeKey(folder)).toBe(filesHash(folder, sources.slice(1)).slice(0, 16))

  // A new time with the same bytes is no change; one added space is.
  utimesSync(join(folder, 'template.json'), 1, 1)
  expect(isChanged({ dir: folder, base: hash })).toBe(false)
  put('template.json', '{ }')
  expect(isChanged({ dir: folder, base: hash })).toBe(true)
  // Without a base there is nothing to compare with, so even edited sources count as unchanged.
  expect(isChanged({ dir: folder, base: null })).toBe(false)
})

test('an effect folder and its files', () => {
  put('template.json', '{')
  // One of the two records is not enough. That this one is broken JSON plays no part, as only its
  // presence is asked for.
  expect(isEffectFolder(folder)).toBe(false)
  put('content.json')
  expect(isEffectFolder(folder)).toBe(true)
  expect(readEffectFile(folder, 'effect.json')).toBeNull()
  expect(readEffectFile(folder, 'template.json')).toMatchObject({ problem: { file: 'template.json' } })
  expect(splitId('0123456789', 'title')).toBe('1f623cfe08')
})

test('stills are those that are there', () => {
  const box = { x: 0, y: 0, width: 1, height: 0.5 }
  // `b` has no picture on disk and `c` points out of the preview folder, so only `a` may remain.
  const files = { a: 'a.png', b: 'b.png', c: '../../c.png' }
  put('preview/a.png')
  put('preview/stills.json', JSON.stringify({ key: 'k', files, boxes: { a: box, b: { x: 1 } } }))
  expect(readStills(folder)).toEqual({ key: 'k', files: { a: 'a.png' }, boxes: { a: box } })
})
