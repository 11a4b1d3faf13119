// A folder as a tree of entries: what kind each is, what a filter or a search leaves of it, and the rows and columns
// that it shows as. Nothing here changes an entry or a list that it is given.

export type FolderEntry = {
  name: string
  /** From the browsed folder, parts joined by "/". Every lookup and selection goes by it. */
  path: string
  isDirectory: boolean
  children?: readonly FolderEntry[]
  size?: number
  /** Milliseconds since 1970. */
  createdAt?: number
  modifiedAt?: number
  /** The address of a picture that stands for the entry. */
  thumbnail?: string
  /** The address of the file itself. */
  url?: string
  /** A few words about it. */
  note?: string
}
type Entries = readonly FolderEntry[]

const KINDS = [
  ['html', /\.html?$/i],
  ['pdf', /\.pdf$/i],
  ['image', /\.(png|jpe?g|gif|webp|svg|bmp|heic|avif|ico)$/i],
  ['video', /\.(mp4|m4v|mov|webm|mkv)$/i],
  ['word', /\.(docx?|rtf|odt|pages)$/i],
  ['slides', /\.(pptx?|key|odp)$/i],
  ['markdown', /\.(md|markdown)$/i],
] as const
export type FileKind = (typeof KINDS)[number][0] | 'other'
export const fileKind = (name: string): FileKind =>
  KINDS.find(([, ending]) => ending.test(name))?.[0] ?? 'other'

export type FolderKind = 'folder' | 'image' | 'video' | 'markdown' | 'file'
export function folderKind({ name, isDirectory }: Pick<FolderEntry, 'name' | 'isDirectory'>): FolderKind {
  if (isDirectory) return 'folder'
  const kind = fileKind(name)
  if (kind === 'image' || kind === 'video' || kind === 'markdown') return kind
  return /\.mdx$/i.test(name) ? 'markdown' : 'file'
}

/** "PNG"; empty for README and .env. */
export function folderExtension(name: string): string {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot + 1).toUpperCase() : ''
}

export const FOLDER_FILTERS = ['all', 'image', 'video', 'document'] as const
export type FolderFilter = (typeof FOLDER_FILTERS)[number]
const DOCUMENT = /\.(md|markdown|mdx|txt|rtf|pdf|docx?|pages|pptx?|key|xlsx?|numbers|csv|json|html?)$/i

export function folderFilterMatches(entry: FolderEntry, filter: FolderFilter): boolean {
  if (filter === 'all') return true
  if (entry.isDirectory) return false
  return filter === 'document' ? DOCUMENT.test(entry.name) : folderKind(entry) === filter
}

/** Folders stay only with something of the kind in them. */
export function folderFiltered(entries: Entries, filter: FolderFilter): Entries {
  if (filter === 'all') return entries
  return entries.flatMap(entry => {
    if (!entry.isDirectory) return folderFilterMatches(entry, filter) ? [entry] : []
    const children = folderFiltered(entry.children ?? [], filter)
    return children.length > 0 ? [{ ...entry, children }] : []
  })
}

export function findFolderEntry(entries: Entries, path: string | null | undefined): FolderEntry | null {
  if (!path) return null
  let level = entries
  let found: FolderEntry | undefined
  for (let end = path.indexOf('/'); ; end = path.indexOf('/', end + 1)) {
    const part = end < 0 ? path : path.slice(0, end)
    found = level.find(entry => entry.path === part)
    if (!found || end < 0) return found ?? null
    level = found.children ?? []
  }
}

/** What lies in a folder; null where no folder has this path. The empty path is the top. */
export function folderChildren(entries: Entries, path: string): Entries | null {
  if (path === '') return entries
  const folder = findFolderEntry(entries, path)
  return folder?.isDirectory ? (folder.children ?? []) : null
}

export const folderParent = (path: string) => path.slice(0, Math.max(path.lastIndexOf('/'), 0))
export const folderName = (path: string, rootName: string) =>
  path === '' ? rootName : path.slice(path.lastIndexOf('/') + 1)

/** From the top down to the parent: '', 'a' and 'a/b' for 'a/b/c'. */
export function folderAncestors(path: string): string[] {
  if (path === '') return []
  const parts = path.split('/')
  return parts.map((_, count) => parts.slice(0, count).join('/'))
}

/** Names from a Mac may hold an "é" as two signs; nobody types it so. */
const comparable = (text: string) => text.normalize().toLowerCase()

/** Every entry of the tree whose name holds the words, folders first. */
export function folderMatches(entries: Entries, query: string): FolderEntry[] {
  const needle = comparable(query.trim())
  if (!needle) return []
  const folders: FolderEntry[] = []
  const files: FolderEntry[] = []
  const walk = (level: Entries) => {
    for (const entry of level) {
      if (comparable(entry.name).includes(needle)) (entry.isDirectory ? folders : files).push(entry)
      if (entry.children) walk(entry.children)
    }
  }
  walk(entries)
  return [...folders, ...files]
}

export type FolderRow = { entry: FolderEntry; depth: number }

/** The lines of a list in which some folders are open. `arrange` puts one level into its order. */
export function folderRows(
  items: Entries,
  expanded: ReadonlySet<string>,
  arrange: (level: Entries) => Entries = level => level,
): FolderRow[] {
  const rows: FolderRow[] = []
  const add = (level: Entries, depth: number) => {
    for (const entry of arrange(level)) {
      rows.push({ entry, depth })
      if (entry.isDirectory && expanded.has(entry.path)) add(entry.children ?? [], depth + 1)
    }
  }
  add(items, 0)
  return rows
}

/** The folders that the column view shows side by side: from the shown one to the selection. */
export function folderColumns(entries: Entries, location: string, selected: string | null): string[] {
  const prefix = location && `${location}/`
  if (!selected || selected === location || !selected.startsWith(prefix)) return [location]
  const between = folderAncestors(selected.slice(prefix.length))
    .slice(1)
    .map(path => prefix + path)
  return [location, ...between, ...(findFolderEntry(entries, selected)?.isDirectory ? [selected] : [])]
}

const UNITS = ['KB', 'MB', 'GB', 'TB']
export function formatFolderSize(bytes: number): string {
  if (bytes < 1000) return `${bytes} B`
  let value = bytes / 1000
  let unit = 0
  while (value >= 1000 && unit < UNITS.length - 1) {
    value /= 1000
    unit++
  }
  return `${value >= 100 ? Math.round(value) : Math.round(value * 10) / 10} ${UNITS[unit]}`
}
