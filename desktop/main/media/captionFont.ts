// The font of a project's captions: what the page offers, what the member chose or imported, and the files that an
// export hands to the renderer.

import { existsSync, rmSync } from 'node:fs'
import { constants, copyFile, mkdir, readFile, rename, rm, stat, symlink } from 'node:fs/promises'
import { basename, extname, join, resolve, sep } from 'node:path'
import { asString, isRecord } from '../../../shared/narrow'
import { captionFamilies, SYSTEM, type System } from '../../../shared/node/platform'
import type { NamesLanguage } from '../../bridge/account'
import type { Handlers, PageId } from '../../bridge/contract'
import type { FontChoice, FontEntry, ProjectFonts } from '../../bridge/fonts'
import { decodedPath, fileResponse, notFound } from '../../shell/fileResponse'
import type { RyAnswer, RyRequest, Shell } from '../../shell/shell'
import { cloneFile } from '../base/cloneFiles'
import { newPart } from '../base/hiddenParts'
import { readJson, writeJson } from '../base/jsonFiles'
import { zhOrEn } from '../base/pageArguments'
import { orReport } from '../base/report'
import { FONT_FILE, type FontFamilies, type FontFamily, familiesOf, isHiddenFamily } from './fontFamilies'
import { facesOfFile } from './fontFile'

const FONTS_DIR = 'Fonts'
const FONT_CHOICE = 'font.json'
const MAC_FONTS = '/System/Library/Fonts'

/** What the caption renderer needs: a name and the folder of the files behind it. */
export type CaptionFont = { name: string; dir: string; missing: boolean }

export type CaptionFontDeps = {
  families: FontFamilies
  /**
   * Asked anew at each use, so a moved projects folder counts at once.
   */
  projectsRoot: () => string
  /**
   * Null when the project has no folder.
   */
  folderOf: (projectId: string) => string | null
  shell: { dialogs: Pick<Shell['dialogs'], 'open'>; windows: Pick<Shell['windows'], 'ofPage'> }
  system?: System
}

/**
 * Holds no fonts itself: each call reads the choice from the project's folder and looks the family
 * up in the workspace or the system. The page gets entries and addresses, and an export gets a
 * folder with the files.
 */
