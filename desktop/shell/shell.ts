// The only door to the desktop. The core asks for what stands here and never which way it is provided: windows,
// offscreen pages and the ry scheme come from a browser engine, the rest from the operating system. Tests of the
// core pass a small fake of the few members they need.

import type { CallName, PageId, Push } from '../bridge/contract'

export type KnownFolder = 'home' | 'videos' | 'downloads' | 'appData' | 'logs'

export type Shell = {
  /** The copy that runs: its version, whether it is packaged, and the folder of its own files. */
  readonly app: { version: string; packaged: boolean; name: string; dir: string }
  folder(name: KnownFolder): string
  /** The member's languages as the system names them, the preferred one first. */
  languages(): string[]

  lifeCycle: LifeCycle
  windows: Windows
  bridge: BridgeDoor
  scheme: Scheme
  dialogs: Dialogs
  files: FileDoor
  secrets: Secrets
  copy: OwnCopy

  openOffscreen(options: OffscreenOptions): Promise<OffscreenPage>
  startWorker(options: WorkerOptions): Worker
  /** Absent where the system has none; a click brings `onClick`. */
  notify(notice: { title: string; body: string; onClick: () => void }): void
  openInBrowser(address: string): Promise<boolean>
  setMenu(menu: AppMenu): void
  setTheme(theme: 'system' | 'light' | 'dark'): void
  isDark(): boolean
  /** Each subscription answers the way to end it, here and below. */
  onThemeChange(listener: () => void): () => void
}

export type LifeCycle = {
  /**
   * Takes the single-instance lock of a user-data folder. False: another copy runs and was handed this copy's
   * arguments.
   */
  claim(userDataDir: string, args: string[]): Promise<boolean>
  onSecondStart(listener: (args: string[]) => void): () => void
  registerLinkScheme(scheme: string): void
  /** A link opened while the application runs (the Mac hands it over this way). */
  onOpenLink(listener: (link: string) => void): () => void
  onAllWindowsClosed(listener: () => void): () => void
  /** Hooks run one after another before the process ends, bridge calls that were accepted are waited for. */
  onQuit(hook: () => void | Promise<void>): () => void
  quit(): Promise<void>
  /** Ends the application and starts it again, as the copy that is installed then. */
  restart(): Promise<void>
}

/** What the application adds to the menu that the system gives every application. */
export type AppMenu = { lang(): 'en' | 'zh'; items(): MenuItem[] }
/** An item without `choose` only tells something. */
export type MenuItem = { label: string; choose?: () => unknown }

/** The installed copy that runs, and the one that is to follow it. */
export type OwnCopy = {
  /** False where another copy can only be installed by hand. */
  canBeReplaced(): boolean
  /** Whether the maker signed this copy, as far as the system knows such signatures. */
  isSigned(): Promise<boolean>
  /**
   * `fill` puts the next copy into an empty folder. It counts once that is done and the system finds it whole; until
   * then the one that was prepared before does.
   */
  prepare(fill: (dir: string) => Promise<void>): Promise<void>
  /** Installs what was prepared, whole or not at all. The running copy works on until it ends. */
  replace(): Promise<void>
  /** Removes what an earlier start prepared, whole or half, and did not install before it ended. */
  clearLeft(): Promise<void>
}

export type WindowOptions = {
  title: string
  widthPx: number
  heightPx: number
  minWidthPx: number
  minHeightPx: number
  /** As #rrggbb; stands until the page is drawn. */
  backgroundColor: () => string
  /** Kept however often the page changes its own. */
  heldTitle?: string
  /** The folder of the built page, or the address of a page server during development. */
  page: { dir: string } | { address: string }
}
export type ShellWindow = {
  readonly id: string
  /** Restores a minimised window and brings it to the front. */
  comeForward(): void
  isFocused(): boolean
  onClosed(listener: () => void): () => void
  close(): Promise<void>
}
export type Windows = {
  open(options: WindowOptions): Promise<ShellWindow>
  all(): ShellWindow[]
  focused(): ShellWindow | null
  ofPage(page: PageId): ShellWindow | null
}

/** Calls, answers and pushes travel on one ordered channel. */
export type BridgeDoor = {
  answer(name: CallName, handler: (page: PageId, ...args: unknown[]) => unknown): void
  push: Push
}

