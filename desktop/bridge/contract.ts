// Every call and event between the page and the core, typed once. The page's bridge object and the core's
// handlers are both derived from it, so that neither side can name a call that the other does not know.

import type { Cue, EffectOrigin, EffectProblem } from '../../shared/effectFormat'
import type { JsonRecord } from '../../shared/narrow'

export type { Cue, EffectOrigin, EffectProblem }

export type NamesLanguage = 'en' | 'zh'
export type Hub = 'get' | 'add'

/** Status 0: no usable answer came from the server. */
export type ServerAnswer<Json = JsonRecord> = { status: number; json: Json }

// Preferences

export type Prefs = {
  lang: 'system' | NamesLanguage
  theme: 'system' | 'light' | 'dark'
  askBeforeCommands: boolean
}
export type PrefsAnswer = Prefs & {
  systemLang: string
  version: string
  server: string
  /** The product website, which has the terms, the privacy policy and the downloads. */
  website: string
}

// Projects

export type AiPick = { model: string; effort: string }
export type Span = { from: number; to: number }
export type SegmentKind = 'regular' | 'flower' | 'other'
export type ChosenSegment = { title: string; kind: SegmentKind; spans: Span[] }
/** A place on a picture, in fractions of it. */
export type Box = { x: number; y: number; width: number; height: number }
export type FoundSegment = ChosenSegment & {
  id: string
  ideas?: string[]
  /** Where it was seen, when the finder tells. */
  seen?: { box?: Box }
}
export type FoundSegments = {
  from: number
  to: number
  every: number
  count: number
  segments: FoundSegment[]
  at: number
}
export type PictureElement = {
  id: string
  kind: SegmentKind
  title: string
  text: string | null
  solid?: boolean
  box: Box
  outline: [number, number][]
  ideas?: string[]
  background?: boolean
  whole?: boolean
  of?: string[]
}
export type FoundElements = FoundSegments & { width: number; height: number; elements: PictureElement[] }

/** The server's row of a project, as the project list holds it. */
export type Project = {
  id: string
  hub: Hub
  name: string
  folder: string
  fileName: string | null
  duration: number | null
  status: 'new' | 'queued' | 'running' | 'done' | 'failed'
  error: string | null
  errorCode?: string
  endReason: string | null
  hasResult: boolean
  createdAt?: number
  updatedAt: number
}
export type PendingImport = {
  hub: Hub
  name: string
  folder: string
  fileName: string
  duration: number
  createdAt: number
}
export type LocalProject = {
  fileName: string | null
  exists: boolean
  folder: boolean
  dir: string | null
  size: { width: number; height: number } | null
  task: string | null
  own: Project | null
  pending: PendingImport | null
}
export type LocalProjectFacts = Record<string, LocalProject>
export type SyncedResult = { at: number; result: JsonRecord; choices: unknown }
export type VideoFacts = { width: number; height: number; fps: number; duration: number }
export type ProgressMessage = {
  id: string
  step: string
  progress: number
  count?: number
  every?: number
  from?: number
}
export type RenameAnswer = 'ok' | 'taken' | 'failed'
export type MoveRootAnswer =
  { ok: true; path: string } | { ok: false; reason: 'cancelled' | 'nested' | 'failed'; path: string }

// The get hub's result, written by the second finder step and kept by the server

export type Word = { w: string; s: number; e?: number; d?: number }
export type ResultLine = { id: string; start: number; end: number; text: string; words?: Word[] }
export type Look = {
  kind?: string
  color: string
  box?: boolean
  boxColor?: string | null
  y: number
  size: number
  stroke?: string | null
}
export type ResultStyle = {
  id: string
  kind: SegmentKind
  title: string
  note: string
  tags: string[]
  frame: number | null
  frames: number[]
  look?: Look
  effect?: string
}
export type GetHubResult = {
  kind: 'get'
  language: NamesLanguage
  lines: ResultLine[]
  styles: ResultStyle[]
  lineStyles: Record<string, string | null>
  ai: string
  times: Record<string, number>
}

