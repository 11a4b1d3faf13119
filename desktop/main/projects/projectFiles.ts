import { isUtf8 } from 'node:buffer'
import { existsSync, readdirSync, realpathSync, renameSync, statSync } from 'node:fs'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, extname, join, relative, sep } from 'node:path'
import { IS_WINDOWS } from '../../../shared/node/platform'
import { realPathIfThere } from '../../../shared/node/realPlace'
import { PICTURE_TYPES } from '../../../shared/pictureTypes'
import type { FolderEntry, FolderListing } from '../../bridge/projectFiles'
import type { RenameAnswer } from '../../bridge/projects'
import { cloneDir } from '../base/cloneFiles'
import { isDir, isInside } from '../base/folders'
import { clearParts, clearUnfinished, newPart } from '../base/hiddenParts'
import { reportUnless } from '../base/report'
import { freeFile, isSameItem, isTaken } from '../base/safeName'
import { ownStatsOf } from '../base/statsOf'
import { inNotes, saveOver } from './noteSaves'
import { META, RESULT } from './projectFolders'

const RECORDS = [META, RESULT, 'font.json']
const LOCKED = [...RECORDS, 'source']
const DEPTH = 8
const MOST = 5000
const MARKDOWN = /\.(md|markdown|mdx)$/i

// Opening one of these would run it.
const PROGRAM = new RegExp(
  `\\.(${[
    'app|command|sh|zsh|bash|terminal|tool|scpt|scptd|applescript|workflow|action|pkg|mpkg|dmg',
    'exe|com|scr|bat|cmd|ps1|vbs|vbe|js|jse|wsf|wsh|hta|msi|msix|reg|lnk',
    'url|webloc|inetloc|fileloc|jar|py|rb|pl|desktop|appimage|run',
  ].join('|')})$`,
  'i',
)

const TYPES: Record<string, string> = {
  ...PICTURE_TYPES,
  '.bmp': 'image/bmp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.heic': 'image/heic',
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.mkv': 'video/x-matroska',
}

/** The path inside the folder when its text is harmless; whether it exists is another question. */
function guardedPath(dir: string, path: unknown): string | null {
  if (typeof path !== 'string' || path === '' || path.length > 4000) return null
  const isOdd = (part: string) =>
    part === '' || part.startsWith('.') || /[\\\0]/.test(part) || (IS_WINDOWS && part.includes(':'))
  const parts = path.split('/')
  return parts.some(isOdd) ? null : join(dir, ...parts)
}

/** The real place of something that exists inside the folder. A link that leads out is refused. */
export function inside(dir: string, path: unknown): string | null {
  const file = guardedPath(dir, path)
  if (!file) return null
  try {
    return isInside(realpathSync(dir), realpathSync(file)) ? file : null
  } catch {
    return null // not there
  }
}

const isLocked = (path: string, doc: string) =>
  LOCKED.includes(path) || path.startsWith('source/') || path === doc

/** The same for what the member may change. */
export function changeable(dir: string, path: unknown): string | null {
  const file = inside(dir, path)
  if (!file || isLocked(String(path), basename(docFileOf(dir)))) return null
  // Other letter case, or a link, may name a locked item too.
  const [top = ''] = relative(realPathIfThere(dir), realPathIfThere(file)).split(sep)
  const lockedItems = [...LOCKED.map(name => join(dir, name)), docFileOf(dir)].filter(isTaken)
  return lockedItems.some(item => isSameItem(item, join(dir, top))) ? null : file
}

/** The project's document, which may still have to be written. */
export function docFileOf(dir: string): string {
  const named = join(dir, `${basename(dir)}.md`)
  if (existsSync(named)) return named
  const other = readdirSync(dir).find(name => /\.md$/i.test(name) && inside(dir, name))
  return other ? join(dir, other) : named
}

export function listFiles(dir: string): FolderListing {
  const doc = basename(docFileOf(dir))
  const locked: string[] = []
  let taken = 0

  function list(folder: string, way: string, level: number): FolderEntry[] {
    const entries: FolderEntry[] = []
    for (const item of readdirSync(folder, { withFileTypes: true })) {
      if (taken >= MOST) break
      if (item.name.startsWith('.') || !(item.isFile() || item.isDirectory())) continue
      const stats = ownStatsOf(join(folder, item.name))
      if (!stats) continue
      taken++
      const path = way + item.name
      if (isLocked(path, doc)) locked.push(path)
      const times = {
        ...(stats.birthtimeMs > 0 ? { createdAt: Math.floor(stats.birthtimeMs) } : {}),
        modifiedAt: Math.floor(stats.mtimeMs),
      }
      if (item.isDirectory()) {
        const children = level < DEPTH ? listed(join(folder, item.name), `${path}/`, level + 1) : []
        entries.push({ name: item.name, path, isDirectory: true, ...times, children })
      } else entries.push({ name: item.name, path, isDirectory: false, ...times, size: stats.size })
    }
    return entries
  }
  function listed(folder: string, way: string, level: number): FolderEntry[] {
    try {
      return list(folder, way, level)
    } catch (error) {
      reportUnless('gone', 'Listing the files of a project', error)
      return []
    }
  }

  const entries = listed(dir, '', 1)
  if (!entries.some(entry => entry.path === doc)) {
    entries.push({ name: doc, path: doc, isDirectory: false, size: 0 })
    locked.push(doc)
  }
  return { name: basename(dir), doc, locked, entries }
}

