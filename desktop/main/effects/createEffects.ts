// The member's effects: folders that a person, an agent or a file manager may change at any moment. The library
// notices, builds them, draws their pictures and plays them.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { SECTIONS } from '../../../shared/effectFormat'
import { createEffectBuild } from '../../../shared/node/effectBuild'
import { HOWTO } from '../../../shared/projectIds'
import type { NamesLanguage } from '../../bridge/account'
import { type EffectView, type GalleryRead, isListed } from '../../bridge/effects'
import type { Shell } from '../../shell/shell'
import { breather } from '../base/breather'
import { succeeds } from '../base/report'
import type { CallServer, ServerFile, UploadServer } from '../base/serverCall'
import { slots } from '../base/turns'
import type { Runner } from '../jobs/exportQueue'
import type { Projects } from '../projects/createProjects'
import { createTrackDrawing } from './drawing/drawTrack'
import { createExports } from './drawing/exportEffects'
import { createCueFilms } from './drawing/filmCue'
import { createStage } from './drawing/stage'
import { createStills } from './drawing/stills'
import { createBuilds } from './library/builds'
import { createBusyMarks } from './library/busyMarks'
import { createDescribing, type DescribingAi } from './library/describeEffects'
import { createEarlierLibrary } from './library/earlierLibrary'
import { LIVE_SOURCE } from './library/effectFiles'
import { createEffectIndex } from './library/effectIndex'
import { createEffectReader, typesOf } from './library/effectTexts'
import { createEffectViews, listEntry } from './library/effectViews'
import { keepDigests } from './library/fileDigests'
import { createFolderActions, keepUnchanged, writeInfo } from './library/folderActions'
import { lookAt, versionOf } from './library/folderLook'
import { createGalleryResponse } from './library/galleryResponse'
import { createEffectScan, type Effect } from './library/scanEffects'
import { createLibrarySettling } from './library/settleLibrary'
import { filmsRead } from './library/sourceHash'
import { createChangeGathering } from './library/watchEffects'
import { createDownloads } from './packs/downloadPack'
import { createEffectListSending } from './packs/sendEffectList'
import { createUploads } from './packs/uploadPack'

export type EffectsDeps = {
  /** The application's folder, which holds the framework and the fonts of effects. */
  appDir: string
  /**
   * Holds effect-digests.json and, in `effects`, the earlier library.
   */
  userDataDir: string
  shell: Pick<Shell, 'openOffscreen' | 'folder'> & { files: Pick<Shell['files'], 'trash' | 'open'> }
  projects: Pick<Projects, 'projectsRoot' | 'rootReady' | 'folderOf' | 'onEffectsChange'>
  server: { callServer: CallServer; uploadServer: UploadServer; serverFile: ServerFile }
  /** The signed-in member's id. */
  member: () => string | null
  /** An empty list says that something changed which has no id any more. */
  onEffectsChanged: (ids: string[]) => void
  /** Without it effects are described by their makers and by the member alone. */
  ai?: DescribingAi
}

/**
 * Shared answers in the shape of a build's result, so callers handle a missing effect or source
 * like any failed build.
 */
const NO_EFFECT = { ok: false, errors: ['no such effect'] }
const NO_SOURCE = {
  ok: false,
  errors: ['src/Live.tsx is missing: this effect has no source to build'],
}

export type Effects = ReturnType<typeof createEffects>

/**
 * Joins the parts around one index, one set of busy marks and one `builds`, so that they agree on
 * which effects exist and which are being worked on. Callbacks link them: a build that ends is
 * announced and, if it went well, leads to new stills. Following changes and settling the library
 * begin with `startEffects`; `close` ends what runs.
 */
