// The font families on this computer. Reading a font file takes a few ranges, so what was read is kept for as long
// as the file stays the same: walking the folders again costs little more than looking at dates.

import { readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { systemFontDepth, systemFontDirs } from '../../../shared/node/platform'
import { slots } from '../base/turns'
import { type FaceInfo, facesOfFile, glyphsAt } from './fontFile'

export const FONT_FILE = /\.(ttf|otf|ttc|otc)$/i

export type FontFile = { file: string; faces: FaceInfo[] }
export type FontFamily = { family: string; zh: string | null; files: FontFile[] }

const MAX_AGE_MS = 60_000
const READS_AT_ONCE = 16

type FontDeps = { dirs?: () => string[]; depth?: number; now?: () => number }

export function createFontFamilies({
  dirs = systemFontDirs,
  depth = systemFontDepth(),
  now = Date.now,
}: FontDeps = {}) {
  const read = new Map<string, { size: number; mtimeMs: number; faces: Promise<FaceInfo[]> }>()
  const inTurn = slots(READS_AT_ONCE)
  let kept: { at: number; families: Promise<FontFamily[]> } | null = null

  /** The font files of a folder and of so many levels of folders in it, with their readable faces. */
  async function fontFilesIn(folder: string, levels = 2): Promise<FontFile[]> {
    const paths = await fontPathsIn(folder, levels, new Set())
    const files = await Promise.all(
      paths.map(file => inTurn(async () => ({ file, faces: await facesOfKnown(file) }))),
    )
    return files.filter(({ faces }) => faces.length > 0)
  }

  async function facesOfKnown(file: string): Promise<FaceInfo[]> {
    const stats = await stat(file).catch(() => null) // a link that leads nowhere
    if (!stats?.isFile()) return []
    const { size, mtimeMs } = stats
    const known = read.get(file)
    if (known?.size === size && known.mtimeMs === mtimeMs) return known.faces
    const faces = facesOfFile(file)
    read.set(file, { size, mtimeMs, faces })
    return faces
  }

  function systemFamilies(maxAgeMs = MAX_AGE_MS): Promise<FontFamily[]> {
    if (!kept || now() - kept.at >= maxAgeMs) {
      const walks = Promise.all(dirs().map(dir => fontFilesIn(dir, depth)))
      kept = { at: now(), families: walks.then(files => familiesOf(files.flat())) }
    }
    return kept.families
  }

  /** The installed face of that PostScript name, else the first of that family, with its number of glyphs. */
  async function faceOnComputer(
    postscript: string | null | undefined,
    family: string,
  ): Promise<(FaceInfo & { file: string; glyphs: number }) | null> {
    const files = (await systemFamilies()).flatMap(each => each.files)
    const faces = files.flatMap(({ file, faces }) => faces.map(face => ({ ...face, file })))
    const same = (a: string | null, b: string | null | undefined) =>
      a !== null && a.toLowerCase() === b?.toLowerCase()
    const found =
      faces.find(face => same(face.postscript, postscript)) ??
      faces.find(face => same(face.family, family) || same(face.zh, family))
    const font = found && (await readFile(found.file).catch(() => null)) // removed since
    if (!font) return null
    const inCollection = font.toString('latin1', 0, 4) === 'ttcf'
    return { ...found, glyphs: glyphsAt(font, inCollection ? font.readUInt32BE(12 + 4 * found.index) : 0) }
  }

  return { fontFilesIn, systemFamilies, faceOnComputer }
}
export type FontFamilies = ReturnType<typeof createFontFamilies>

async function fontPathsIn(folder: string, levels: number, seen: Set<string>): Promise<string[]> {
  // Font folders link to each other, now and then in a ring. Others are not there, or closed to us.
  const place = await stat(folder).catch(() => null)
  if (!place || seen.has(`${place.dev} ${place.ino}`)) return []
  seen.add(`${place.dev} ${place.ino}`)
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const paths: string[] = []
  for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    if (entry.name.startsWith('.')) continue
    const path = join(folder, entry.name)
    if (FONT_FILE.test(entry.name) && !entry.isDirectory()) paths.push(path)
    else if (levels > 0 && !entry.isFile()) paths.push(...(await fontPathsIn(path, levels - 1, seen)))
  }
  return paths
}

/** Families that the system keeps to itself begin with a point or a number sign. */
export const isHiddenFamily = (family: string) => /^[.#]/.test(family)

export function familiesOf(files: readonly FontFile[]): FontFamily[] {
  const families = new Map<string, FontFamily>()
  for (const { file, faces } of files) {
    for (const face of faces) {
      if (isHiddenFamily(face.family)) continue
      const key = face.family.toLowerCase()
      const family = families.get(key) ?? { family: face.family, zh: null, files: [] }
      families.set(key, family)
      family.zh ??= face.zh
      const last = family.files.at(-1)
      if (last?.file === file) last.faces.push(face)
      else family.files.push({ file, faces: [face] })
    }
  }
  const { compare } = new Intl.Collator()
  return [...families.values()].sort((a, b) => compare(a.family, b.family))
}