// A project's folder

export type FolderEntry =
  | {
      name: string
      path: string
      isDirectory: true
      createdAt?: number
      modifiedAt: number
      children: FolderEntry[]
    }
  | { name: string; path: string; isDirectory: false; createdAt?: number; modifiedAt?: number; size: number }
export type FolderListing = { name: string; doc: string; locked: string[]; entries: FolderEntry[] }

// Export queue

export type ExportKind =
  | 'project-mp4'
  | 'project-fcp'
  | 'effect-video'
  | 'effect-image'
  | 'effects'
  | 'subtitles'
  | 'effect-make'
  | 'effect-upload'
export type ExportState = 'queued' | 'running' | 'done' | 'failed' | 'interrupted' | 'stopped'
export type ExportTask = {
  id: string
  kind: ExportKind
  target: string
  name: string
  count: number
  state: ExportState
  progress: number
  part: { at: number; of: number } | null
  createdAt: number
  startedAt: number | null
  endedAt: number | null
  path: string | null
  bytes: number | null
  error: string | null
  skipped: string[]
  retry: boolean
  taskId: string | null
  taskPart: number | null
  local?: true
  own?: true
  member?: string | null
  step?: string | null
  effect?: string
}
export type QueueAnswer = { ok: true; task: string } | { ok: false; error: string }

// Subtitles and fonts

export type Subtitles = { name: string; text: string }
export type SubtitlesImport =
  { ok: true; subtitles: Subtitles } | { ok: false; error: 'cancelled' | 'too-big' | 'empty' | 'unreadable' }
export type FontChoice = { family: string; from: 'workspace' | 'system' }
export type FontFace = { url?: string; local?: string; weight: number; italic: boolean }
export type FontEntry = { family: string; zh: string | null; faces: FontFace[] }
export type ProjectFonts = {
  choice: FontChoice | null
  missing: boolean
  fallback: string
  workspace: FontEntry[]
  system: FontEntry[]
}

// Effect library

export type EffectBuild = { state: 'none' | 'building' | 'ok' | 'failed'; errors: string[] }
export type EffectStill = {
  cls: string
  file: string
  v: string
  box?: Box
}
export type EffectView = {
  id: string
  name: string
  group: string
  cls: string
  typeName: string
  keywords: string[]
  description: string
  tags: string[]
  holds: string[]
  kind: string
  section: '' | 'special' | 'subtitle'
  i18n: JsonRecord
  formerly: string[]
  folder: string
  origin: EffectOrigin
  unfinished: boolean
  unsaved: boolean
  changed: boolean
  source: boolean
  summary: string
  still: boolean
  effects: number
  /** Of the first type, in pixels. */
  canvas?: { width: number; height: number }
  cues: number
  version: string
  stamp: string
  problems: EffectProblem[]
  build: EffectBuild
  stills: EffectStill[]
  createdAt: number
  legacy: boolean
}
export type GalleryRead = {
  template: string
  content: string
  version: string
  problems: EffectProblem[]
  build: EffectBuild
}
export type NamedEffect = { id: string; name: string }
export type GalleryAnswer = { ok: true; id: string } | { ok: false; error: string }

// Agent and AI

export type CommandAsk = { task: string; run: string; command: string; cwd: string }
export type LocalAiState = { on: boolean; installed: boolean; ready: boolean }
export type MadeElement = { id: string; kind: SegmentKind; title: string; effect: string }

// Updates and admin pages

export type OnlineUpdateStatus =
  | { kind: 'idle' }
  | { kind: 'downloading'; version: string; percent: number | null }
  | { kind: 'ready'; version: string }
  | { kind: 'manual'; version: string }
  | { kind: 'failed'; version: string; message: string }
export type UpdateCheckResult =
  | { kind: 'status'; status: OnlineUpdateStatus }
  | { kind: 'latest'; version: string }
  | { kind: 'available'; version: string; canInstall: boolean }
  | { kind: 'failed'; message: string }
