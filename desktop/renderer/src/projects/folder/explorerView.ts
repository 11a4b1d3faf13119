// What the three views of a folder are given.
import type { MouseEvent } from 'react'
import type { FolderEntry } from '../../../../../kits/folder/entries'
import { aiItemAttrs } from '../../lib/aiItem'
import type { ItemActions } from './ItemMenu'

/** The texts of an entry. */
export type EntryFacts = {
  kind: (entry: FolderEntry) => string
  modified: (entry: FolderEntry) => string
  created: (entry: FolderEntry) => string
  size: (entry: FolderEntry) => string
}

export type ExplorerView = {
  picked: ReadonlySet<string>
  selected: string | null
  /** The folder's place on this computer. */
  root: string | null
  /** The handlers and marks of the element that stands for the entry; the same ones at every call. */
  itemProps: (entry: FolderEntry) => object
  /** A click beside every entry. */
  onBlank: (event: MouseEvent) => void
  actionsOf: (entry: FolderEntry) => ItemActions
  facts: EntryFacts
}

export const SELECTED = 'bg-brand/15'
export const ITEM_FOCUS =
  'outline-none focus-visible:ring-2 focus-visible:ring-ring/50 focus-visible:ring-inset'

/** Marks the element as standing for a file or folder, and as selected. */
export const entryMarks = (
  { path, name, isDirectory }: FolderEntry,
  root: string | null,
  isPicked: boolean,
) => ({
  'data-selected': isPicked ? '' : undefined,
  tabIndex: isPicked ? 0 : -1,
  ...(root && aiItemAttrs({ path: `${root}/${path}${isDirectory ? '/' : ''}`, label: name })),
})
