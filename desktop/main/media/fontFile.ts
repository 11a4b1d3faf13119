// A small reader of OpenType and TrueType files, single fonts and collections. It reads the few ranges it needs,
// and a damaged file is normal input: whatever cannot be read is simply not there.

import { type FileHandle, open } from 'node:fs/promises'

export type FaceInfo = {
  family: string
  /** The Chinese family name. */
  zh: string | null
  postscript: string | null
  weight: number
  italic: boolean
  /** The face's place in its file. */
  index: number
}
/** Answers fewer bytes where the data ends. */
export type ReadBytes = (offset: number, length: number) => Promise<Buffer>

/** Windows language ids of Chinese names, the preferred first. */
const ZH_LANGS = [2052, 4100, 1028, 3076, 5124]
const MAX_FACES = 256
const MAX_NAME_TABLE = 1024 * 1024
const MAX_NAME_BYTES = 2048
const HEAD_BYTES = 4096

export async function facesOfFile(path: string): Promise<FaceInfo[]> {
  let file: FileHandle | undefined
  try {
    file = await open(path)
    const readFile = reader(file)
    const head = await readFile(0, HEAD_BYTES)
    // Tables of contents stand at the beginning, and most files need nothing else but their names.
    return await facesOf(async (offset, length) =>
      offset + length <= head.length ? head.subarray(offset, offset + length) : readFile(offset, length),
    )
  } catch {
    return [] // a file that is gone or closed to us offers no font
  } finally {
    await file?.close()
  }
}

const reader =
  (file: FileHandle): ReadBytes =>
  async (offset, length) => {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, offset)
    return buffer.subarray(0, bytesRead)
  }

export async function facesOf(read: ReadBytes): Promise<FaceInfo[]> {
  try {
    const head = await read(0, 12)
    if (!isCollection(head)) {
      const face = await faceAt(read, 0, 0)
      return face ? [face] : []
    }
    const offsets = await read(12, 4 * Math.min(head.readUInt32BE(8), MAX_FACES))
    const faces: FaceInfo[] = []
    for (let index = 0; index < offsets.length >> 2; index++) {
      const face = await faceAt(read, offsets.readUInt32BE(index * 4), index)
      if (face) faces.push(face)
    }
    return faces
  } catch {
    return [] // damaged, or no font at all
  }
}

const isCollection = (bytes: Buffer) => bytes.toString('latin1', 0, 4) === 'ttcf'

type Table = { tag: string; offset: number; length: number }

export async function faceAt(read: ReadBytes, offset: number, index: number): Promise<FaceInfo | null> {
  const head = await read(offset, 12)
  if (head.length < 12 || !['\0\x01\0\0', 'true', 'OTTO'].includes(head.toString('latin1', 0, 4))) return null
  const directoryLength = head.readUInt16BE(4) * 16
  const directory = await read(offset + 12, directoryLength)
  if (directory.length < directoryLength) return null
  const tables = tablesIn(directory)

  const nameTable = tables.find(table => table.tag === 'name')
  if (!nameTable) return null
  const names = namesIn(await read(nameTable.offset, Math.min(nameTable.length, MAX_NAME_TABLE)))
  if (!names.family) return null
  return {
    family: names.family,
    zh: names.zh,
    postscript: names.postscript,
    ...(await styleOf(read, tables)),
    index,
  }
}

function tablesIn(directory: Buffer): Table[] {
  return Array.from({ length: directory.length >> 4 }, (_, index) => ({
    tag: directory.toString('latin1', index * 16, index * 16 + 4),
    offset: directory.readUInt32BE(index * 16 + 8),
    length: directory.readUInt32BE(index * 16 + 12),
  }))
}

async function styleOf(read: ReadBytes, tables: Table[]) {
  const table = tables.find(({ tag }) => tag === 'OS/2')
  const style = table && table.length >= 64 ? await read(table.offset, 64) : null
  if (!style || style.length < 64) return { weight: 400, italic: false }
  return { weight: style.readUInt16BE(4) || 400, italic: (style.readUInt16BE(62) & 1) === 1 }
}

const FAMILY = 1
const POSTSCRIPT = 6
const TYPOGRAPHIC_FAMILY = 16

