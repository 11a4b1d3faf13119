import { execFile } from 'node:child_process'
import { constants, lstatSync } from 'node:fs'
import { copyFile, cp, mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { CLONE_DIR_COMMAND } from '../../../shared/node/platform'

// Copies share their storage with the original where the file system can: a video of many gigabytes is then there
// at once.

export const cloneFile = (from: string, to: string) => copyFile(from, to, constants.COPYFILE_FICLONE)

/** Copies a folder, a file or a link to a path that must not exist yet. Links stay links. */
export async function cloneDir(from: string, to: string): Promise<void> {
  // For one file no program need start: with hundreds of them that takes longer than the copies.
  if (CLONE_DIR_COMMAND && !lstatSync(from).isFile()) {
    const [program, ...args] = CLONE_DIR_COMMAND
    await promisify(execFile)(program, [...args, from, to])
    return
  }
  await cp(from, to, {
    recursive: true,
    mode: constants.COPYFILE_FICLONE,
    force: false,
    errorOnExist: true,
    verbatimSymlinks: true,
    preserveTimestamps: true,
  })
}

/** Copies a file, a folder or a link as it is to a place whose parents may be missing. */
export async function clone(from: string, to: string) {
  await mkdir(dirname(to), { recursive: true })
  if (lstatSync(from).isFile()) await cloneFile(from, to)
  else await cloneDir(from, to)
}
