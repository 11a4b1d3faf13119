import { lstatSync } from 'node:fs'
import { lstat, mkdir, open, rename, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, relative, resolve } from 'node:path'

// The trash as all Linux desktops share it: files/ holds the items, info/ where they came from. An item stays on
// its own volume, since moving it to the home folder could take long or not fit.

type Trash = {
  dir: string /** What the paths in info/ are relative to; null: they are whole. */
  topDir: string | null
}

export async function linuxTrash(path: string) {
  const item = resolve(path)
  await lstat(item) // a missing item fails with its own message
  const home: Trash = {
    dir: join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'Trash'),
    topDir: null,
  }
  const volume = volumeOf(dirname(item))
  if (volume === volumeOf(home.dir) && (await moveInto(home, item))) return
  for (const trash of volumeTrashes(volume)) if (await moveInto(trash, item)) return
  throw new Error(`${item} could not be moved to the trash`)
}

function volumeTrashes(topDir: string): Trash[] {
  const user = process.getuid!()
  const shared = join(topDir, '.Trash')
  const stats = lstatSync(shared, { throwIfNoEntry: false })
  // Without the sticky bit anyone could take other people's items out of the shared one.
  const usable = stats?.isDirectory() && (stats.mode & 0o1000) !== 0
  return [
    ...(usable ? [{ dir: join(shared, String(user)), topDir }] : []),
    { dir: join(topDir, `.Trash-${user}`), topDir },
  ]
}

/** The top folder of the volume that a folder lies on, or will lie on. */
function volumeOf(dir: string): string {
  let at = resolve(dir)
  let device = deviceOf(at)
  while (dirname(at) !== at) {
    const above = deviceOf(dirname(at))
    if (device !== null && above !== device) break
    device ??= above
    at = dirname(at)
  }
  return at
}

const deviceOf = (dir: string) => lstatSync(dir, { throwIfNoEntry: false })?.dev ?? null

async function moveInto({ dir, topDir }: Trash, item: string): Promise<boolean> {
  const [files, infos] = [join(dir, 'files'), join(dir, 'info')]
  try {
    for (const folder of [files, infos]) await mkdir(folder, { recursive: true, mode: 0o700 })
  } catch {
    return false // a volume that may not be written
  }
  const { name, infoFile } = await takeName(infos, basename(item))
  const from = topDir ? relative(topDir, item) : item
  const now = new Date()
  const deleted = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
  try {
    await infoFile.writeFile(
      `[Trash Info]\nPath=${from.split('/').map(encodeURIComponent).join('/')}\nDeletionDate=${deleted}\n`,
    )
    await rename(item, join(files, name))
    return true
  } catch (error) {
    await rm(join(infos, `${name}.trashinfo`), { force: true })
    if ((error as NodeJS.ErrnoException).code === 'EXDEV') return false
    throw error
  } finally {
    await infoFile.close()
  }
}

// The info file claims the name: creating it fails for the second of two.
async function takeName(infos: string, wanted: string) {
  for (let count = 1; ; count++) {
    const name = count === 1 ? wanted : `${wanted}.${count}`
    try {
      return { name, infoFile: await open(join(infos, `${name}.trashinfo`), 'wx', 0o600) }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
