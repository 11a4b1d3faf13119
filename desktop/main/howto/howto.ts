// The tutorial's project. It lies only on this computer, is built from files that come with the application, and is
// answered for as if the server knew it: whoever plays the tutorial needs neither a connection nor credits.

import { copyFileSync, cpSync, existsSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, type JsonRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { HOWTO } from '../../../shared/projectIds'
import type { Project } from '../../../shared/server/projects'
import type { NamesLanguage, ServerAnswer } from '../../bridge/account'
import { readJson, writeJson } from '../base/jsonFiles'
import { merged } from '../base/merged'
import { report } from '../base/report'
import type { Effects } from '../effects/createEffects'
import type { KeptElements } from '../pictures/keptElements'
import { RESULT } from '../projects/projectFolders'
import { dropStyles, readStyles } from '../projects/resultStyles'
import { type TreeWatcher, watchTree } from '../projects/watchTree'
import { createMoves } from './moves'

/**
 * Relative to the project's folder: the same path serves for copying the picture in and for
 * telling placeOwn where it lies.
 */
const PICTURE = join('source', 'Pic.png')
const TELL_EVERY_MS = 150
/**
 * With force a missing path is no error, so the first opening can clear folders that were never
 * made; the retries help where a file is briefly held by another process.
 */
const REMOVE_TRIES = { recursive: true, force: true, maxRetries: 5 }

type Titles = { en: string; zh: string }
/**
 * What the kept elements need apart from the time and the pieces, which putWork adds, and with
 * titles in both languages, of which it picks one.
 */
type Sample = Pick<KeptElements, 'width' | 'height' | 'letters'> & {
  elements: (Omit<KeptElements['elements'][number], 'title'> & { title: Titles })[]
}

export type HowtoDeps = {
  /** The folder of the files that come with the application. */
  sampleDir: string
  userDataDir: string
  projects: {
    folderOf: (id: string) => string | null
    workDir: (id: string) => string
    placeOwn: (
      id: string,
      dir: string,
      hub: 'get',
      picture: string,
      size: { width: number; height: number },
    ) => void
    projectChanged: () => void
  }
  effects: Pick<Effects, 'listEffects' | 'find' | 'ensureBuilt'>
}

export function createHowto({ sampleDir, userDataDir, projects, effects }: HowtoDeps) {
  const home = join(userDataDir, 'howto')
  const folder = join(home, 'Pic')
  // Holds 'en' or 'zh', and doubles as the mark of a finished build, since openHowto removes it
  // first and writes it last.
  const langFile = join(home, 'lang')
  const workDir = projects.workDir(HOWTO)
  const resultFile = join(folder, RESULT)
  const isHere = () => projects.folderOf(HOWTO) !== null
  const language = (): NamesLanguage => (existsSync(langFile) && textOf(langFile) === 'zh' ? 'zh' : 'en')
  // The styles are handed over as a function, so that each move reads those of that moment and not
  // those of the start.
  const moves = createMoves({ workDir, effects, styles: () => readStyles(folder) })
  let watcher: TreeWatcher | null = null

  function watch() {
    // Opening the tutorial again keeps the watcher that already runs.
    if (watcher) return
    try {
      watcher = watchTree(folder, merged(projects.projectChanged, TELL_EVERY_MS), unwatch)
    } catch (error) {
      report('Watching the tutorial', error) // its page reads it anew with every step all the same
    }
  }
  function unwatch() {
    watcher?.close()
    watcher = null
  }

  function readSample(): Sample {
    const sample = readJson(join(sampleDir, 'elements.json'))
    if (!isRecord(sample) || !Array.isArray(sample.elements)) {
      throw new Error('howto/Pic/elements.json cannot be read')
    }
    return sample as Sample
  }

  // Builds the work folder anew from the sample, with titles in one language. The whole folder
  // goes first, and with it the before-rise and before-roll copies that moves keep there, so no
  // motion counts as on afterwards.
  function putWork(names: NamesLanguage) {
    const { width, height, elements, letters } = readSample()
    const kept: KeptElements = {
      width,
      height,
      elements: elements.map(element => ({ ...element, title: element.title[names] })),
      at: Date.now(),
      pieces: {},
      letters,
    }
    rmSync(workDir, REMOVE_TRIES)
    mkdirSync(workDir, { recursive: true })
    cpSync(join(sampleDir, 'elements'), join(workDir, 'elements'), { recursive: true })
    // Comes last and whole, because openHowto takes this file as the sign that the work folder is
    // there.
    writeAtomic(join(workDir, 'elements.json'), JSON.stringify(kept))
  }

  // Deletes effects that were made in the tutorial and leaves all others alone. Unsaved ones go in
  // either case; saved ones go only when keepSaved is false.
  async function removeEffects({ keepSaved }: { keepSaved: boolean }) {
    for (const { id } of await effects.listEffects()) {
      const effect = effects.find(id)
      // An effect that is no longer found has no origin kind, so it is skipped here too.
      if (effect?.origin.kind !== 'made' || effect.origin.project !== HOWTO) continue
      if (effect.unsaved || !keepSaved) await rm(effect.dir, REMOVE_TRIES)
    }
    await effects.listEffects()
  }

  // A result file alone is not enough: without a style in it the row still says 'new'.
  const hasStyles = () => existsSync(resultFile) && readStyles(folder).length > 0

  /** As the server lists a project. */
  function howtoRow(): Project {
    // Read once, so that status and hasResult agree. The row's time is that of the result file,
    // else that of the folder, else 0.
    const done = hasStyles()
    return {
      id: HOWTO,
      hub: 'get',
      name: 'Stillcast',
      folder: '',
      fileName: 'Pic.png',
      duration: 0,
      status: done ? 'done' : 'new',
      error: null,
      endReason: null,
      hasResult: done,
      updatedAt: changedMs(resultFile) ?? changedMs(folder) ?? 0,
    } as Project
  }

  const content = (): ServerAnswer => {
    const kept = readJson(resultFile)
    // Before there is a result, both fields are answered as null instead of being left out.
    const { result = null, choices = null } = isRecord(kept) ? kept : {}
    return { status: 200, json: { project: howtoRow(), result, choices } }
  }
  const refused = (code: string): ServerAnswer => ({ status: 404, json: { code } })

  return {
    howtoRow,

    async openHowto(names: NamesLanguage): Promise<string> {
      // If the project, the elements or the language file is missing, everything is built again.
      // So it is when the language differs: a tutorial built in 'en' and opened in 'zh' loses its
      // result, but keeps the effects that were saved.
      const isReady = isHere() && existsSync(join(workDir, 'elements.json')) && existsSync(langFile)
      if (!isReady || textOf(langFile) !== names) {
        // Read before anything is removed, so that an unreadable sample throws while the old
        // tutorial still stands.
        const { width, height } = readSample()
        rmSync(langFile, { force: true }) // without one it is built anew, should we be ended here
        await removeEffects({ keepSaved: true })
        // The watcher must let go of the folder before it is deleted; watch() below starts one on
        // the new folder.
        unwatch()
        rmSync(folder, REMOVE_TRIES)
        mkdirSync(join(folder, 'source'), { recursive: true })
        copyFileSync(join(sampleDir, 'Pic.png'), join(folder, PICTURE))
        copyFileSync(join(sampleDir, `guide.${names}.md`), join(folder, 'Pic.md'))
        putWork(names)
        projects.placeOwn(HOWTO, folder, 'get', PICTURE, { width, height })
        // Only now, with files and project in place, does the build count as finished.
        writeAtomic(langFile, names)
      }
      watch()
      return HOWTO
    },

    // Takes the tutorial back to its start without building its folder anew: picture, guide and
    // language stay. False means that it was never placed.
    async resetHowto(how: { keepSaved: boolean }): Promise<boolean> {
      if (!isHere()) return false
      await removeEffects(how)
      dropStyles(
        folder,
        readStyles(folder).map(({ id }) => id),
      )
      putWork(language())
      rmSync(resultFile, { force: true })
      projects.projectChanged()
      return true
    },

    moveHowto: moves.move,

    /** Undefined for every path that the server answers. */
    answerHowto(method: string, path: string, body: unknown): ServerAnswer | undefined {
      // No match leaves rest undefined and the path to the server; the project's own path gives an
      // empty string, which is an answer for here.
      const [, rest] = OWN_PATH.exec(path) ?? []
      if (rest === undefined) return undefined
      if (method === 'PUT' && rest === '/result') {
        if (!isHere()) return refused('no-video')
        writeJson(resultFile, body as JsonRecord)
        projects.projectChanged()
        return content()
      }
      // Whatever else lies under the tutorial's path is refused here and not passed on, since
      // undefined would send it to the server.
      return method === 'GET' && rest === '' ? content() : refused('not-found')
    },
    close: unwatch,
  }
}

/**
 * Captures what follows the id, without the query: '/result?x=1' after the id gives '/result'. An
 * id that merely begins with this one does not match, as only a slash, a question mark or the end
 * may follow.
 */
const OWN_PATH = new RegExp(`^/api/projects/${HOWTO}(|/[^?]*)(?:\\?.*)?$`)

const textOf = (file: string) => readFileSync(file, 'utf8').trim()

/**
 * Null lets howtoRow go on to the next time with ??.
 */
function changedMs(path: string): number | null {
  try {
    return Math.round(statSync(path).mtimeMs)
  } catch {
    return null // not there
  }
}
