/*
 * Three small items with overlapping tags, search texts and dates run through filtering, counting,
 * sorting and the dropping of tags. Their overlaps make both halves of a filter and the tie-breaks
 * by name show in the results.
 */
import { expect, test } from 'vitest'
import { filterItems, NO_FILTER, NO_FILTERS, sortItems, tagCounts, withoutTags } from './filters'

const item = (title: string, tags: string[], search: string, createdAt = 0) => ({
  title,
  tags,
  search,
  createdAt,
})
const sign = item('Sign', ['cute', 'title'], 'sign glowing neon', 5)
const card = item('Card', ['cute'], 'card neon', 5)
const ring = item('Ring', ['title', 'sale'], 'ring glow', 9)
const items = [sign, card, ring]

// Only Sign has both "neon" and "glow" in its search text, whatever the blanks and capitals of the
// query. Tags are compared exactly, so 'Title' does not find 'title'.
test.each([
  { query: '  Neon   glow ', tags: [], found: [sign] },
  { query: '', tags: ['cute', 'title'], found: [sign] },
  { query: 'ring', tags: ['Title'], found: [] },
  { ...NO_FILTER, found: items },
])('"$query" with $tags', ({ found, ...filter }) => expect(filterItems(items, filter)).toEqual(found))

test('tags by use, then by name; effects by age, then by name', () => {
  expect(tagCounts(items)).toEqual([
    ['cute', 2],
    ['title', 2],
    ['sale', 1],
  ])
  expect(sortItems(items, 'created')).toEqual([ring, card, sign])
  expect(sortItems(items, 'name')).toEqual([card, ring, sign])
})

test('tags can be dropped from every section, the texts stay', () => {
  const filters = { ...NO_FILTERS, special: { query: 'a', tags: ['b'] } }
  expect(withoutTags(filters).special).toEqual({ query: 'a', tags: [] })
  // Checks for the same object, not an equal one.
  expect(withoutTags(NO_FILTERS)).toBe(NO_FILTERS)
})
