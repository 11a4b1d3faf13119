// Which fonts the words of a picture may be set in, and the one that fits, kept so that other words can be typed in it.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeAtomic } from '../../../shared/node/wholeFile'
import type { PictureElement } from '../../../shared/server/finder'
import { report } from '../base/report'
import type { ElementLetters } from '../kit/pictures/elementFolder'
import type { FontFamilies } from '../media/fontFamilies'
import { coverageOf, type FaceInfo, faceBytes, largestFont } from '../media/fontFile'
import type { LetterFit } from './keptElements'
import type { PictureKit } from './pictureKit'

/** An installed face has its PostScript name in `local`, a font file with one face none. */
export type LetterFont = { file: string; face: FaceInfo; local?: string }

const NO_LETTERS = /emoji|symbol|dingbat|lastresort|webdings|wingdings|ornament|braille/i

/** Font files that the member or the application brought come before installed ones of the same name. */
export async function letterFonts(
  families: Pick<FontFamilies, 'systemFamilies' | 'fontFilesIn'>,
  fontDirs: string[],
): Promise<LetterFont[]> {
  const supplied = (await Promise.all(fontDirs.map(dir => families.fontFilesIn(dir)))).flat()
  const installed = (await families.systemFamilies()).flatMap(family => family.files)
  const fonts = [
    ...supplied.flatMap(({ file, faces }) => (faces.length === 1 ? [{ file, face: faces[0]! }] : [])),
    ...installed.flatMap(({ file, faces }) =>
      faces.flatMap(face => (face.postscript ? [{ file, face, local: face.postscript }] : [])),
    ),
  ]
  const seen = new Set<string>()
  return fonts.filter(({ face }) => {
    const key = face.postscript || face.family
    if (NO_LETTERS.test(key) || seen.has(key)) return false
    seen.add(key)
    return true
  })
}

export async function measureLetters(
  kit: PictureKit,
  fonts: LetterFont[],
  { dir, elements }: { dir: string; elements: readonly PictureElement[] },
  signal?: AbortSignal,
): Promise<Record<string, LetterFit>> {
  const asked = fonts.map(({ file, local }) => (local === undefined ? { file } : { local }))
  const measured = await kit('lettersOf', { dir, elements, fonts: asked }, signal)
  const letters: Record<string, LetterFit> = {}
  for (const element of measured) {
    const fit = await keepBestFont(element, fonts, dir)
    if (fit) letters[element.id] = fit
  }
  return letters
}

/** The best fit whose font can be copied and has all the letters. */
async function keepBestFont(
  { id, fits, words, ...look }: ElementLetters,
  fonts: LetterFont[],
  dir: string,
): Promise<LetterFit | null> {
  for (const [place, { font }] of fits.entries()) {
    const [entry, fitted] = [fonts[font], words[place]]
    if (!entry || !fitted) continue
    try {
      const text = fitted.lines.map(line => line.text).join('')
      const bytes = faceBytes(await readFile(entry.file), entry.face.index)
      if (!bytes || bytes.length > largestFont(text)) continue
      const has = coverageOf(bytes)
      if (![...text.replace(/\s/g, '')].every(letter => has(letter.codePointAt(0)!))) continue
      const file = `font-${id}.${bytes.toString('latin1', 0, 4) === 'OTTO' ? 'otf' : 'ttf'}`
      writeAtomic(join(dir, file), bytes)
      return { words: fitted, font: { family: entry.face.family, file }, ...look }
    } catch (error) {
      report('Keeping a font for the words of a picture', error) // the next best may do
    }
  }
  return null
}