export type SelfBuildState = {
  notice: 'rebuild' | null
  running: boolean
  changes: string[]
  server: { changes: string[]; unknown: boolean } | null
  step: 'rebuild' | 'deploy' | null
  error: { step: string; text: string } | null
}
export type AdminPageEntry = {
  folder: string
  name: { en: string; zh: string }
  icon: string
  order: number
  src: string | null
  error: string | null
  dir: string
}

/**
 * The calls that the core answers, with their arguments as they cross the bridge. A call that nothing answers
 * yet fails with an error that names it.
 */
export type CoreCalls = {
  // frame
  prefs(): PrefsAnswer
  setPrefs(patch: Partial<Prefs>): Prefs
  api(method: string, path: string, body?: unknown): ServerAnswer
  webSignIn(lang: NamesLanguage): ServerAnswer
  webSignInCode(code: string): ServerAnswer
  webSignInCancel(): void
  openAccount(lang: NamesLanguage): void
  signOut(): void
  pickVideos(pictures: boolean): string[]
  showFile(path: string): void
  updateStatus(): OnlineUpdateStatus
  installUpdate(): void
  checkUpdate(): UpdateCheckResult
  openUpdateDownload(version: string): void
  sourceUpdateStatus(): SelfBuildState
  runSourceUpdate(): void
  adminPages(): AdminPageEntry[]

  // projects and the finder
  localProjects(): LocalProjectFacts
  importVideos(hub: Hub, files: string[], pictures: boolean): { added: { id: string }[]; skipped: string[] }
  run(id: string, names: NamesLanguage, ai: AiPick | null, chosen: ChosenSegment[]): ServerAnswer
  findSegments(
    id: string,
    from: number,
    to: number,
    names: NamesLanguage,
    ai: AiPick | null,
  ): ServerAnswer<JsonRecord | FoundSegments>
  segments(id: string): FoundSegments | FoundElements | null
  clearSegments(id: string): void
  videoFacts(project: string): VideoFacts | null
  syncedResult(id: string): SyncedResult | null
  forget(id: string): void
  renameProject(id: string, name: string): RenameAnswer
  revealProject(id: string): boolean
  projectsRoot(): string
  openProjectsRoot(): boolean
  moveProjectsRoot(): MoveRootAnswer

  // project files
  projectDoc(id: string): string | null
  saveProjectDoc(id: string, text: string): boolean
  projectFiles(id: string): FolderListing | null
  projectFileText(id: string, path: string): string | null
  saveProjectFile(id: string, path: string, text: string): boolean
  addProjectFiles(id: string, folder: string, files: string[]): string[]
  duplicateProjectFile(id: string, path: string, name: string): boolean
  renameProjectFile(id: string, path: string, name: string): RenameAnswer
  trashProjectFile(id: string, path: string): boolean
  openProjectFile(id: string, path: string, how: 'open' | 'show'): boolean

  // export queue, subtitles, fonts
  exportsList(): ExportTask[]
  exportCancel(task: string): void
  exportRetry(task: string): boolean
  exportsClear(): void
  exportVideo(
    id: string,
    kind: 'mp4' | 'fcp',
    cues: unknown[],
    language: NamesLanguage,
    name: string,
  ): QueueAnswer
  subtitlesRead(): Subtitles | null
  subtitlesImport(): SubtitlesImport
  subtitlesClear(): void
  projectFonts(id: string, language: NamesLanguage): ProjectFonts | null
  projectFontSet(id: string, choice: FontChoice | null): boolean
  fontsImport(): { family: string | null; skipped: string[] }

  // effect library
  galleryEffects(names?: NamesLanguage): EffectView[]
  galleryRead(id: string): GalleryRead | null
  gallerySave(id: string, cue: Cue): boolean
  gallerySection(id: string, section: 'special' | 'subtitle'): boolean
  saveElements(effects: string[]): string[]
  galleryCopy(id: string, name?: string): NamedEffect | null
  galleryRename(id: string, name: string): NamedEffect | null
  galleryReveal(id: string): boolean
  galleryRemove(id: string): boolean
  galleryShowOutput(id: string): boolean
  galleryGroupReveal(name: string): boolean
  galleryGroupRename(name: string, next: string): { name: string } | null
  galleryGroupRemove(name: string): boolean
  galleryDownload(id: string): GalleryAnswer
  galleryCancelDownload(id: string): void
  galleryExport(id: string, cue: Cue, kind: 'image' | 'video'): QueueAnswer
  galleryExportMany(ids: string[]): QueueAnswer
  galleryExportSubtitles(id: string, lines: { cue: Cue; at: number }[], name: string): QueueAnswer
  galleryUpload(id: string): QueueAnswer

  // picture finder, agent, tutorial, local AI
  findElements(
    id: string,
    anew: boolean,
    names: NamesLanguage,
    ai: AiPick | null,
  ): ServerAnswer<JsonRecord | FoundElements>
  cancel(id: string): void
  addElement(id: string, styles: string[], names: NamesLanguage): MadeElement | null
  wordElement(id: string, style: string, names: NamesLanguage): boolean
  addWhole(id: string, names: NamesLanguage): MadeElement | null
  addBackground(id: string, names: NamesLanguage): MadeElement | null
  deleteElements(id: string, styles: string[]): string[]
  agentAsks(): CommandAsk[]
  agentAnswer(task: string, allow: boolean): void
  agentRestore(path: string, message: number, turn: string): boolean
  extractVideo(run: string, build: number): { cues: Cue[] | null } | null
  howtoOpen(lang: NamesLanguage): string
  howtoReset(): boolean
  howtoMove(kind: string, on: boolean, lang: NamesLanguage): boolean
  localAi(): LocalAiState | null
  setLocalAi(on: boolean): LocalAiState | null
  localMakeReady(): boolean
  makeEffect(
    id: string,
    style: string,
    title: string,
    names: NamesLanguage,
    words: string,
    ai: AiPick | null,
  ): QueueAnswer
}
export type CallName = keyof CoreCalls

