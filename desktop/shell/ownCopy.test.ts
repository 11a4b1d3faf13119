/*
 * Prepares replacement copies in a real temporary folder and checks which one gets installed and
 * what remains on disk. Both tests share `home`, so the second begins with the `next` folder that
 * the first left there.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { createOwnCopy } from './ownCopy'

const home = mkdtempSync(join(tmpdir(), 'own-copy-'))
afterAll(() => rmSync(home, { recursive: true, force: true }))

test('the copy that was prepared last is installed, whatever became of later ones', async () => {
  const installed: string[] = []
  const copy = createOwnCopy({
    home: () => home,
    isSigned: async () => true,
    nextHome: () => join(home, 'next'),
    replace: async (_home, nextHome) => {
      installed.push(readFileSync(join(nextHome, 'version'), 'utf8'))
    },
  })
  const fillWith = (version: string) => async (dir: string) => writeFileSync(join(dir, 'version'), version)
  await copy.prepare(fillWith('1'))
  await copy.prepare(fillWith('2'))
  // Fails after it has written its file, so a half-filled folder exists that must not take the
  // place of version 2.
  const broken = copy.prepare(async dir => {
    await fillWith('3')(dir)
    throw new Error('cut')
  })
  await expect(broken).rejects.toThrow('cut')
  await copy.replace()
  expect(installed).toEqual(['2'])
})

test('what a copy left half-way or did not install goes at its next start, but nothing that comes after', async () => {
  const copies = {
    home: () => home,
    isSigned: async () => true,
    nextHome: () => join(home, 'next'),
    replace: async () => {},
  }
  const ended = createOwnCopy(copies)
  await ended.prepare(async () => {})
  // A filling that never finishes leaves `next.part` behind, just as an application that ends in
  // the middle would.
  void ended.prepare(() => new Promise(() => {}))
  await expect.poll(() => readdirSync(home).sort()).toEqual(['next', 'next.part'])

  const copy = createOwnCopy(copies)
  // Not awaited on purpose: `prepare` itself has to wait for the removal, which could otherwise
  // take the new `next` away.
  void copy.clearLeft()
  await copy.prepare(async dir => writeFileSync(join(dir, 'version'), '2'))
  expect(readdirSync(home)).toEqual(['next'])
  expect(readdirSync(join(home, 'next'))).toEqual(['version'])
})
