import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs'
import { join } from 'node:path'
import { listDir } from './projectFolders'

// Folders that are copied in stand under a hidden name until they are whole: what a quit or a crash leaves is no half
// project.

const PART = /^\.part-in-[\da-f-]{36}$/

export const newPart = (folder: string) => join(folder, `.part-in-${randomUUID()}`)

export function clearParts(folder: string) {
  for (const name of listDir(folder).filter(name => PART.test(name)))
    rm(join(folder, name), { recursive: true, force: true }, () => {})
}