// The document while nothing of its name exists, not even a link, which a write would follow out of the folder.
function unwrittenDoc(dir: string, path: unknown): string | null {
  const doc = docFileOf(dir)
  return path === basename(doc) && !isTaken(doc) ? doc : null
}

/** A Markdown file's text; "" for the document while it is not written. Null for what is no text in UTF-8. */
export function readTextFile(dir: string, path: unknown): Promise<string | null> {
  return inNotes(dir, async () => {
    const file = inside(dir, path)
    if (!file) return unwrittenDoc(dir, path) && ''
    return isMarkdownFile(file) ? textOf(await readFile(file)) : null
  })
}

// Read leniently, letters of other encodings would be lost with the next save.
function textOf(bytes: Buffer): string | null {
  return isUtf8(bytes) ? new TextDecoder().decode(bytes) : null
}
const BYTE_ORDER_MARK = Buffer.from('\uFEFF')

/** True when the text is in the file afterwards. Nothing is created for an empty one. */
export function writeTextFile(dir: string, path: unknown, text: string): Promise<boolean> {
  return inNotes(dir, async () => {
    const file = inside(dir, path)
    if (!file) {
      const doc = unwrittenDoc(dir, path)
      if (doc && text !== '') {
        await bringIn(
          dir,
          part => writeFile(part, text, { flush: true }),
          () => doc,
        )
      }
      return doc !== null
    }
    if (!isMarkdownFile(file)) return false
    const before = await readFile(file)
    const textBefore = textOf(before)
    if (textBefore === null) return false // whoever writes this has not seen what is there
    if (textBefore === text) return true
    const hasMark = before.subarray(0, BYTE_ORDER_MARK.length).equals(BYTE_ORDER_MARK)
    await saveOver(dir, file, before, Buffer.from(hasMark ? `\uFEFF${text}` : text))
    return true
  })
}

const isMarkdownFile = (file: string) =>
  MARKDOWN.test(file) && MARKDOWN.test(realPathIfThere(file)) && statSync(file).isFile()

export const readDoc = (dir: string) => readTextFile(dir, basename(docFileOf(dir)))
export const writeDoc = (dir: string, text: string) => writeTextFile(dir, basename(docFileOf(dir)), text)

const isPlainName = (name: unknown): name is string =>
  typeof name === 'string' && name !== '' && !name.startsWith('.') && !/[/\\:\0]/.test(name)

/** Copies files and folders in, never over something. Answers the names of those that failed. */
export async function addFiles(dir: string, folder: unknown, files: unknown[]): Promise<string[]> {
  const target = folder === '' ? dir : inside(dir, folder)
  const failed: string[] = []
  for (const file of files) {
    if (typeof file !== 'string' || file === '') continue
    const name = basename(file)
    const isIn =
      target !== null &&
      isDir(target) &&
      isPlainName(name) &&
      !holds(file, target) &&
      (await copyIn(dir, file, target, name))
    if (!isIn) failed.push(name)
  }
  return failed
}

// A folder copied into itself would never end.
function holds(folder: string, target: string): boolean {
  const [outer, inner] = [realPathIfThere(folder), realPathIfThere(target)]
  return outer === inner || isInside(outer, inner)
}

const copyIn = (dir: string, file: string, folder: string, name: string) =>
  bringIn(
    dir,
    part => cloneDir(realPathIfThere(file), part),
    () => freeFile(folder, name),
  ).then(
    () => true,
    () => false,
  )

/** What comes into a project stands hidden at its top until it is whole. */
async function bringIn(dir: string, make: (part: string) => Promise<void>, placeOf: () => string) {
  const part = newPart(dir)
  try {
    await make(part)
    renameSync(part, placeOf())
  } finally {
    await rm(part, { recursive: true, force: true })
  }
}

/** Finishes or removes what a crash cut short in the project. */
export async function tidyProject(dir: string) {
  clearParts(dir)
  clearUnfinished(dir, RECORDS)
  await inNotes(dir, async () => {})
}

export async function duplicateFile(dir: string, path: unknown, name: unknown): Promise<boolean> {
  const file = changeable(dir, path)
  if (!file || !isPlainName(name)) return false
  await bringIn(
    dir,
    part => cloneDir(file, part),
    () => freeFile(dirname(file), name),
  )
  return true
}

export function renameFile(dir: string, path: unknown, name: unknown): RenameAnswer {
  const file = changeable(dir, path)
  if (!file || !isPlainName(name)) return 'failed'
  const target = join(dirname(file), name)
  // On some disks a change of letter case alone finds the file itself.
  if (isTaken(target) && !isSameItem(file, target)) return 'taken'
  renameSync(file, target)
  return 'ok'
}

/** Whether it may be opened in its own application. A program is only shown, whatever the link to it is called. */
export function openable(file: string): boolean {
  const names = [file, realPathIfThere(file)].map(path => basename(path).replace(/[. ]+$/, ''))
  return !names.some(name => PROGRAM.test(name)) && (isDir(file) || names.every(name => extname(name) !== ''))
}

/** A picture or video that the page may show. */
export function mediaFile(dir: string, path: unknown): { file: string; type: string } | null {
  const file = inside(dir, path)
  const type = file && TYPES[extname(file).toLowerCase()]
  return file && type && statSync(file).isFile() ? { file, type } : null
}
