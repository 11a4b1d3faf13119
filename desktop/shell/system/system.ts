import type { KnownFolder, OpenDialog } from '../shell'
import { linux } from './linux'
import { mac } from './mac'
import { windows } from './windows'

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
  /** A key that only this user on this computer can read. */
  secretKey(userDataDir: string): Buffer
  registerLinkScheme(scheme: string, appName: string, command: string[]): void
}

export const system: System =
  process.platform === 'darwin' ? mac : process.platform === 'win32' ? windows : linux
