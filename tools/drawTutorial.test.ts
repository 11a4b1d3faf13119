/*
 * Checks the tutorial's picture folder on two sides: that the measured edges of its words are
 * nearly level, both as committed and drawn anew, and that a failed drawing leaves the target as
 * it was. The second test works on a temporary copy, so the committed folder is read but not
 * written.
 */
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { WordLine } from '../desktop/main/kit/pictures/elementFolder'
import type { LetterFit } from '../desktop/main/pictures/keptElements'
import { measureLetters } from '../desktop/main/pictures/letterFonts'
import { repoDir } from './build'
import { drawTutorial } from './drawTutorial'

// Spying keeps the real functions, so a single call can be made to answer otherwise while the next
// one measures in earnest.
vi.mock('../desktop/main/pictures/letterFonts', { spy: true })

const COMMITTED = join(repoDir, 'howto/Pic')
const namesIn = (dir: string) => readdirSync(dir, { recursive: true }).sort()

/** Typed words are laid between the upper and the lower edge that were found for the old ones. */
function expectStraightWords(dir: string) {
  const { letters }: { letters: Record<string, LetterFit> } = JSON.parse(
    readFileSync(join(dir, 'elements.json'), 'utf8'),
  )
  const lines = Object.values(letters).flatMap(({ words }) => words.lines)
  expect(lines.map(({ text }) => text)).toEqual(['QUILL', 'Every big idea needs a', 'and a little monster'])
  // How far the curve strays from its start, taken in the middle and at the end. With c1 = 0.2 and
  // c2 = -0.2 it is back at 0 at the end but at 0.05 in the middle, which is over the limit.
  const slantOf = ([, c1, c2]: WordLine['top']) =>
    Math.max(...[0.5, 1].map(s => Math.abs(c1 * s + c2 * s * s)))
  for (const { text, top, bottom } of lines)
    expect(Math.max(slantOf(top), slantOf(bottom)), text).toBeLessThan(0.04)
}

test('words typed in the tutorial stand straight', () => expectStraightWords(COMMITTED))

test('the tutorial is drawn anew, and stays as it was when that fails half way', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'drawn-tutorial-'))
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }))
  cpSync(COMMITTED, dir, { recursive: true })
  // `cut-E99.png` belongs to no element, so a drawing that succeeds has to remove it.
  const old = ['Pic.png', 'elements.json', 'elements/cuts.json', 'elements/cut-E99.png'].map(name =>
    join(dir, name),
  )
  for (const file of old) writeFileSync(file, 'old')
  const before = namesIn(dir)

  vi.mocked(measureLetters).mockResolvedValueOnce({})
  await expect(drawTutorial(dir)).rejects.toThrow('No font fits "QUILL"')
  expect(namesIn(dir)).toEqual(before)
  expect(old.filter(file => readFileSync(file, 'utf8') !== 'old')).toEqual([])

  await drawTutorial(dir)
  expect(namesIn(dir)).toEqual(namesIn(COMMITTED))
  expectStraightWords(dir)
})
