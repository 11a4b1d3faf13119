/*
 * Checks that a file appears under its final name only once its content is complete, for the
 * direct writeAtomic and for wholeFile, which hands a temporary path to a callback. Each test gets
 * a fresh folder, so a directory listing shows anything left behind.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { isUnfinished, wholeFile, writeAtomic } from './wholeFile'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'whole-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('a file is there whole, and a failure is told and leaves nothing', () => {
  writeAtomic(join(folder, 'a.json'), '{}')
  expect(readFileSync(join(folder, 'a.json'), 'utf8')).toBe('{}')
  mkdirSync(join(folder, 'b.json')) // nothing can be written there
  expect(() => writeAtomic(join(folder, 'b.json'), '{}')).toThrow()
  expect(readdirSync(folder)).toEqual(['a.json', 'b.json'])
})

test('what takes a while stands under another name until it is done', async () => {
  // Nobody makes the folder new here: wholeFile has to do it before the callback writes.
  const file = join(folder, 'new', 'film.mov')
  await wholeFile(file, async part => {
    writeFileSync(part, 'first')
    expect(readdirSync(join(folder, 'new')).filter(name => !isUnfinished(name))).toEqual([])
  })
  const broken = wholeFile(file, async part => {
    writeFileSync(part, 'sec')
    throw new Error('the disk is full')
  })
  // The second attempt had already written its part when it threw, yet the finished film keeps the
  // text first.
  await expect(broken).rejects.toThrow('the disk is full')
  expect(readdirSync(join(folder, 'new'))).toEqual(['film.mov'])
  expect(readFileSync(file, 'utf8')).toBe('first')
})
