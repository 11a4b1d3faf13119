/*
 * Works out from the app's state which project or pack the chat is about, and gives null when
 * there is none. The hooks all run before the first return, because React needs the same ones on
 * every render; after that the tab decides whether the open project or the pack viewed in the
 * gallery counts.
 */
import { type ChatScope, packScope, projectScope } from '../chat/scopes'
import { itemOf } from '../gallery/items'
import { useGallery } from '../gallery/store'
import { useStore } from '../state/appState'
import { useProject } from '../state/projects'

/** What the member has open, as far as one can talk about it. */
export function useScope(): ChatScope | null {
  const tab = useStore(state => state.tab)
  const project = useProject(useStore(state => state.project))
  const gallery = useGallery()
  if (tab === 'project') return project && projectScope(project)
  if (tab !== 'explore' && tab !== 'mine') return null
  const item = gallery.view && itemOf(gallery, gallery.view.pack)
  return item ? packScope(item, gallery.view!.cls) : null
}
