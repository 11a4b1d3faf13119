// Which effects each section shows, in Explore and in My Effects.
import type { AppState } from '../state/appState'
import { collectionItems, type GalleryItem, itemsOf, sectionOf } from './items'
import type { GalleryStore } from './store'

export type SectionChoice = AppState['section']

export function listsOf(
  web: boolean,
  store: Pick<GalleryStore, 'server' | 'installed' | 'hidden'>,
): Record<SectionChoice, GalleryItem[]> {
  const everything = itemsOf(store)
  const inSection = (section: SectionChoice): GalleryItem[] => {
    // My Effects goes by the section of the item itself, Explore by that of the server's entry.
    if (!web) return everything.filter(item => item.installed && item.section === section)
    const offered = store.server.filter(effect => sectionOf(effect.section) === section)
    const createdAt = new Map(offered.map(effect => [effect.id, effect.createdAt]))
    // Follows the server's order and leaves out entries that have no item, such as hidden ones.
    return collectionItems(everything, offered).map(item => {
      const onServer = createdAt.get(item.id)
      // An installed effect is dated by the server here, so that sorting by age compares like with
      // like. It is a copy because the item itself is shared with My Effects, where the local date
      // counts. A server date of 0 means none and changes nothing.
      return item.installed && onServer ? { ...item, createdAt: onServer } : item
    })
  }
  const special = inSection('special')
  const subtitle = inSection('subtitle')
  return { all: [...special, ...subtitle], special, subtitle }
}
