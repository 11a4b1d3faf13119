// The words of the folder browser.
import { type FolderEntry, folderExtension, folderKind } from '../../../../../kits/folder/entries'
import type { Strings } from '../../words/tables'

/** The browser's own words hold places for values: “{{name}}” is gone. */
export const filled = (text: string, values: Record<string, string>) =>
  text.replace(/\{\{(\w+)\}\}/g, (_, name: string) => values[name] ?? '')

export function kindLabel(words: Strings['folder'], entry: FolderEntry): string {
  const ext = folderExtension(entry.name)
  switch (folderKind(entry)) {
    case 'folder':
      return words.kindFolder
    case 'markdown':
      return words.kindMarkdown
    case 'image':
      return filled(words.kindImage, { ext })
    case 'video':
      return filled(words.kindVideo, { ext })
    case 'file':
      return ext ? filled(words.kindFile, { ext }) : words.kindDocument
  }
}