export function createCaptionFonts({
  families,
  projectsRoot,
  folderOf,
  shell,
  system = SYSTEM,
}: CaptionFontDeps) {
  const fontsDir = () => join(projectsRoot(), FONTS_DIR)
  const workspaceFamilies = async () => familiesOf(await families.fontFilesIn(fontsDir()))

  // Compares names without regard to case, and looks only in the place that the choice names: a
  // workspace font is not replaced by a system font of the same name.
  async function findFamily({ family, from }: FontChoice): Promise<FontFamily | null> {
    const named = (list: FontFamily[]) =>
      list.find(each => each.family.toLowerCase() === family.toLowerCase()) ?? null
    if (from === 'workspace') return named(await workspaceFamilies())
    // The second list is asked for only when the first lacks the name.
    return named(await families.systemFamilies()) ?? named(await families.systemFamilies(0))
  }

  // The order of the names decides, not the order of the installed families. When none is
  // installed, the first name comes back as a plain string, which tells callers that there are no
  // files to hand over.
  async function defaultFamily(language: NamesLanguage): Promise<FontFamily | string> {
    const names = captionFamilies(language, system)
    const installed = await families.systemFamilies()
    for (const name of names) {
      const found = installed.find(({ family }) => family === name)
      if (found) return found
    }
    return names[0]
  }

  async function projectFonts(id: string, language: NamesLanguage): Promise<ProjectFonts> {
    const folder = folderOf(id)
    const choice = folder ? readChoice(folder) : null
    // Without a choice nothing can be missing. The choice itself stays in the answer, so the page
    // can still name the font that is gone.
    const missing = choice !== null && (await findFamily(choice)) === null
    const fallback = await defaultFamily(language)
    return {
      choice,
      missing,
      fallback: typeof fallback === 'string' ? fallback : fallback.family,
      workspace: (await workspaceFamilies()).map(family => workspaceEntry(family, fontsDir())),
      system: (await families.systemFamilies()).map(systemEntry),
    }
  }

  function setProjectFont(id: string, choice: unknown): boolean {
    const folder = folderOf(id)
    if (!folder) return false
    // A choice that does not parse becomes null, which removes the file and brings back the
    // default font. It still counts as done.
    writeChoice(folder, parseChoice(choice))
    return true
  }

  async function importFonts(page: PageId): Promise<{ family: string | null; skipped: string[] }> {
    const files = await shell.dialogs.open({
      window: shell.windows.ofPage(page),
      kinds: 'files',
      many: true,
      filters: [{ name: 'Fonts', extensions: ['ttf', 'otf', 'ttc', 'otc'] }],
    })
    const skipped: string[] = []
    let first: string | null = null
    // One after the other, because each import looks for a free file name: two at once could
    // settle on the same one.
    for (const file of files) {
      // The catch belongs to each file, so one that fails is listed as skipped and the rest go on.
      const family = await importFontFile(file, fontsDir()).catch(orReport('Importing a font', null))
      first ??= family
      if (family === null) skipped.push(basename(file))
    }
    return { family: first, skipped }
  }

  /** Files of the workspace's fonts, for the page that shows captions in them. */
  function fontResponse({ path, range }: Pick<RyRequest, 'path' | 'range'>): RyAnswer {
    const root = resolve(fontsDir())
    // Leading slashes go first, since resolve would take such a path as absolute and forget the
    // root. It also works out any "..", which the check below relies on.
    const file = resolve(root, decodedPath(path.replace(/^\/+/, '')) ?? '')
    const type = FONT_TYPES[extname(file).toLowerCase()]
    // The separator matters: without it a folder "Fonts2" beside "Fonts" would pass as well.
    if (!type || !file.startsWith(root + sep)) return notFound
    const answer = fileResponse(file, type, { range })
    if (answer === notFound) return notFound
    // The page may keep the file but has to ask again before it uses it, since a file of the same
    // name can change.
    return { ...answer, headers: { ...answer.headers, 'cache-control': 'no-cache' } }
  }

  /** Puts the font's files into the folder. A chosen font that is gone gives the default one. */
  async function resolveFont(
    choice: FontChoice | null,
    language: NamesLanguage,
    targetDir: string,
  ): Promise<CaptionFont> {
    const chosen = choice && (await findFamily(choice))
    if (chosen) return { ...(await handedOver(chosen, targetDir)), missing: false }
    // Here a choice was made but not found, or none was made. Only the first counts as missing.
    const missing = choice !== null
    // The renderer reads the system's own folder here, so targetDir is neither emptied nor filled.
    if (system === 'mac') return { name: captionFamilies(language, system)[0], dir: MAC_FONTS, missing }
    const family = await defaultFamily(language)
    if (typeof family !== 'string') return { ...(await handedOver(family, targetDir)), missing }
    await emptied(targetDir) // the renderer then takes what comes closest among the installed fonts
    return { name: family, dir: targetDir, missing }
  }

  // A project without a folder is treated like one without a choice.
  const fontOfExport = (id: string, language: NamesLanguage, targetDir: string) => {
    const folder = folderOf(id)
    return resolveFont(folder ? readChoice(folder) : null, language, targetDir)
  }

  const handlers = {
    // The page's arguments are checked here, because their types hold only on paper once they have
    // crossed over.
    projectFonts: (_page, id, language) =>
      typeof id === 'string' ? projectFonts(id, zhOrEn(language)) : null,
    projectFontSet: (_page, id, choice) => typeof id === 'string' && setProjectFont(id, choice),
    fontsImport: page => importFonts(page),
  } satisfies Partial<Handlers>

  return {
    findFamily,
    projectFonts,
    setProjectFont,
    importFonts,
    fontResponse,
    resolveFont,
    fontOfExport,
    handlers,
  }
}

/**
 * Also the list of what fontResponse serves: a file with another ending is not found.
 */
const FONT_TYPES: Record<string, string> = {
  '.otf': 'font/otf',
  '.ttf': 'font/ttf',
  '.ttc': 'font/collection',
  '.otc': 'font/collection',
}

function workspaceEntry({ family, zh, files }: FontFamily, fontsDir: string): FontEntry {
  const urlOf = (file: string) => {
    const parts = file.slice(fontsDir.length + 1).split(sep)
    return `ry://font/${parts.map(encodeURIComponent).join('/')}`
  }
  // A page that loads a collection by its address gets the first face.
  const faces = files.flatMap(({ file, faces }) =>
    faces
      .filter(face => face.index === 0)
      .map(({ weight, italic }) => ({ url: urlOf(file), weight, italic })),
  )
  return { family, zh, faces }
}

