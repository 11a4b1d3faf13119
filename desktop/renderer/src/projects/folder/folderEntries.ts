import { type FolderEntry, folderKind } from '../../../../../kits/folder/entries'
import type { FolderEntry as ListedEntry } from '../../../../bridge/projectFiles'

/** Pictures and films come with their address, which changes with the file so that a changed one is drawn anew. */
export const entriesOf = (id: string, entries: readonly ListedEntry[]): FolderEntry[] =>
  entries.map(entry => {
    if (entry.isDirectory) return { ...entry, children: entriesOf(id, entry.children) }
    const kind = folderKind(entry)
    if (kind !== 'image' && kind !== 'video') return entry
    const path = [id, ...entry.path.split('/')].map(encodeURIComponent).join('/')
    const url = `ry://project-file/${path}?v=${entry.modifiedAt ?? 0}`
    return { ...entry, url, ...(kind === 'image' && { thumbnail: url }) }
  })
