import type { FolderEntry } from '../../../../bridge/projectFiles'

export type ShownEntry = FolderEntry & { thumbnail?: string; url?: string; children?: ShownEntry[] }

const IMAGE = /\.(png|jpe?g|gif|webp|svg|bmp|heic|avif|ico)$/i

/** Pictures come with their address, which changes with the file so that a changed one is drawn anew. */
export const entriesOf = (id: string, entries: FolderEntry[]): ShownEntry[] =>
  entries.map(entry => {
    if (entry.isDirectory) return { ...entry, children: entriesOf(id, entry.children) }
    if (!IMAGE.test(entry.name)) return entry
    const path = [id, ...entry.path.split('/')].map(encodeURIComponent).join('/')
    const url = `ry://project-file/${path}?v=${entry.modifiedAt ?? 0}`
    return { ...entry, thumbnail: url, url }
  })

/** Changes whenever any of the files does. */
export const revisionOf = (entries: FolderEntry[]): string =>
  entries
    .map(entry => {
      const size = entry.isDirectory ? '' : entry.size
      return `${entry.path}:${entry.modifiedAt ?? 0}:${size}|${entry.isDirectory ? revisionOf(entry.children) : ''}`
    })
    .join('')
