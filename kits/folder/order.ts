// The order of a folder's entries, and the view and order that every folder keeps.
import { textOrder } from '../../shared/textOrder'
import type { FolderEntry } from './entries'

export const FOLDER_VIEWS = ['icon', 'list', 'column'] as const
export type FolderView = (typeof FOLDER_VIEWS)[number]

export const FOLDER_SORT_COLUMNS = ['name', 'created', 'modified', 'size', 'kind'] as const
export type FolderSortColumn = (typeof FOLDER_SORT_COLUMNS)[number]
export type FolderSort = { column: FolderSortColumn; ascending: boolean }

/** Newest first. */
export const DEFAULT_FOLDER_SORT: FolderSort = { column: 'created', ascending: false }
const FIRST_ASCENDING = { name: true, created: false, modified: false, size: false, kind: true }

export const nextFolderSort = (sort: FolderSort | null, column: FolderSortColumn): FolderSort => ({
  column,
  ascending: column === sort?.column ? !sort.ascending : FIRST_ASCENDING[column],
})

const byName = textOrder('en', { numeric: true, sensitivity: 'base' })

/** file2 before file10, A.txt before a.txt; never 0 for two different names. */
export function compareNames(left: string, right: string): number {
  const order = byName(left, right)
  if (order !== 0 || left === right) return order
  return left < right ? -1 : 1
}

/** One level in order. Folders take their place among the files by the column's value. */
export function folderSorted(
  entries: readonly FolderEntry[],
  sort: FolderSort | null,
  kind: (entry: FolderEntry) => string,
): readonly FolderEntry[] {
  if (!sort) return entries
  const { column, ascending } = sort
  const turn = ascending ? 1 : -1
  const byColumn: Record<FolderSortColumn, (left: FolderEntry, right: FolderEntry) => number> = {
    name: () => 0,
    created: (left, right) => (left.createdAt ?? -1) - (right.createdAt ?? -1),
    modified: (left, right) => (left.modifiedAt ?? -1) - (right.modifiedAt ?? -1),
    size: (left, right) => sizeOf(left) - sizeOf(right),
    kind: (left, right) => compareNames(kind(left), kind(right)),
  }
  const difference = byColumn[column]
  return [...entries].sort((left, right) => {
    const names = () => compareNames(left.name, right.name) * (column === 'name' ? turn : 1)
    return difference(left, right) * turn || names()
  })
}
const sizeOf = ({ isDirectory, size }: FolderEntry) => (isDirectory ? -1 : (size ?? -1))

/** The same for every level of the tree. */
export const treeSorted = (
  entries: readonly FolderEntry[],
  sort: FolderSort | null,
  kind: (entry: FolderEntry) => string,
): readonly FolderEntry[] =>
  folderSorted(entries, sort, kind).map(entry =>
    entry.children ? { ...entry, children: treeSorted(entry.children, sort, kind) } : entry,
  )

// Members may have these from earlier versions: the names stay.
export const VIEW_KEY = 'tarnwick.folder-explorer.view'
export const SORT_KEY = 'tarnwick.folder-explorer.sort'

export function readView(): FolderView {
  const kept = read(VIEW_KEY)
  return FOLDER_VIEWS.find(view => view === kept) ?? 'icon'
}

export function readSort(): FolderSort {
  try {
    const { column, ascending } = JSON.parse(read(SORT_KEY) ?? 'null') as Partial<FolderSort>
    const known = FOLDER_SORT_COLUMNS.find(name => name === column)
    return known && typeof ascending === 'boolean' ? { column: known, ascending } : DEFAULT_FOLDER_SORT
  } catch {
    return DEFAULT_FOLDER_SORT // nothing was kept, or nothing that can be read
  }
}

export const saveView = (view: FolderView) => save(VIEW_KEY, view)
export const saveSort = ({ column, ascending }: FolderSort) =>
  save(SORT_KEY, JSON.stringify({ column, ascending }))

function read(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null // the page may not store anything
  }
}
function save(key: string, text: string) {
  try {
    localStorage.setItem(key, text)
  } catch {
    // the next explorer begins as usual
  }
}
