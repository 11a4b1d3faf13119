// The notes and files in a project's folder.

import { call, pushed } from './call'
import type { RenameAnswer } from './projects'

/**
 * `isDirectory` decides which shape an entry has: only a folder has `children`, which nest to any
 * depth, and only a file has `size`. `modifiedAt` is certain for a folder but may be absent for a
 * file, so sorting a mixed list by it needs a fallback.
 */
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

/**
 * Failure comes back as a plain value here: null, false, a `RenameAnswer`, or a list of names that
 * is empty when every file was added.
 */
export const projectFileCalls = {
  projectDoc: call<(id: string) => string | null>(),
  saveProjectDoc: call<(id: string, text: string) => boolean>(),
  projectFiles: call<(id: string) => FolderListing | null>(),
  projectFileText: call<(id: string, path: string) => string | null>(),
  saveProjectFile: call<(id: string, path: string, text: string) => boolean>(),
  /** Answers the names of the files that could not be added. */
  addProjectFiles: call<(id: string, folder: string, files: File[]) => string[]>(),
  duplicateProjectFile: call<(id: string, path: string, name: string) => boolean>(),
  renameProjectFile: call<(id: string, path: string, name: string) => RenameAnswer>(),
  trashProjectFile: call<(id: string, path: string) => boolean>(),
  openProjectFile: call<(id: string, path: string, how: 'open' | 'show') => boolean>(),
}

/**
 * The event does not name a project, so a listener cannot tell from it whose files changed.
 */
export const projectFilePushes = {
  projectFilesChanged: pushed<void>(),
}
