// Which effects of a section are shown, and in what order.
import { compareTexts, type GalleryItem } from './items'

export type GalleryFilter = { query: string; tags: string[] }
export type GalleryFilters = Record<'all' | 'special' | 'subtitle', GalleryFilter>

export const NO_FILTER: GalleryFilter = { query: '', tags: [] }
/**
 * All three sections share one NO_FILTER object, so a filter has to be replaced and not changed in
 * place.
 */
export const NO_FILTERS: GalleryFilters = { all: NO_FILTER, special: NO_FILTER, subtitle: NO_FILTER }

export function filterItems<Item extends Pick<GalleryItem, 'tags' | 'search'>>(
  items: readonly Item[],
  { query, tags }: GalleryFilter,
): Item[] {
  // A blank query leaves no words, and `every` holds for an empty list, so all items pass. Only
  // the query is lowered here; `search` must already be in lower case.
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  return items.filter(
    item => tags.every(tag => item.tags.includes(tag)) && words.every(word => item.search.includes(word)),
  )
}

/** The most used first. */
export function tagCounts(items: readonly Pick<GalleryItem, 'tags'>[]): [tag: string, count: number][] {
  const counts = new Map<string, number>()
  for (const tag of items.flatMap(({ tags }) => tags)) counts.set(tag, (counts.get(tag) ?? 0) + 1)
  return [...counts].sort((a, b) => b[1] - a[1] || compareTexts(a[0], b[0]))
}

export function sortItems<Item extends Pick<GalleryItem, 'title' | 'createdAt'>>(
  items: readonly Item[],
  sort: 'name' | 'created',
): Item[] {
  // Sorts a copy, since `sort` would reorder the caller's list. Equal dates give 0, which hands
  // the decision to the title: 9, 5, 5 puts Ring first, then Card before Sign.
  return [...items].sort(
    (a, b) => (sort === 'created' ? b.createdAt - a.createdAt : 0) || compareTexts(a.title, b.title),
  )
}

export function withoutTags(filters: GalleryFilters): GalleryFilters {
  // With no tags to drop the caller gets its own object back, so a comparison by identity sees no
  // change.
  if (Object.values(filters).every(({ tags }) => tags.length === 0)) return filters
  const { all, special, subtitle } = filters
  const bare = ({ query }: GalleryFilter): GalleryFilter => ({ query, tags: [] })
  return { all: bare(all), special: bare(special), subtitle: bare(subtitle) }
}
