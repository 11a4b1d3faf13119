// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { nextCopyFileName } from './copyNames'
import {
  type FolderEntry,
  folderColumns,
  folderFiltered,
  folderKind,
  folderMatches,
  folderRows,
  formatFolderSize,
} from './entries'
import { type FolderSort, folderSorted, readSort, SORT_KEY } from './order'
import { selectionAfter, selectionOf } from './selection'

const file = (path: string, more: Partial<FolderEntry> = {}): FolderEntry => ({
  name: path.split('/').at(-1)!,
  path,
  isDirectory: false,
  ...more,
})
const folder = (path: string, ...children: FolderEntry[]): FolderEntry => ({
  ...file(path),
  isDirectory: true,
  children,
})
/**
 * Paths are spelled out from the top because lookups compare the whole path at each level, not the
 * name.
 */
const tree = [
  folder('a', folder('a/b', file('a/b/cat.png'), file('a/b/notes.md')), folder('a/empty')),
  file('Cat.mov'),
]
const paths = (entries: readonly FolderEntry[]) => entries.map(({ path }) => path)

// The first case expects runs of digits to count as numbers, file2 before file10, and case or
// accents to decide only between names otherwise equal.
test.each<{ sort: FolderSort; names: string[]; sorted: string[] }>([
  {
    sort: { column: 'name', ascending: true },
    names: ['file10', 'b', 'a.txt', 'file2', 'A.txt', 'é.md', 'e.md'],
    sorted: ['A.txt', 'a.txt', 'b', 'e.md', 'é.md', 'file2', 'file10'],
  },
  // Equal values stand by name, ascending in both directions.
  { sort: { column: 'size', ascending: false }, names: ['b', 'a', 'c'], sorted: ['a', 'b', 'c'] },
  { sort: { column: 'name', ascending: false }, names: ['b', 'a', 'c'], sorted: ['c', 'b', 'a'] },
])('sorts by $sort.column', ({ sort, names, sorted }) => {
  expect(
    paths(
      folderSorted(
        names.map(name => file(name)),
        sort,
        () => '',
      ),
    ),
  ).toEqual(sorted)
})

test('a folder counts as the smallest size', () => {
  // The folder has no size and stands first here, so it must move behind even the file of 0 bytes.
  const entries = [folder('f'), file('small', { size: 0 }), file('big', { size: 9 })]
  expect(paths(folderSorted(entries, { column: 'size', ascending: false }, () => ''))).toEqual([
    'big',
    'small',
    'f',
  ])
})

test('filter, search, rows and columns of a tree', () => {
  // notes.md, Cat.mov and the folder left empty fall away; cat.png shows only because both folders
  // above it are open.
  expect(
    folderRows(folderFiltered(tree, 'image'), new Set(['a', 'a/b'])).map(({ entry }) => entry.path),
  ).toEqual(['a', 'a/b', 'a/b/cat.png'])
  expect(paths(folderMatches(tree, ' CAT '))).toEqual(['a/b/cat.png', 'Cat.mov'])
  // Names are searched, not paths: "a/b" is called "b" and does not match.
  expect(paths(folderMatches(tree, 'a'))).toEqual(['a', 'a/b/cat.png', 'Cat.mov'])
  // A selected file opens no column of its own, only the folders between it and the shown one; a
  // selected folder, as in the next line, adds itself.
  expect(folderColumns(tree, 'a', 'a/b/cat.png')).toEqual(['a', 'a/b'])
  expect(folderColumns(tree, '', 'a/b')).toEqual(['', 'a', 'a/b'])
  expect(folderColumns(tree, '', 'Cat.mov')).toEqual([''])
  expect(folderKind(file('x.MDX'))).toBe('markdown')
})

// Units step by 1000, so 1536 is 1.536 KB. The unit is chosen before rounding: 999,999 stays at
// 999.999 KB and then rounds to 1000. TB is the last unit, however large the value.
test.each([
  [999, '999 B'],
  [1536, '1.5 KB'],
  [250_000, '250 KB'],
  [999_999, '1000 KB'],
  [5e15, '5000 TB'],
])('%d bytes are %s', (bytes, text) => expect(formatFolderSize(bytes)).toBe(text))

// Taken names are compared without case, while the copy keeps the original's own ending. Digits at
// the end count up and keep their width, 009 to 010, growing only when they must. A leading dot
// begins no ending, and a folder has none, so "Shots 1.2" counts its 2.
test.each([
  ['Plan.md', false, ['Plan.md', 'plan 2.md'], 'Plan 3.md'],
  ['photo.JPG', false, ['photo.JPG', 'photo 2.jpg'], 'photo 3.JPG'],
  ['img999.png', false, ['img999.png'], 'img1000.png'],
  ['img009.png', false, [], 'img010.png'],
  ['.env', false, ['.env'], '.env 2'],
  ['Shots 1.2', true, [], 'Shots 1.3'],
])('a copy of %s', (name, isDirectory, taken, copy) =>
  expect(nextCopyFileName(name, isDirectory, taken)).toBe(copy),
)

test('ranges begin at the last entry that was clicked alone or added', () => {
  const order = () => ['a', 'b', 'c', 'd']
  const more = { more: true, range: false }
  const range = { more: false, range: true }
  const two = selectionAfter(selectionOf('a'), 'c', more, order)
  expect([...two.picked]).toEqual(['a', 'c'])
  // Adding "c" moved the start of the range there, so the range to "d" leaves "a" out.
  const three = selectionAfter(two, 'd', range, order)
  expect([three.selected, ...three.picked]).toEqual(['c', 'c', 'd'])
  // An empty path must give back the very same object, which toBe checks by identity.
  expect(selectionAfter(three, '', more, order)).toBe(three)
  expect([...selectionAfter(selectionOf(null), 'b', range, order).picked]).toEqual(['b'])
})

test('a kept order that makes no sense is the usual one', () => {
  // An unknown column, text that does not parse, and JSON that parses to null must all end in the
  // same default.
  for (const kept of ['{"column":"colour","ascending":true}', '{', 'null']) {
    localStorage.setItem(SORT_KEY, kept)
    expect(readSort()).toEqual({ column: 'created', ascending: false })
  }
})
