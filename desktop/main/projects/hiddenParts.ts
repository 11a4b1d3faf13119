import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs'
import { join } from 'node:path'
import { unfinished } from '../base/wholeFile'
import { listDir } from './projectFolders'

// Folders that are copied in stand under a hidden name until they are whole: what a quit or a crash leaves is no half
// project.

const PART = /^\.[\da-f-]{36}\.part$/

export const newPart = (folder: string) => unfinished(join(folder, `.${randomUUID()}`))

export function clearParts(folder: string) {
  for (const name of listDir(folder).filter(name => PART.test(name)))
    rm(join(folder, name), { recursive: true, force: true }, () => {})
}
