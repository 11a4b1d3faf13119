import { randomUUID } from 'node:crypto'
import { type Dirent, existsSync, mkdirSync, readdirSync, renameSync, rm, rmSync, statSync } from 'node:fs'
import { basename, dirname, extname, join, resolve } from 'node:path'
import { isRecord } from '../../../shared/narrow'
import { realPathIfThere } from '../../../shared/node/realPlace'
import { PICTURE_FILE } from '../../../shared/pictureTypes'
import type { Hub } from '../../../shared/server/projects'
import type { ImportAnswer } from '../../bridge/projects'
import { cloneDir, cloneFile } from '../base/cloneFiles'
import { byName, isDir, isInside, listDir } from '../base/folders'
import { clearParts, newPart } from '../base/hiddenParts'
import { pause } from '../base/pause'
import { orReport, report, reportUnless } from '../base/report'
import { freeDir } from '../base/safeName'
import { slots } from '../base/turns'
import { pictureSize } from '../media/pictureSize'
import { cleanGroup, hubDir, isProjectFolder, RESULT, readMeta, writeMeta } from './projectFolders'
import { bornMs, newProjectId, type ProjectEntry, type ProjectStore } from './projectStore'
import type { ProjectsRoot } from './projectsRoot'
import type { Sync, SyncDeps } from './syncProjects'

export const VIDEO = /\.(mp4|mov|m4v|webm|mkv)$/i

type Source = { file: string; folder: string }
type MediaFacts = { width: number; height: number; duration: number }

/** Videos or pictures among the paths. Those of a folder get its name as their group. */
export function sourcesIn(paths: string[], pattern: RegExp): Source[] {
  const walk = (dir: string, folder: string, level: number, dropped: string): Source[] =>
    entriesIn(dir).flatMap(entry => {
      const { name } = entry
      const path = join(dir, name)
      if (name.startsWith('.')) return []
      if (entry.isSymbolicLink() && !isInside(dropped, realPathIfThere(path))) return [] // not what the member dropped
      if (entry.isSymbolicLink() ? isDir(path) : entry.isDirectory())
        return level < 2 && !isProjectFolder(path) ? walk(path, folder, level + 1, dropped) : []
      return pattern.test(name) ? [{ file: path, folder }] : []
    })
  return paths.flatMap(path => {
    if (isDir(path))
      return isProjectFolder(path) ? [] : walk(path, basename(resolve(path)), 0, realPathIfThere(path))
    return existsSync(path) && pattern.test(path) ? [{ file: path, folder: '' }] : []
  })
}

function entriesIn(dir: string): Dirent[] {
  try {
    return readdirSync(dir, { withFileTypes: true }).sort(byName)
  } catch (error) {
    reportUnless('gone', 'Looking for videos to import', error)
    return []
  }
}

const sizeOf = (path: string | null) => (path && statSync(path, { throwIfNoEntry: false })?.size) || 0

const projectNameOf = (file: string) => basename(file, extname(file))

// Beside the video's own name it could be too long for the disk.
const PART_NAME = '.video.part'
const COPIES = 2
const READS = 4
const COPY_AGAIN_MS = 60_000
/** A file that has just changed may be on its way still: from a camera's card, or out of a recorder. */
const LAST_WRITE_MS = 3000

export type ImportDeps = Pick<SyncDeps, 'serial' | 'call' | 'onChange' | 'trash'> & {
  store: ProjectStore
  root: ProjectsRoot
  sync: () => Sync
  probe: (file: string) => Promise<MediaFacts>
  takePoster: (file: string, out: string) => Promise<void>
}

