// Saves a note into the file that is there: a new file in its stead would lose the date of its making, by which
// members sort. Until that is done the text stands beside it as well, so that a save that broke off can be finished.

import { existsSync } from 'node:fs'
import { open, readFile, rm, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { asString, isRecord } from '../../../shared/narrow'
import { realPathIfThere } from '../../../shared/node/realPlace'
import { unfinished } from '../../../shared/node/wholeFile'
import { isInside } from '../base/folders'
import { readJson } from '../base/jsonFiles'
import { slots } from '../base/turns'

const SAVING = unfinished('.note')

const lines = new Map<string, ReturnType<typeof slots>>()

/** The notes of a project are read and written in order of arrival: an older text never comes last. */
export function inNotes<T>(dir: string, work: () => Promise<T>): Promise<T> {
  const line = lines.get(dir) ?? slots(1)
  lines.set(dir, line)
  return line(async () => {
    await finishSave(dir)
    return work()
  })
}

/** Only for work that has its turn in `inNotes`. */
export async function saveOver(dir: string, file: string, before: Buffer, text: Buffer) {
  const saving = join(dir, SAVING)
  const [was, will] = [before, text].map(content => content.toString('base64'))
  // A full disk shows here, where the note is still untouched.
  await writeFile(saving, JSON.stringify({ path: relative(dir, file), was, will }), { flush: true })
  try {
    await writeInPlace(file, text)
  } catch (error) {
    await writeInPlace(file, before) // where even this fails, the next turn finishes the save
    await rm(saving, { force: true })
    throw error
  }
  await rm(saving, { force: true })
}

async function writeInPlace(file: string, content: Buffer) {
  const handle = await open(file, 'r+')
  try {
    // Cut first: once the new text can be seen, somebody else may write theirs, which must keep its own length.
    const { size } = await handle.stat()
    await handle.truncate(Math.min(size, content.length))
    await handle.writeFile(content)
    await handle.sync()
  } finally {
    await handle.close()
  }
}

async function finishSave(dir: string) {
  const saving = join(dir, SAVING)
  if (!existsSync(saving)) return
  const save = readJson(saving)
  const file = isRecord(save) && join(dir, asString(save.path))
  if (file && existsSync(file) && isInside(realPathIfThere(dir), realPathIfThere(file))) {
    const [before, text] = [save.was, save.will].map(part => Buffer.from(asString(part), 'base64'))
    if (isBetween(await readFile(file), before!, text!)) await writeInPlace(file, text!)
  }
  await rm(saving, { force: true })
}

/** Whether a save can have left this. Anything else was written by somebody since. */
function isBetween(now: Buffer, before: Buffer, text: Buffer): boolean {
  const lengths = [before.length, text.length]
  if (now.length < Math.min(...lengths) || now.length > Math.max(...lengths)) return false
  return now.every((byte, at) => byte === before[at] || byte === text[at])
}
