import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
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
  const broken = copy.prepare(async dir => {
    await fillWith('3')(dir)
    throw new Error('cut')
  })
  await expect(broken).rejects.toThrow('cut')
  await copy.replace()
  expect(installed).toEqual(['2'])
})