export type RyRequest = {
  host: string
  /** Still encoded, beginning with "/". */
  path: string
  query: string
  range: string | null
  /** Aborted when the page drops the request. */
  signal: AbortSignal
}
export type RyBody = string | Uint8Array | { file: string; start: number /** Inclusive. */; end: number }
export type RyAnswer = { status: number; headers: Record<string, string>; body: RyBody }
export type RyHandler = (request: RyRequest) => RyAnswer | Promise<RyAnswer>
export type Scheme = {
  /** Answers the ry addresses of the windows and of offscreen pages without a session of their own. */
  serve(handler: RyHandler): void
}

export type OffscreenOptions = {
  /** The page's layout size in CSS pixels. */
  widthPx: number
  heightPx: number
  /** Device pixels for each CSS pixel. */
  density: number
  /**
   * A session of the page's own: its ry addresses are answered by this, and every other request fails but data:
   * and blob:. Without it the page reads the scheme as the windows do.
   */
  serve?: RyHandler
}
export type RgbaImage = { width: number; height: number; data: Uint8Array }
/** Device pixels counted from the top left. */
export type PixelClip = { x: number; y: number; width: number; height: number }
export type FontUse = {
  /** The text directly inside one element, in document order. */
  text: string
  /** The element's computed font-family, as one text. */
  asked: string
  faces: { family: string; postscript: string; custom: boolean; glyphs: number }[]
}
/** What code in an offscreen page threw. Effects may throw any text, so it stands in no log. */
export class PageError extends Error {}

export type SocketListener = (message: Buffer) => void

export type OffscreenPage = {
  /** Resolves once the page and what it names are loaded; fails with the engine's error. Takes ry addresses. */
  load(address: string): Promise<void>
  /** Runs an expression in the page; a promise is awaited, an error thrown there fails the call as a `PageError`. */
  evaluate(code: string): Promise<unknown>
  resize(size: { widthPx: number; heightPx: number }): Promise<void>
  /**
   * Answers an address, to be read from the page's own, to which its code can open a socket: for the bytes that
   * `evaluate` cannot answer.
   */
  listen(listener: SocketListener): string
  /** A transparent page stays transparent. A smaller scale gives fewer pixels, much sooner. */
  captureRgba(clip?: PixelClip, scale?: number): Promise<RgbaImage>
  capturePng(clip?: PixelClip): Promise<Buffer>
  fontsUsed(): Promise<FontUse[]>
  /** The page ended by itself, by a crash for example. Calls under way fail then. */
  onGone(listener: () => void): () => void
  /** Works on a page in an endless loop too. Closing twice is harmless. */
  close(): Promise<void>
}

export type WorkerOptions = {
  /** As process lists show it. */
  name: string
  /** The entry among the core's built files, without an ending: "transcribe". */
  entry: string
}
export type Worker = {
  /** Plain values; byte arrays arrive as byte arrays. */
  send(message: unknown): void
  onMessage(listener: (message: unknown) => void): () => void
  /** Called once, with null for a worker that a signal ended. */
  onExit(listener: (exitCode: number | null) => void): () => void
  /** Ends the worker with everything it started. */
  kill(): void
}

export type FileFilter = { name: string; extensions: string[] }
export type OpenDialog = {
  window: ShellWindow | null
  kinds: 'files' | 'folders' | 'files-and-folders'
  many: boolean
  filters?: FileFilter[]
  startDir?: string
}
export type MessageBox = {
  window: ShellWindow | null
  message: string
  detail?: string
  buttons: string[]
  /** The button that Enter presses, and the one that closing the box stands for. */
  defaultButton: number
  cancelButton: number
}
export type Dialogs = {
  /** The chosen paths; none when the member cancelled. */
  open(dialog: OpenDialog): Promise<string[]>
  /** The index of the pressed button. */
  message(box: MessageBox): Promise<number>
}

export type FileDoor = {
  /** Resolves once the item lies in the system's trash; fails when it could not be moved there. */
  trash(path: string): Promise<void>
  /** Opens a file in its application or a folder in the file manager. False when the system reported an error. */
  open(path: string): Promise<boolean>
  /** Shows the item selected in the file manager. */
  reveal(path: string): Promise<boolean>
}

/** The operating system's encryption of small secrets. */
export type Secrets = {
  available(): boolean
  encrypt(text: string): Buffer
  /** Fails for bytes that this user on this computer did not encrypt. */
  decrypt(bytes: Buffer): string
}