function namesIn(table: Buffer) {
  // By name id and preference: the same name stands there once for each platform and language.
  const names = new Map(
    [FAMILY, POSTSCRIPT, TYPOGRAPHIC_FAMILY].map(id => [id, new Array<string>(4).fill('')]),
  )
  const chinese: (string | undefined)[] = []
  const count = table.length < 6 ? 0 : table.readUInt16BE(2)
  const storage = count && table.readUInt16BE(4)
  for (let record = 6; record < 6 + count * 12 && record + 12 <= table.length; record += 12) {
    const [platform, encoding, language, id, length, offset] = [0, 2, 4, 6, 8, 10].map(at =>
      table.readUInt16BE(record + at),
    ) as [number, number, number, number, number, number]
    const known = names.get(id)
    const preference = preferenceOf(platform, encoding, language)
    if (!known || preference === null || storage + offset + length > table.length) continue
    const zhPlace = platform === 3 && id !== POSTSCRIPT ? ZH_LANGS.indexOf(language) : -1
    const slot = zhPlace + (id === TYPOGRAPHIC_FAMILY ? ZH_LANGS.length : 0)
    const fillsSlot = zhPlace !== -1 && chinese[slot] === undefined
    if (known[preference] && !fillsSlot) continue
    const bytes = table.subarray(storage + offset, storage + offset + Math.min(length, MAX_NAME_BYTES))
    const text = (platform === 1 ? bytes.toString('latin1') : utf16BigEndian(bytes))
      .replaceAll('\0', '')
      .trim()
    known[preference] ||= text
    if (fillsSlot) chinese[slot] = text
  }
  const best = (id: number) => names.get(id)!.find(name => name !== '') ?? null
  return { family: best(FAMILY), postscript: best(POSTSCRIPT), zh: chinese.find(Boolean) ?? null }
}

/** How good a name record is, 0 the best; null for one that is not read. */
function preferenceOf(platform: number, encoding: number, language: number): number | null {
  if (platform === 3 && [0, 1, 10].includes(encoding)) return language === 1033 ? 0 : 1
  if (platform === 0) return 2
  return platform === 1 && encoding === 0 && language === 0 ? 3 : null
}

const utf16BigEndian = (bytes: Buffer) =>
  Buffer.from(bytes.subarray(0, bytes.length & ~1))
    .swap16()
    .toString('utf16le')

const MIB = 1024 * 1024
const EAST_ASIAN = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u
/** Each effect gets a copy of its font. Those with thousands of letters are large, and worth it only where they are needed. */
export const largestFont = (text: string) => (EAST_ASIAN.test(text) ? 40 : 12) * MIB

export type FontAbilities = {
  /** What can be varied, such as "wght", with its least and its greatest value. */
  axes: Record<string, [least: number, greatest: number]>
  has: (codePoint: number) => boolean
  /** How large the face is by itself; 0 when that is unknown. */
  bytes: number
}

/**
 * What a face of a font file can draw. One that this reader doesn't understand, such as a packed web font, may have
 * anything.
 */
export async function fontAbilities(path: string, index = 0): Promise<FontAbilities> {
  let file: FileHandle | undefined
  try {
    file = await open(path)
    const read = reader(file)
    const start = isCollection(await read(0, 4)) ? (await read(12 + 4 * index, 4)).readUInt32BE() : 0
    const tables = tablesIn(await read(start + 12, (await read(start + 4, 2)).readUInt16BE() * 16))
    const tableOf = async (name: string) => {
      const table = tables.find(({ tag }) => tag === name)
      return table ? read(table.offset, table.length) : null
    }
    const ranges: [number, number][] = []
    const letters = await tableOf('cmap')
    if (letters) collectRanges(letters, 0, ranges)
    const variations = await tableOf('fvar')
    const bytes = tables.reduce((sum, { length }) => sum + length, 0)
    return { axes: variations ? axesIn(variations) : {}, has: holder(ranges), bytes }
  } catch {
    return { axes: {}, has: () => true, bytes: 0 }
  } finally {
    await file?.close()
  }
}

function axesIn(table: Buffer): FontAbilities['axes'] {
  const [start, count, size] = [4, 8, 10].map(at => table.readUInt16BE(at)) as [number, number, number]
  const fixed = (at: number) => table.readInt32BE(at) / 65536
  const axes = Array.from({ length: count }, (_, index) => start + index * size).map(at => {
    return [table.toString('latin1', at, at + 4), [fixed(at + 4), fixed(at + 12)]] as const
  })
  return Object.fromEntries(axes) as FontAbilities['axes']
}