function systemEntry({ family, zh, files }: FontFamily): FontEntry {
  // The page finds an installed face by its PostScript name, so a face without one is left out.
  const faces = files
    .flatMap(file => file.faces)
    .flatMap(({ postscript, weight, italic }) => (postscript ? [{ local: postscript, weight, italic }] : []))
  return { family, zh, faces }
}

/**
 * Used for what the page sends and for what the file holds. Only the two known fields are kept,
 * and a name of nothing but spaces gives null.
 */
export function parseChoice(value: unknown): FontChoice | null {
  if (!isRecord(value) || (value.from !== 'workspace' && value.from !== 'system')) return null
  const family = asString(value.family).trim().slice(0, 200)
  return family ? { family, from: value.from } : null
}

const readChoice = (projectDir: string) => parseChoice(readJson(join(projectDir, FONT_CHOICE)))

function writeChoice(projectDir: string, choice: FontChoice | null) {
  const file = join(projectDir, FONT_CHOICE)
  if (choice) writeJson(file, choice)
  else rmSync(file, { force: true })
}

/** Answers the first family of the file, or null for one that holds none to offer. */
async function importFontFile(file: string, fontsDir: string): Promise<string | null> {
  if (!FONT_FILE.test(file)) return null
  // Hidden families are passed over, so a collection is taken in if at least one of its faces can
  // be offered.
  const family = (await facesOfFile(file)).find(face => !isHiddenFamily(face.family))?.family
  if (!family) return null
  const extension = extname(file)
  // Makes a name that each system accepts and that is not hidden: "..a:b.TTF" is stored as
  // "a_b.ttf".
  const stem = basename(file, extension)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it looks for
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_')
    .replace(/^\.+/, '')
  if (!existsSync(fontsDir)) await mkdir(fontsDir) // not the projects folder too, whose disk may be away
  // Ends at the first free name or at a file with the same bytes. With another "Song.ttf" there
  // already, the new one becomes "Song 2.ttf".
  for (let number = 1; ; number++) {
    const name = `${stem || 'font'}${number > 1 ? ` ${number}` : ''}${extension.toLowerCase()}`
    const target = join(fontsDir, name)
    if (!existsSync(target)) {
      // The copy is made under another name in the same folder and then renamed, so a half-written
      // file never stands under a font's name.
      const part = newPart(fontsDir)
      try {
        await cloneFile(file, part)
        await rename(part, target)
        return family
      } finally {
        // After the rename there is nothing left to remove, which force allows. After a failure
        // this clears the partial copy.
        await rm(part, { force: true })
      }
    }
    // The font was imported before, so its family is answered without a second copy.
    if (await haveSameBytes(file, target)) return family
  }
}

async function haveSameBytes(a: string, b: string): Promise<boolean> {
  const [first, second] = await Promise.all([stat(a), stat(b)])
  // Sizes are compared first, which mostly spares reading two large files.
  if (first.size !== second.size) return false
  const [bytes, others] = await Promise.all([readFile(a), readFile(b)])
  return bytes.equals(others)
}

async function handedOver(family: FontFamily, dir: string): Promise<{ name: string; dir: string }> {
  // Files of an earlier family must not stay, or the renderer could find them too.
  await emptied(dir)
  for (const [position, { file }] of family.files.entries()) {
    // The position keeps files of the same name from different folders apart: "0-A.ttf" and
    // "1-A.ttf".
    const target = join(dir, `${position}-${basename(file)}`)
    // A link spares copying the hundred megabytes of a Chinese family. Windows lets only administrators make one.
    await symlink(file, target).catch(() => copyFile(file, target, constants.COPYFILE_FICLONE))
  }
  return { name: assName(family), dir }
}

async function emptied(dir: string) {
  // Removes links themselves, not the fonts they point to.
  await rm(dir, { recursive: true, force: true })
  await mkdir(dir, { recursive: true })
}

/** The renderer's style fields are separated by commas. */
function assName({ family, files }: FontFamily): string {
  // A comma would end the field early. The PostScript name stands in for such a family, and if no
  // face has one, the commas become spaces.
  if (!family.includes(',')) return family
  const faces = files.flatMap(file => file.faces)
  return faces.find(face => face.postscript)?.postscript ?? family.replaceAll(',', ' ')
}
