import {
  accessSync,
  constants,
  lstatSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { basename, join, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Copies } from './system'

// Linux can replace a link in one step, but not a folder. So a copy is a folder like this, and only the link changes:
//
//   Lumaquill/lumaquill         starts what `current` leads to
//   Lumaquill/current           → versions/1.4.0
//   Lumaquill/versions/1.4.0/
//
// What a release unpacks to looks the same.

export const CURRENT = 'current'
export const VERSIONS = 'versions'

const runningFile = fileURLToPath(import.meta.url)

export const linuxCopies: Copies = {
  home() {
    const [, home] = new RegExp(`^(.+)/${CURRENT}/`).exec(process.argv[1] ?? '') ?? []
    return home && isReplaceable(home) ? home : null
  },
  // The system knows no signatures of applications: the one of the release itself has to do.
  isSigned: async () => true,
  nextHome: home => join(home, 'next'),

  async replace(home, nextHome) {
    const next = realpathSync(join(nextHome, CURRENT))
    if (!next.startsWith(join(realpathSync(nextHome), VERSIONS) + sep))
      throw new Error('The new version is not where a release has it')
    const versions = join(home, VERSIONS)
    const taken = new Set(readdirSync(versions))
    let name = basename(next)
    for (let count = 2; taken.has(name); count++) name = `${basename(next)}-${count}`
    renameSync(next, join(versions, name))
    const link = join(home, `${CURRENT}.part`)
    rmSync(link, { force: true })
    symlinkSync(join(VERSIONS, name), link)
    renameSync(link, join(home, CURRENT))

    rmSync(nextHome, { recursive: true, force: true })
    // This process still reads files of its own version; the next update removes them.
    for (const old of taken) {
      const dir = join(versions, old)
      if (!runningFile.startsWith(realpathSync(dir) + sep)) rmSync(dir, { recursive: true, force: true })
    }
  },
}

function isReplaceable(home: string): boolean {
  try {
    accessSync(home, constants.W_OK)
    accessSync(join(home, VERSIONS), constants.W_OK)
    return lstatSync(join(home, CURRENT)).isSymbolicLink()
  } catch {
    return false // it belongs to another user, or somebody arranged it differently
  }
}
