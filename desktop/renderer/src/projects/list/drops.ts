// What is being dragged, and what becomes of it.
import type { Hub } from '../../../../../shared/server/projects'
import type { ImportAnswer } from '../../../../bridge/projects'
import { type HubTab, setState } from '../../state/appState'
import { bridge } from '../../state/bridge'
import { getProjects, setProjects } from '../../state/projects'
import type { Strings } from '../../words/tables'
import { dropLoadsUnderWay, localFactsOf, reloadProjects, waitingRow } from './loadProjects'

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

/** Brings media in and opens the first new project. */
export async function importVideos(hub: Hub, files: (string | File)[], pictures = false) {
  const answer = await bridge().importVideos(hub, files, pictures)
  const ids = answer.added.map(({ id }) => id)
  if (ids[0]) {
    const facts = await bridge().localProjects()
    dropLoadsUnderWay()
    setProjects(({ projects, local }) => {
      const listed = new Set(projects.map(({ id }) => id))
      const waiting = ids.flatMap(id => {
        const pending = facts[id]?.pending
        return pending && !listed.has(id) ? { ...waitingRow(id, pending), hub } : []
      })
      const imported = ids.map(id => [id, localFactsOf(facts, id)])
      return { projects: [...projects, ...waiting], local: { ...local, ...Object.fromEntries(imported) } }
    })
    // The server may know it by now: then only its list has the row.
    if (!getProjects().projects.some(({ id }) => id === ids[0])) await reloadProjects()
    setState({ tab: 'project', project: ids[0], projectView: 'editor', hub })
  }
  void reloadProjects()
  return answer
}

/** Why files became no project; nothing when all did. */
export function skippedText(t: Strings, tool: HubTab, { skipped, isFolderClosed }: ImportAnswer): string {
  if (skipped.length === 0) return ''
  const names = skipped.join(', ')
  if (isFolderClosed) return t.folderClosed(names)
  const words = tool === 'pic' ? t.pic : t
  return words.unreadable(words.skipped(names))
}