export function createImport(deps: ImportDeps) {
  const { store, root, serial, onChange } = deps
  const { entries, save } = store
  const inCopySlot = slots(COPIES)

  /**
   * Makes the project at once; its file comes in the background. Nothing here waits, so that no pass over the
   * folders ever sees half a project.
   */
  function addFolder(hub: Hub, name: string, group: string, file: string, facts: MediaFacts): string {
    if (!root.rootReady()) throw new Error('no root')
    const id = newProjectId()
    const { size: fileSize } = statSync(file)
    const { width, height, duration } = facts
    const dir = freeDir(hubDir(root.projectsRoot(), hub), name)
    const entry: ProjectEntry = {
      dir,
      hub,
      group: cleanGroup(group),
      ...(width && height ? { size: { width, height } } : {}),
      pending: { name: basename(dir), fileName: basename(file), fileSize, duration, createdAt: Date.now() },
      copying: file,
      copyingBorn: bornMs(file),
      making: true,
    }
    entries.set(id, entry)
    try {
      save() // first: a crash must leave no folder that nothing knows
      finishFolder(id, entry)
    } catch (error) {
      entries.delete(id)
      throw error
    }
    void copyIn(id)
    deps.sync().register(id).catch(orReport('Telling the server of an import', undefined)) // the next pass tries again
    return id
  }

  function makeFolder(id: string, hub: Hub, name: string, group: string): string {
    const parent = hubDir(root.projectsRoot(), hub)
    const part = newPart(parent)
    try {
      mkdirSync(join(part, 'source'), { recursive: true })
      writeMeta(part, { id, hub, video: null, group })
      const dir = freeDir(parent, name)
      renameSync(part, dir)
      return dir
    } catch (error) {
      rmSync(part, { recursive: true, force: true })
      throw error
    }
  }

  async function makeAfterCrash(id: string, entry: ProjectEntry) {
    if (!root.rootReady()) return
    if (!store.folderOf(id)) await deps.sync().findMoved() // made after all, and renamed since
    finishFolder(id, entry)
  }

  /** The mark goes with the next save. */
  function finishFolder(id: string, entry: ProjectEntry) {
    if (!store.folderOf(id)) entry.dir = makeFolder(id, entry.hub, basename(entry.dir!), entry.group ?? '')
    delete entry.making
  }

  /** Brings the entry's outside file into its folder. Until then the project uses it where it is. */
  async function copyIn(id: string, againMs = COPY_AGAIN_MS): Promise<void> {
    try {
      // The folder may be moved while a large file copies: then the copy is looked for, or made again.
      for (let attempt = 0; attempt < 3; attempt++) {
        const entry = entries.get(id)
        if (entry?.making) await serial(() => makeAfterCrash(id, entry))
        const file = entry?.copying
        const video = store.videoPathOf(id)
        if (video && video !== file) delete entry?.copying // a quit came after the copy, before this was noted
        if (!file || video !== file) return
        const bytes = sizeOf(file)
        await inCopySlot(() => copyTo(id, file))
        if (await serial(() => finishCopy(id, file))) return await copyRest(id, file)
        if (sizeOf(file) > bytes) await followOutside(file)
      }
    } catch (error) {
      reportUnless('gone', 'Copying a video into its project', error) // the outside file serves on
    } finally {
      // Its disk may come back, or this one get room. A long copy that fails is not repeated every minute.
      if (entries.get(id)?.copying) setTimeout(() => void copyIn(id, againMs * 2), againMs).unref()
    }
  }

  /** No copy can keep up with a file that grows without a pause. Until it rests, the page hears of its new length. */
  async function followOutside(file: string) {
    for (let before = 0; sizeOf(file) > before; ) {
      before = sizeOf(file)
      await pause(LAST_WRITE_MS)
      onChange()
    }
  }

  async function copyTo(id: string, file: string) {
    const folder = store.folderOf(id)
    if (!folder) return
    const part = join(folder, 'source', PART_NAME)
    try {
      mkdirSync(dirname(part), { recursive: true })
      await cloneFile(file, part)
    } catch (error) {
      if (store.folderOf(id) !== folder) return // moved under the copy's feet
      rmSync(part, { force: true })
      throw error
    }
  }

  async function finishCopy(id: string, file: string): Promise<boolean> {
    const entry = entries.get(id)
    if (entry?.copying !== file) return true // forgotten
    if (!store.folderOf(id)) await deps.sync().findMoved()
    const folder = store.folderOf(id)
    const meta = folder && readMeta(folder)
    if (!folder || !meta) return false
    const part = join(folder, 'source', PART_NAME)
    const copied = statSync(part, { throwIfNoEntry: false })
    if (copied?.size !== statSync(file).size) return false
    const video = join('source', basename(file))
    renameSync(part, join(folder, video))
    writeMeta(folder, { ...meta, video: `source/${basename(file)}` })
    delete entry.copying
    save()
    onChange()
    return true
  }

  /** Copies a file anew for as long as it grows. */
  async function copyRest(id: string, file: string) {
    let copied = sizeOf(store.videoPathOf(id))
    while (Date.now() - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0) < LAST_WRITE_MS) {
      await pause(LAST_WRITE_MS)
      if (sizeOf(file) <= copied) return
      await inCopySlot(() => copyTo(id, file))
      const isTaken = await serial(async () => {
        const [video, folder] = [store.videoPathOf(id), store.folderOf(id)]
        if (!video || !folder) return false
        const part = join(folder, 'source', PART_NAME)
        const isOurs = sizeOf(video) === copied
        copied = sizeOf(part)
        if (isOurs) renameSync(part, video)
        else rmSync(part, { force: true }) // the member has put another one there
        return isOurs
      })
      if (!isTaken) return
      onChange()
    }
  }

  /** Goes on with the copies that a quit cut short. */
  function resumeCopies() {
    for (const [id, entry] of entries) if (entry.copying) void copyIn(id)
  }

  /** Answers what makes a project of the file: that happens in the order in which the files were given. */
  async function readFile({ file, folder }: Source, isPicture: boolean): Promise<(hub: Hub) => string> {
    const scratch = store.workDir(`import-${randomUUID()}`)
    const poster = join(scratch, 'poster.jpg')
    mkdirSync(scratch, { recursive: true })
    try {
      const facts = isPicture ? { ...(await pictureSize(file)), duration: 0 } : await readVideo(file, poster)
      return hub => {
        try {
          const id = addFolder(hub, projectNameOf(file), folder, file, facts)
          if (existsSync(poster)) keepPoster(scratch, poster, store.workDir(id))
          return id
        } finally {
          rmSync(scratch, { recursive: true, force: true })
        }
      }
    } catch (error) {
      rmSync(scratch, { recursive: true, force: true })
      throw error
    }
  }

  async function readVideo(file: string, poster: string): Promise<MediaFacts> {
    const posterTaken = deps
      .takePoster(file, poster)
      .catch(orReport('Taking the poster of a video', undefined))
    const facts = await deps.probe(file).finally(() => posterTaken)
    if (facts.duration === 0) throw new Error('not a video') // a picture may be called ".mp4"
    return facts
  }

  function keepPoster(scratch: string, poster: string, workDir: string) {
    if (existsSync(workDir)) renameSync(poster, join(workDir, 'poster.jpg'))
    else renameSync(scratch, workDir)
  }

  async function importPaths(hub: Hub, paths: string[], isPictures: boolean): Promise<ImportAnswer> {
    const answer: ImportAnswer = { added: [], skipped: [] }
    const inReadSlot = slots(READS)
    const given = paths
      .filter(path => !isProjectFolder(path))
      .map(path => ({ path, sources: sourcesIn([path], isPictures ? PICTURE_FILE : VIDEO) }))
    const reading = given
      .flatMap(({ sources }) => sources)
      .map(source => ({
        source,
        read: inReadSlot(() => readFile(source, isPictures)).catch(
          orReport<Awaited<ReturnType<typeof readFile>> | null>('Reading a file to import', null),
        ),
      }))
    for (const { source, read } of reading) {
      const addTo = await read
      try {
        if (addTo) {
          answer.added.push({ id: addTo(hub) })
          onChange()
        } else answer.skipped.push(basename(source.file))
      } catch (error) {
        report('Importing a file', error)
        answer.skipped.push(basename(source.file))
        answer.isFolderClosed = true
      }
    }
    const useless = given.filter(({ sources }) => sources.length === 0)
    answer.skipped.push(...useless.map(({ path }) => basename(resolve(path))))
    const folders = paths.filter(isProjectFolder)
    if (folders.length === 0) return answer
    const mine = await listedIds()
    for (const folder of folders) {
      const isIn = await bringIn(folder, mine).catch(orReport('Importing a project folder', false))
      if (!isIn) answer.skipped.push(basename(resolve(folder)))
    }
    void deps.sync().reconcile()
    return answer
  }

  async function listedIds(): Promise<Set<string>> {
    const answer = await deps.call()?.('GET', '/api/projects')
    const rows = answer?.status === 200 && Array.isArray(answer.json.projects) ? answer.json.projects : []
    return new Set(rows.filter(isRecord).map(row => String(row.id)))
  }

  /** True when the folder is under the root afterwards. `mine`: the projects that the server lists. */
  async function bringIn(folder: string, mine: Set<string>): Promise<boolean> {
    const meta = readMeta(folder)
    if (!meta || !root.rootReady()) return false
    const rootDir = realPathIfThere(root.projectsRoot())
    const real = realPathIfThere(folder)
    if (real === rootDir || isInside(rootDir, real)) return true
    if (isInside(real, rootDir)) throw new Error('the folder holds the projects root')

    const hub = hubDir(root.projectsRoot(), meta.hub)
    mkdirSync(hub, { recursive: true })
    const part = newPart(hub)
    try {
      await cloneDir(real, part)
      await serial(() =>
        takeIn(part, basename(resolve(folder)), meta.id && mine.has(meta.id) ? meta.id : null),
      )
      return true
    } catch (error) {
      rmSync(part, { recursive: true, force: true })
      throw error
    }
  }

  /** Gives the copied folder its place, and its id where it is the only one to have it. */
  async function takeIn(part: string, name: string, ownId: string | null) {
    let id = ownId
    const known = id && store.folderOf(id)
    // A folder that lost both its video and its result is no more than a place for this one.
    const isHollow = known && !store.videoPathOf(id!) && !existsSync(join(known, RESULT))
    if (known && !isHollow) id = null
    // What cannot be cleared away keeps its id.
    if (isHollow) await deps.trash(known).catch(() => (id = null))
    const meta = readMeta(part)
    if (meta && meta.id !== id) writeMeta(part, { ...meta, id })
    const dir = freeDir(isHollow ? dirname(known) : dirname(part), name)
    renameSync(part, dir)
    deps.sync().isWhole(dir)
    const entry = id ? entries.get(id) : undefined
    if (!entry) return
    entry.dir = dir
    save()
  }

  /** What imports left behind that a quit or a crash cut short. */
  function clearScraps() {
    const root = deps.root.projectsRoot()
    for (const folder of [hubDir(root, 'get'), hubDir(root, 'add')]) clearParts(folder)
    const scraps = listDir(store.workDir('')).filter(name => /^import-[\da-f-]{36}$/.test(name))
    for (const name of scraps) rm(store.workDir(name), { recursive: true, force: true }, () => {})
  }

  return { addFolder, makeFolder, copyIn, resumeCopies, importPaths, clearScraps }
}