/** What the core pushes. `void` events carry nothing. */
export type Pushes = {
  agentAsks: CommandAsk[]
  webSignedIn: ServerAnswer
  projectFilesChanged: void
  exports: ExportTask[]
  projectsChanged: void
  updateChanged: void
  updateRequired: void
  adminChanged: void
  localAiChanged: void
  effectsChanged: { ids: string[] }
  galleryDownloadProgress: { id: string; progress: number }
  progress: ProgressMessage
}
export type PushName = keyof Pushes

/** A page's id: new for every load, so that a push meant for a page that was reloaded reaches nobody. */
export type PageId = string

/**
 * The core's side of a call. The arguments come from the page and are foreign: the handler checks them before
 * it does anything and answers a plain value for those that fail.
 */
export type Handler<Name extends CallName> = (
  page: PageId,
  ...args: unknown[]
) => ReturnType<CoreCalls[Name]> | Promise<ReturnType<CoreCalls[Name]>>
export type Handlers<Name extends CallName = CallName> = { [N in Name]: Handler<N> }

/** Sends an event to one page, or to every page when none is named. */
export type Push = <Name extends PushName>(name: Name, payload: Pushes[Name], page?: PageId) => void

type Asked = {
  [Name in CallName]: (...args: Parameters<CoreCalls[Name]>) => Promise<ReturnType<CoreCalls[Name]>>
}
type Heard = {
  [Name in PushName as `on${Capitalize<Name>}`]: (listener: (payload: Pushes[Name]) => void) => () => void
}

/** What the page finds as `window.lumaquill`. Dropped files go in as they are; the bridge names their paths. */
export type Bridge = Omit<
  Asked,
  'importVideos' | 'addProjectFiles' | 'pickVideos' | 'run' | 'findSegments' | 'findElements'