export function createEffects(deps: EffectsDeps) {
  const { appDir, shell, projects, server, member, onEffectsChanged } = deps
  // Asked anew at each use, because the projects' folder may become ready later. Until then it is
  // null.
  const root = () => (projects.rootReady() ? projects.projectsRoot() : null)
  // Set by `listEffects` and handed on through functions: a part given the plain value would stay
  // with 'zh'.
  let language: NamesLanguage = 'zh'

  const forgetDigests = keepDigests(join(deps.userDataDir, 'effect-digests.json'))
  const busy = createBusyMarks()
  const earlier = createEarlierLibrary(join(deps.userDataDir, 'effects'))
  const { read, readFiles, readTexts } = createEffectReader(earlier.withSavedCues)
  const scanEffects = createEffectScan({ read, onRead: () => onEffectsChanged([]) })
  // Without a projects' folder the library's share is empty, but the earlier library is still
  // asked. It gets the scanned effects and its own come after them.
  const index = createEffectIndex(() => {
    const folder = root()
    const library = folder ? scanEffects(folder) : []
    return [...library, ...earlier.legacyEffects(library)]
  })
  const { find, findDir } = index

  const { bringFonts, buildEffectFolder, bundlePage, pageScripts } = createEffectBuild(appDir)
  const builds = createBuilds({
    async buildEffectFolder(folder, id) {
      await filmsRead(folder)
      // `bringFonts` runs first, being the argument, and `keepUnchanged` takes its answer: fonts
      // that were just brought in must not make the effect count as changed by the member. Both
      // precede the build, which then finds the fonts in place.
      keepUnchanged(folder, bringFonts(folder))
      return buildEffectFolder(folder, id)
    },
    // A failed build is announced too, since its errors are to be shown. `stills` is declared
    // further down, so no build may end before `createEffects` has got there.
    onBuilt(effect, ok) {
      onEffectsChanged([effect.id])
      if (ok) stills.scheduleStills(effect)
    },
  })
  const openStage = createStage(shell)
  const stills = createStills({
    openStage,
    readTexts,
    busy,
    onDrawn: effect => onEffectsChanged([effect.id]),
  })
  const viewOf = createEffectViews({
    readTexts,
    builds,
    stillsOf: stills.stillsOf,
    folderOf: projects.folderOf,
    onRead: effect => onEffectsChanged([effect.id]),
  })
  const { scheduleDescribe } = createDescribing({
    ai: deps.ai,
    callServer: server.callServer,
    readTexts,
    find,
    isDrawn: stills.isDrawn,
    language: () => language,
  })
  const list = createEffectListSending({ callServer: server.callServer, member })
  const gallery = createGalleryResponse({ find, pageScripts })
  const actions = createFolderActions({
    root,
    index,
    builds,
    busy,
    files: shell.files,
    changed: onEffectsChanged,
    saveLegacyCue: (effect, cue) => earlier.saveLegacyCue(effect, readFiles(effect.dir).content, cue),
  })
  const { whyNoPlayer } = builds
  const drawEffectTrack = createTrackDrawing({ find, whyNoPlayer, openStage, busy })
  const films = createCueFilms(openStage)
  const exports = createExports({
    find,
    readTexts,
    whyNoPlayer,
    openStage,
    filmCue: films.filmCue,
    busy,
    drawEffectTrack,
    downloadsDir: () => shell.folder('downloads'),
  })
  const downloads = createDownloads({
    root,
    find,
    busy,
    ...server,
    // `builds` first drops what it knew of this folder, whose files are new. The scan precedes the
    // announcement, so that whoever asks for the id on hearing it gets the installed effect.
    installed({ id, dir }) {
      builds.forget(dir)
      index.scan()
      onEffectsChanged([id])
    },
  })
  const uploadGallery = createUploads({
    root,
    find,
    busy,
    ensureBuilt: builds.ensureBuilt,
    readTexts,
    viewOf,
    exportCue: exports.exportCue,
    ...server,
  })

  const settling = createLibrarySettling({
    root,
    index,
    earlier,
    // Either mark keeps the settling away: an effect in use counts as much as one being worked on.
    isInUse: effect => busy.isInUse(effect) || busy.isWorkedOn(effect),
    files: shell.files,
    changed: onEffectsChanged,
  })
  // Names are those of folders directly in the library: the group, or the effect itself if it has
  // none. With 'Sale' in the group 'Shop', a change arrives as 'Shop' and takes in all effects of
  // that group. The empty name stands for the whole library.
  const changes = createChangeGathering(names => {
    const effects = index.scan().filter(({ group, name }) => names.has('') || names.has(group || name))
    for (const effect of effects) builds.scheduleBuild(effect)
    // If the changed folder is gone, no effect matches and the list is empty, which still tells
    // the page to look again.
    onEffectsChanged(effects.map(effect => effect.id))
    if (names.has('')) void settling.settleLibrary()
    else if (effects.some(({ dir }) => typesOf(readTexts(dir)).length > 1)) settling.settleAtRest()
  })

  // One at a time: the server keeps the list that it was sent last.
  const inListingTurn = slots(1)
  // The language is set at once, before the listing gets its turn. Anything but 'zh' and 'en'
  // leaves the last one: after 'en', a call with 'fr' still lists in 'en'.
  function listEffects(names?: unknown): Promise<EffectView[]> {
    if (names === 'zh' || names === 'en') language = names
    return inListingTurn(listNow)
  }

  async function listNow(): Promise<EffectView[]> {
    const listed: object[] = []
    const views: EffectView[] = []
    const breathe = breather(30) // the page asks for its projects at the same moment
    // One scan fixes the list for the whole pass. A folder deleted during a pause is still in this
    // answer and missing from the next.
    for (const effect of index.scan()) {
      await breathe()
      // Taken once and handed to each step below, so that build, view, stills and list entry judge
      // the same state of the folder.
      const look = lookAt(effect.dir)
      const need = builds.buildNeeded(effect, look)
      const view = viewOf(effect, look, need)
      // Stills and descriptions wait while a build is due or running, as they would otherwise show
      // a player about to be replaced. The listing after the build asks for them.
      if (need?.needed) builds.remindBuild(effect)
      else if (view.build.state !== 'building') {
        stills.scheduleStills(effect, look)
        scheduleDescribe(effect, view, look)
      }
      // The server's list leaves out what `isListed` turns down; the page gets a view of each
      // effect.
      if (isListed(view)) listed.push(listEntry(view, look))
      views.push(view)
    }
    list.sendList(listed)
    return views
  }

  // Reading an effect also tells `builds` and `stills` that somebody wants it now. The build state
  // is read after that, and problems of the record come before those of the texts. A text that
  // could not be had is given as ''.
  function readGallery(id: unknown): GalleryRead | null {
    const effect = find(id)
    if (!effect) return null
    builds.seekBuild(effect)
    stills.seekStills(effect)
    const { template, content, problems } = readTexts(effect.dir)
    return {
      template: template?.text ?? '',
      content: content?.text ?? '',
      version: versionOf(effect.dir),
      problems: [...effect.problems, ...problems],
      build: builds.buildStateOf(effect),
    }
  }

  // The wish comes from outside as an unknown value, so it is looked up in SECTIONS, and no other
  // value can reach the record. If writing fails, the answer is false, with no scan and no
  // announcement.
  function setEffectSection(id: unknown, wanted: unknown): boolean {
    const effect = find(id)
    const section = SECTIONS.find(one => one === wanted)
    if (!effect || !section) return false
    if (!succeeds('Moving an effect to a section', () => writeInfo(effect.dir, { section }))) return false
    index.scan()
    onEffectsChanged([effect.id])
    return true
  }

  const hasSource = (effect: Effect) => existsSync(join(effect.dir, LIVE_SOURCE))
  // Takes the first id alone. A success is cut down to `ok`, while a failure is passed on whole
  // with its reason.
  const uploadRunner: Runner = async ([id], context) => {
    const answer = await uploadGallery(id, context)
    return answer.ok ? { ok: true } : answer
  }

  return {
    // Changes are followed before settling starts, so what happens meanwhile is noticed. Neither
    // task is waited for.
    startEffects() {
      projects.onEffectsChange(changes.onChange)
      void settling.clearWork()
      void settling.settleLibrary()
    },
    close() {
      // `changes` goes first, because it is what sets off builds and settling.
      for (const part of [changes, settling, list, builds, stills, films, downloads]) part.close()
      forgetDigests()
    },

    scan: index.scan,
    find,
    listEffects,
    viewOf,
    readGallery,
    setEffectSection,
    effectDir: (id: unknown) => find(id)?.dir ?? null,
    effectNameOf: (id: unknown) => find(id)?.name ?? null,
    effectAtDir(folder: string) {
      const effect = findDir(folder)
      return effect && { id: effect.id, version: versionOf(effect.dir) }
    },
    // Goes by the flag in the record, whereas a view also considers whether the project still has
    // a folder.
    unsavedOf: (project: string) =>
      index
        .scan()
        .filter(({ unsaved, origin }) => unsaved && origin.kind === 'made' && origin.project === project),
    isHowtoEffect(id: unknown) {
      const origin = find(id)?.origin
      return origin?.kind === 'made' && origin.project === HOWTO
    },
    /** The language in which the page lists effects: new ones are named in it. */
    pageLanguage: () => language,

    ...gallery,
    bundlePage,
    openStage,
    markWork: busy.markWork,

    /** Takes an id or a folder, and builds whether or not anything changed. */
    async buildEffect(which: string) {
      const effect = find(which) ?? findDir(which)
      // An effect of the earlier library is answered like an unknown one: it is not built here.
      if (!effect || effect.legacy) return NO_EFFECT
      return hasSource(effect) ? builds.buildNow(effect) : NO_SOURCE
    },
    // Unlike `buildEffect` it takes a folder, not an id, and leaves a current player as it is.
    async ensureBuilt(folder: string) {
      const effect = findDir(folder)
      return effect ? builds.ensureBuilt(effect) : NO_EFFECT
    },

    /** Writes a full-size picture of the effect. */
    async drawEffect(id: string, target: string): Promise<boolean> {
      const effect = find(id)
      if (!effect) return false
      // Without this the picture could show a player older than the sources.
      await builds.buildIfNeeded(effect)
      return stills.drawEffect(effect, target)
    },
    /** Whether the effect moves, as its present player plays it. Null when that cannot be told. */
    async effectMoves(folder: string): Promise<boolean | null> {
      const effect = findDir(folder)
      return effect && stills.effectMoves(effect)
    },

    ...actions,
    // True means that the folder exists and was asked to open; the opening itself is not waited
    // for.
    showOutput(id: unknown): boolean {
      const effect = find(id)
      if (!effect || !existsSync(exports.outputDir(effect))) return false
      void shell.files.open(exports.outputDir(effect))
      return true
    },

    drawEffectTrack,
    exportedEffect: exports.exportedEffect,
    downloadGallery: downloads.downloadGallery,
    cancelGalleryDownload: downloads.cancelGalleryDownload,
    uploadGallery,
    runners: { ...exports.runners, 'effect-upload': uploadRunner },
  }
}
