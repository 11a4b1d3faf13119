import { constants, lstatSync } from 'node:fs'
import { copyFile, mkdir, readlink, symlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { reportUnless } from '../base/report'

const AT_ONCE = 32
// Where copies cannot share their storage with the original, a folder of films must not be copied for an "ls".
const PLAIN_FILE_BYTES = 64 * 1024 * 1024
const PLAIN_BYTES = 1024 * 1024 * 1024

type Budget = { fileBytes: number; allBytes: number }

/** Copies the named files of a folder as they are now. Answers those that stand ready. */
export async function stageCopies(
  folder: string,
  paths: Iterable<string>,
  stageDir: string,
  { fileBytes, allBytes }: Budget = { fileBytes: PLAIN_FILE_BYTES, allBytes: PLAIN_BYTES },
): Promise<Set<string>> {
  const staged = new Set<string>()
  const made = new Map<string, Promise<unknown>>()
  const makeFolder = (dir: string) => {
    const making = made.get(dir) ?? mkdir(dir, { recursive: true })
    made.set(dir, making)
    return making
  }
  let canClone = true
  let leftBytes = allBytes

  async function copy(path: string): Promise<boolean> {
    const [from, to] = [join(folder, path), join(stageDir, path)]
    const stats = lstatSync(from, { throwIfNoEntry: false })
    if (!stats || !(stats.isFile() || stats.isSymbolicLink())) return false
    await makeFolder(dirname(to))
    if (stats.isSymbolicLink()) {
      await symlink(await readlink(from), to)
      return true
    }
    if (canClone) {
      try {
        await copyFile(from, to, constants.COPYFILE_FICLONE_FORCE)
        return true
      } catch (error) {
        if (['EACCES', 'EPERM', 'ENOENT'].includes((error as NodeJS.ErrnoException).code ?? '')) return false
        canClone = false
      }
    }
    if (stats.size > fileBytes || stats.size > leftBytes) return false
    leftBytes -= stats.size
    await copyFile(from, to)
    return true
  }

  const waiting = [...paths].values()
  await Promise.all(
    Array.from({ length: AT_ONCE }, async () => {
      for (const path of waiting) {
        try {
          if (await copy(path)) staged.add(path)
        } catch (error) {
          reportUnless('gone', 'Copying a file before a command may change it', error)
        }
      }
    }),
  )
  return staged
}