/** Tells which characters a font has; for a collection, its first face. */
export function coverageOf(font: Buffer): (codePoint: number) => boolean {
  const ranges: [start: number, end: number][] = []
  try {
    const start = isCollection(font) ? font.readUInt32BE(12) : 0
    const cmap = directoryOf(font, start).find(table => table.tag === 'cmap')
    if (cmap) collectRanges(font, cmap.offset, ranges)
  } catch {
    // what was found before the data ended counts
  }
  return holder(ranges)
}

function holder(ranges: [number, number][]): (codePoint: number) => boolean {
  const merged = mergedRanges(ranges)
  return codePoint => {
    let low = 0
    let high = merged.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (merged[middle]![0] <= codePoint) low = middle + 1
      else high = middle
    }
    return low > 0 && codePoint <= merged[low - 1]![1]
  }
}

const MAX_RANGES = 500_000

function collectRanges(font: Buffer, cmap: number, ranges: [number, number][]) {
  const count = font.readUInt16BE(cmap + 2)
  const seen = new Set<number>() // several platforms share one table
  for (let record = 0; record < count; record++) {
    const table = cmap + font.readUInt32BE(cmap + 4 + record * 8 + 4)
    if (seen.has(table)) continue
    seen.add(table)
    const format = font.readUInt16BE(table)
    if (format === 12) {
      const groups = font.readUInt32BE(table + 12)
      for (let group = 0; group < groups; group++) {
        const at = table + 16 + group * 12
        ranges.push([font.readUInt32BE(at), font.readUInt32BE(at + 4)])
        if (ranges.length > MAX_RANGES) return
      }
    } else if (format === 4) {
      const segments = font.readUInt16BE(table + 6) >> 1
      for (let segment = 0; segment < segments; segment++) {
        const end = font.readUInt16BE(table + 14 + 2 * segment)
        const start = font.readUInt16BE(table + 16 + 2 * segments + 2 * segment)
        if (start !== 0xffff) ranges.push([start, end])
        if (ranges.length > MAX_RANGES) return
      }
    }
  }
}

function mergedRanges(ranges: [number, number][]): [number, number][] {
  const merged: [number, number][] = []
  for (const [start, end] of ranges.filter(([from, to]) => from <= to).sort((a, b) => a[0] - b[0])) {
    const last = merged.at(-1)
    if (last && start <= last[1] + 1) last[1] = Math.max(last[1], end)
    else merged.push([start, end])
  }
  return merged
}

function directoryOf(font: Buffer, offset: number): Table[] {
  const end = offset + 12 + font.readUInt16BE(offset + 4) * 16
  if (end > font.length) throw new RangeError('the font ends in its table directory')
  return tablesIn(font.subarray(offset + 12, end))
}

/** A font of its own that holds only the given face, or null. */
export function faceBytes(font: Buffer, index: number): Buffer | null {
  if (!isCollection(font)) return index === 0 ? font : null
  try {
    if (index < 0 || index >= font.readUInt32BE(8)) return null
    const offset = font.readUInt32BE(12 + index * 4)
    const tables = directoryOf(font, offset)
    const head = Buffer.from(font.subarray(offset, offset + 12 + tables.length * 16))
    const parts: Buffer[] = [head]
    let size = head.length
    for (const [place, table] of tables.entries()) {
      if (table.offset + table.length > font.length) return null
      head.writeUInt32BE(size, 12 + place * 16 + 8)
      const padding = -table.length & 3
      parts.push(font.subarray(table.offset, table.offset + table.length), Buffer.alloc(padding))
      size += table.length + padding
      // A damaged directory may name the whole file a thousand times.
      if (size > 2 * font.length + head.length) return null
    }
    return Buffer.concat(parts)
  } catch {
    return null // damaged
  }
}

/** The number of glyphs of the face whose table directory begins there; 0 when it is unknown. */
export function glyphsAt(font: Buffer, offset: number): number {
  try {
    const table = directoryOf(font, offset).find(({ tag }) => tag === 'maxp')
    return table ? font.readUInt16BE(table.offset + 4) : 0
  } catch {
    return 0 // damaged
  }
}
