import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { type FontAbilities, fontAbilities } from '../../media/fontFile'
import { fontFiles } from '../fontFiles'

export type FontCandidate = FontAbilities & {
  file: string
  /** The file's name without its ending. */
  name: string
}

const MOST_BYTES = 12_000_000

/** The fonts on this computer; files with the same bytes count once. */
export async function candidates(files?: string[]): Promise<FontCandidate[]> {
  const distinct: string[] = []
  const bySize = new Map<number, { file: string; digest?: string }[]>()
  for (const file of files ?? (await fontFiles())) {
    const size = (await stat(file).catch(() => null))?.size // null for one that is gone since
    if (!size || size > MOST_BYTES) continue
    const one: { file: string; digest?: string } = { file }
    const alike = bySize.get(size) ?? []
    bySize.set(size, [...alike, one])
    // Only files of one size can be the same, so that hardly any has to be read whole.
    for (const each of alike.length > 0 ? [...alike, one] : []) each.digest ??= await digestOf(each.file)
    if (!alike.some(({ digest }) => digest === one.digest)) distinct.push(file)
  }
  return Promise.all(
    distinct.map(async file => ({
      file,
      name: basename(file).replace(/\.[^.]+$/, ''),
      ...(await fontAbilities(file)),
    })),
  )
}

const digestOf = async (file: string) =>
  createHash('md5')
    .update(await readFile(file))
    .digest('hex')
