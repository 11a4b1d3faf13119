// What is being dragged, and what becomes of it.
import type { ImportAnswer } from '../../../../bridge/projects'
import type { HubTab } from '../../state/appState'
import type { Strings } from '../../words/tables'
import { importVideos } from './finderCalls'

export const holdsFiles = (transfer: DataTransfer | null) => transfer?.types.includes('Files') === true

/** Null for dragged texts and links. Folders tell no type and count as holding videos. */
export function kindOf({
  dataTransfer,
}: Pick<globalThis.DragEvent, 'dataTransfer'>): 'picture' | 'video' | null {
  const files = [...(dataTransfer?.items ?? [])].filter(({ kind }) => kind === 'file')
  if (files.length === 0) return null
  return files.every(({ type }) => type.startsWith('image/')) ? 'picture' : 'video'
}

export const importFor = (tool: HubTab, files: (string | File)[]) =>
  importVideos(tool === 'add' ? 'add' : 'get', files, tool === 'pic')

/** Why files became no project; nothing when all did. */
export function skippedText(t: Strings, tool: HubTab, { skipped, isFolderClosed }: ImportAnswer): string {
  if (skipped.length === 0) return ''
  const names = skipped.join(', ')
  if (isFolderClosed) return t.folderClosed(names)
  return (tool === 'pic' ? t.pic : t).skipped(names)
}
