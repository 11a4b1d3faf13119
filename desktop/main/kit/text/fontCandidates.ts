import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { slots } from '../../base/turns'
import { type FaceInfo, type FontAbilities, facesOfFile, fontAbilities } from '../../media/fontFile'
import { fontFiles } from '../fontFiles'

export type FontCandidate = FontAbilities & {
  file: string
  /** The file's name without its ending; of a face among several, its own. */
  name: string
  /** Its place in a collection. Pages load it from the system, by its name. */
  face?: number
}

const MOST_BYTES = 12_000_000
/** Computers have thousands of fonts, and may open fewer files at once. */
const READS_AT_ONCE = 16
const COLLECTION = /\.(ttc|otc)$/i

/** The fonts on this computer; files with the same bytes count once. */
export async function candidates(files?: string[]): Promise<FontCandidate[]> {
  const distinct: string[] = []
  const bySize = new Map<number, { file: string; digest?: string }[]>()
  for (const file of files ?? (await fontFiles())) {
    const size = (await stat(file).catch(() => null))?.size // null for one that is gone since
    if (!size || (size > MOST_BYTES && !COLLECTION.test(file))) continue
    const one: { file: string; digest?: string } = { file }
    const alike = bySize.get(size) ?? []
    bySize.set(size, [...alike, one])
    // Only files of one size can be the same, so that hardly any has to be read whole.
    for (const each of alike.length > 0 ? [...alike, one] : []) each.digest ??= await digestOf(each.file)
    if (!alike.some(({ digest }) => digest === one.digest)) distinct.push(file)
  }
  const inTurn = slots(READS_AT_ONCE)
  return (await Promise.all(distinct.map(file => inTurn(() => candidatesIn(file))))).flat()
}

async function candidatesIn(file: string): Promise<FontCandidate[]> {
  if (COLLECTION.test(file)) {
    const faces = distinctFaces(await facesOfFile(file))
    return Promise.all(
      faces.map(async ({ name, index }) => ({
        file,
        name,
        face: index,
        ...(await fontAbilities(file, index)),
      })),
    )
  }
  return [{ file, name: basename(file).replace(/\.[^.]+$/, ''), ...(await fontAbilities(file)) }]
}

/**
 * East Asian collections hold one drawing several times, with the forms that some characters have in each region. The
 * texts that are read are Chinese as it is written in China.
 */
function distinctFaces(faces: readonly FaceInfo[]): { name: string; index: number }[] {
  const distinct = new Map<string, { name: string; index: number }>()
  for (const { postscript: name, index } of faces) {
    if (!name) continue
    const drawing = name.replace(/(JP|KR|SC|TC|HK)(?=-|$)/i, '')
    if (!distinct.has(drawing) || /SC(-|$)/i.test(name)) distinct.set(drawing, { name, index })
  }
  return [...distinct.values()]
}

const digestOf = async (file: string) =>
  createHash('md5')
    .update(await readFile(file))
    .digest('hex')