> &
  Heard & {
    platform: 'mac' | 'windows'
    /** Present when the window has no title bar, so that the system's window buttons lie over the page's top. */
    buttonsOverPage?: true
    pickVideos(pictures?: boolean): Promise<string[]>
    importVideos(
      hub: Hub,
      files: (string | File)[],
      pictures?: boolean,
    ): Promise<ReturnType<CoreCalls['importVideos']>>
    addProjectFiles(id: string, folder: string, files: File[]): Promise<string[]>
    run(
      id: string,
      names: NamesLanguage,
      ai?: AiPick | null,
      chosen?: ChosenSegment[],
    ): Promise<ReturnType<CoreCalls['run']>>
    findSegments(
      id: string,
      from: number,
      to: number,
      names: NamesLanguage,
      ai?: AiPick | null,
    ): Promise<ReturnType<CoreCalls['findSegments']>>
    findElements(
      id: string,
      anew: boolean,
      names: NamesLanguage,
      ai?: AiPick | null,
    ): Promise<ReturnType<CoreCalls['findElements']>>
    /** The address under which this page can load an address of the ry scheme. */
    ryAddress(address: string): string
  }

const calls: Record<CallName, true> = {
  prefs: true,
  setPrefs: true,
  api: true,
  webSignIn: true,
  webSignInCode: true,
  webSignInCancel: true,
  openAccount: true,
  signOut: true,
  pickVideos: true,
  showFile: true,
  updateStatus: true,
  installUpdate: true,
  checkUpdate: true,
  openUpdateDownload: true,
  sourceUpdateStatus: true,
  runSourceUpdate: true,
  adminPages: true,
  localProjects: true,
  importVideos: true,
  run: true,
  findSegments: true,
  segments: true,
  clearSegments: true,
  videoFacts: true,
  syncedResult: true,
  forget: true,
  renameProject: true,
  revealProject: true,
  projectsRoot: true,
  openProjectsRoot: true,
  moveProjectsRoot: true,
  projectDoc: true,
  saveProjectDoc: true,
  projectFiles: true,
  projectFileText: true,
  saveProjectFile: true,
  addProjectFiles: true,
  duplicateProjectFile: true,
  renameProjectFile: true,
  trashProjectFile: true,
  openProjectFile: true,
  exportsList: true,
  exportCancel: true,
  exportRetry: true,
  exportsClear: true,
  exportVideo: true,
  subtitlesRead: true,
  subtitlesImport: true,
  subtitlesClear: true,
  projectFonts: true,
  projectFontSet: true,
  fontsImport: true,
  galleryEffects: true,
  galleryRead: true,
  gallerySave: true,
  gallerySection: true,
  saveElements: true,
  galleryCopy: true,
  galleryRename: true,
  galleryReveal: true,
  galleryRemove: true,
  galleryShowOutput: true,
  galleryGroupReveal: true,
  galleryGroupRename: true,
  galleryGroupRemove: true,
  galleryDownload: true,
  galleryCancelDownload: true,
  galleryExport: true,
  galleryExportMany: true,
  galleryExportSubtitles: true,
  galleryUpload: true,
  findElements: true,
  cancel: true,
  addElement: true,
  wordElement: true,
  addWhole: true,
  addBackground: true,
  deleteElements: true,
  agentAsks: true,
  agentAnswer: true,
  agentRestore: true,
  extractVideo: true,
  howtoOpen: true,
  howtoReset: true,
  howtoMove: true,
  localAi: true,
  setLocalAi: true,
  localMakeReady: true,
  makeEffect: true,
}
export const callNames = Object.keys(calls) as CallName[]

const pushes: Record<PushName, true> = {
  agentAsks: true,
  webSignedIn: true,
  projectFilesChanged: true,
  exports: true,
  projectsChanged: true,
  updateChanged: true,
  updateRequired: true,
  adminChanged: true,
  localAiChanged: true,
  effectsChanged: true,
  galleryDownloadProgress: true,
  progress: true,
}
export const pushNames = Object.keys(pushes) as PushName[]
