import type { KnownFolder, OpenDialog } from '../shell'

/** What differs between operating systems, a file for each. */
export type System = {
  folder(name: KnownFolder, appName: string): string
  languages(): string[]
  isDark(): boolean
  trash(path: string): Promise<void>
  /** A file in its application, a folder in the file manager, a web address in the browser. */
  open(target: string): Promise<boolean>
  reveal(path: string): Promise<boolean>
  /** The system's own file dialog; null where it has none, the page then asks. */
  choosePaths(dialog: Omit<OpenDialog, 'window'>): Promise<string[]> | null
  /** A message over everything, for when there is no page. Answers once it is closed. */
  alert(text: string): Promise<unknown>
  /** A key that only this user on this computer can read. One that was damaged is made anew. */
  secretKey(userDataDir: string): Buffer | Promise<Buffer>
  registerLinkScheme(scheme: string, appName: string, command: string[]): void
  /** Null where only an installer may replace the application. */
  copies: Copies | null
}

/** How the system keeps installed applications. A copy's home is what the member would move or delete to move it. */
export type Copies = {
  /** The home of the copy that runs, when another can take its place. */
  home(): string | null
  isSigned(home: string): Promise<boolean>
  /** Where the next copy is put together: on the same disk. */
  nextHome(home: string): string
  /** Whoever starts the application meanwhile gets one of the two copies, whole. */
  replace(home: string, nextHome: string): Promise<void>
}
