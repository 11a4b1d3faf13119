import { constants, lstatSync } from 'node:fs'
import { copyFile, link, mkdir, readlink, symlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { reportUnless } from '../base/report'

const AT_ONCE = 32
// Where copies cannot share their storage with the original, a folder of films must not be copied for an "ls".
const PLAIN_FILE_BYTES = 64 * 1024 * 1024
const PLAIN_BYTES = 1024 * 1024 * 1024

type Budget = { fileBytes: number; allBytes: number }

/**
 * Keeps the named files of a folder as they are now. Answers those that got no copy but a second name: this outlives
 * the file, and shows what is written into it.
 */
export async function stageCopies(
  folder: string,
  paths: Iterable<string>,
  stageDir: string,
  { fileBytes, allBytes }: Budget = { fileBytes: PLAIN_FILE_BYTES, allBytes: PLAIN_BYTES },
): Promise<Set<string>> {
  const links = new Set<string>()
  const made = new Map<string, Promise<unknown>>()
  const makeFolder = (dir: string) => {
    const making = made.get(dir) ?? mkdir(dir, { recursive: true })
    made.set(dir, making)
    return making
  }
  let canClone = true
  let leftBytes = allBytes

  async function keep(path: string): Promise<void> {
    const [from, to] = [join(folder, path), join(stageDir, path)]
    const stats = lstatSync(from, { throwIfNoEntry: false })
    if (!stats || !(stats.isFile() || stats.isSymbolicLink())) return
    await makeFolder(dirname(to))
    if (stats.isSymbolicLink()) {
      return symlink(await readlink(from), to)
    }
    if (canClone) {
      try {
        return await copyFile(from, to, constants.COPYFILE_FICLONE_FORCE)
      } catch (error) {
        if (['EACCES', 'EPERM', 'ENOENT'].includes((error as NodeJS.ErrnoException).code ?? '')) return
        canClone = false
      }
    }
    if (stats.size > fileBytes || stats.size > leftBytes) {
      await link(from, to)
      links.add(path)
      return
    }
    leftBytes -= stats.size
    await copyFile(from, to)
  }

  const waiting = [...paths].values()
  await Promise.all(
    Array.from({ length: AT_ONCE }, async () => {
      for (const path of waiting) {
        try {
          await keep(path)
        } catch (error) {
          reportUnless('gone', 'Copying a file before a command may change it', error)
        }
      }
    }),
  )
  return links
}
