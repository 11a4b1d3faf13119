// What the explorer knows and does. Everything that it shows is worked out from the entries, once for each change of
// what it depends on: with thousands of files, selecting one must not sort them all again.
import { type KeyboardEvent, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import {
  type FolderEntry,
  type FolderFilter,
  findFolderEntry,
  folderAncestors,
  folderChildren,
  folderColumns,
  folderFiltered,
  folderMatches,
  folderParent,
  folderRows,
  formatFolderSize,
} from '../../../../../kits/folder/entries'
import type { Reorder } from '../../../../../kits/folder/itemDrag'
import {
  type FolderSortColumn,
  type FolderView,
  folderSorted,
  nextFolderSort,
  readSort,
  readView,
  saveSort,
  saveView,
  treeSorted,
} from '../../../../../kits/folder/order'
import { NOTHING, type Selection, selectionAfter, selectionOf } from '../../../../../kits/folder/selection'
import { modKey } from '../../lib/platform'
import { useLang } from '../../state/lang'
import { useStrings } from '../../words/useStrings'
import type { EntryFacts } from './explorerView'
import { kindLabel } from './folderWords'

/**
 * A plain click, with no key held to add to the selection or to extend it.
 */
const CLICK = { more: false, range: false }

/**
 * Entries are filtered and sorted into a tree; from it come the items of the folder shown or the
 * matches of a search, and from those the rows and columns. The views draw the result and call
 * back the functions returned here.
 */
export function useExplorer(props: {
  entries: readonly FolderEntry[]
  current: string
  reorder?: Reorder
  onOpen: (file: FolderEntry) => void
  /**
   * True means that the owner has dealt with the folder, and the explorer then doesn't go into it.
   */
  onOpenFolder?: (folder: FolderEntry) => boolean
  onSelectionChange?: (picked: FolderEntry[]) => void
  onClose?: () => void
}) {
  const { entries, onOpen } = props
  const lang = useLang()
  const words = useStrings().folder
  const [chosenView, setView] = useState(readView)
  // Where the owner has an order of its own, the explorer starts unsorted and leaves the saved
  // sorting unread.
  const [sort, setSort] = useState(() => (props.reorder ? null : readSort()))
  const [location, setLocation] = useState('')
  // Oldest first, so going back takes the last. The list for going forward is the other way round:
  // its first is the nearest.
  const [before, setBefore] = useState<readonly string[]>([])
  const [after, setAfter] = useState<readonly string[]>([])
  const [kept, setSelection] = useState<Selection>(() => selectionOf(props.current))
  const [expanded, setExpanded] = useState(NOTHING)
  const [query, setQuery] = useState('')
  const [filter, setFilter] = useState<FolderFilter>('all')
  // The number of icons in one line, by which up and down move in the icon view. A ref, as a
  // change of it needs no new drawing.
  const across = useRef(1)

  const facts = useMemo((): EntryFacts => {
    const date = new Intl.DateTimeFormat(lang === 'zh' ? 'zh-CN' : 'en', {
      dateStyle: 'medium',
      timeStyle: 'short',
    })
    // A missing time and a time of 0 both give two dashes.
    const dateOf = (ms: number | undefined) => (ms ? date.format(ms) : '--')
    return {
      kind: entry => kindLabel(words, entry),
      created: ({ createdAt }) => dateOf(createdAt),
      modified: ({ modifiedAt }) => dateOf(modifiedAt),
      size: ({ isDirectory, size }) => (isDirectory || size === undefined ? '--' : formatFolderSize(size)),
    }
  }, [lang, words])

  const tree = useMemo(
    () => treeSorted(folderFiltered(entries, filter), sort, facts.kind),
    [entries, filter, sort, facts],
  )
  // A folder that has gone shows the top, and is shown again should it come back.
  const here = folderChildren(tree, location) ? location : ''
  // Spaces alone are no search.
  const isSearching = query.trim() !== ''
  // A search takes its matches from the whole tree, not only the folder shown. With a filter on,
  // folders are left out of them.
  const items = useMemo(() => {
    if (!isSearching) return folderChildren(tree, here) ?? []
    const matches = folderMatches(tree, query)
    return filter === 'all' ? matches : matches.filter(entry => !entry.isDirectory)
  }, [tree, here, isSearching, query, filter])
  // Matches don't form columns, so a search shows them as a list. The chosen view is kept and
  // returns when the search ends.
  const view: FolderView = isSearching && chosenView === 'column' ? 'list' : chosenView
  const rows = useMemo(() => {
    if (view !== 'list') return []
    // Matches are sorted again as one level, and without open folders, so that they stay a flat
    // list.
    const level = isSearching ? folderSorted(items, sort, facts.kind) : items
    return folderRows(level, isSearching ? NOTHING : expanded)
  }, [view, items, isSearching, expanded, sort, facts])

  // What is no longer there is not selected either.
  const selection = useMemo((): Selection => {
    // Looks in all entries, not the filtered tree, so a filter by itself unselects nothing.
    const isThere = (path: string) => findFolderEntry(entries, path) !== null
    const selected = kept.selected && isThere(kept.selected) ? kept.selected : null
    const picked = [...kept.picked].filter(isThere)
    // The same set is passed on when nothing has gone. A new one each time would tell the owner of
    // a change at every reload of the entries. The kept selection stays untouched, so an entry
    // that comes back is selected again.
    return { selected, picked: picked.length === kept.picked.size ? kept.picked : new Set(picked) }
  }, [entries, kept])
  const pickedEntries = () => [...selection.picked].flatMap(path => findFolderEntry(entries, path) ?? [])
  const tellSelection = useEffectEvent(() => props.onSelectionChange?.(pickedEntries()))
  // biome-ignore lint/correctness/useExhaustiveDependencies: the picked entries are made of these two
  useEffect(() => void tellSelection(), [selection.picked, entries])
  const columns = useMemo(
    () => folderColumns(tree, here, selection.selected),
    [tree, here, selection.selected],
  )

  // The paths as they are seen. In the list this includes the contents of open folders, so ranges
  // and arrows run through them too.
  const order = () => (view === 'list' ? rows.map(({ entry }) => entry) : items).map(({ path }) => path)
  const select = (path: string, keys = CLICK) =>
    setSelection(selectionAfter(selection, path, view === 'column' ? CLICK : keys, order))

  // Each step to a new place drops the way forward, as browsers do. Going where one already is
  // changes nothing, so history gets no doubles.
  function go(path: string, selected: string | null = null) {
    if (path === here) return
    setBefore([...before, here])
    setAfter([])
    setLocation(path)
    setSelection(selectionOf(selected))
  }
  /** Into a folder above this one; the way here is selected there. */
  const goTo = (ancestor: string) =>
    go(ancestor, [...folderAncestors(here), here][ancestor === '' ? 1 : ancestor.split('/').length + 1])

  // Needs a non-empty list, which canGoBack tells. From “a/b” with “” and “a” behind, it shows
  // “a”, keeps “” behind and puts “a/b” ahead.
  function back() {
    setLocation(before.at(-1)!)
    setBefore(before.slice(0, -1))
    setAfter([here, ...after])
    setSelection(selectionOf(null))
  }
  function forward() {
    setLocation(after[0]!)
    setAfter(after.slice(1))
    setBefore([...before, here])
    setSelection(selectionOf(null))
  }

  // The order of the cases counts. A folder found by a search ends the search and is entered, even
  // when columns are the chosen view; otherwise columns only select it, since its contents then
  // show beside it.
  function activate(entry: FolderEntry) {
    if (!entry.isDirectory) return onOpen(entry)
    if (props.onOpenFolder?.(entry)) return
    if (isSearching) setQuery('')
    else if (chosenView === 'column') return select(entry.path)
    go(entry.path)
  }

  // Works on a copy, because React would not notice a change inside the same set. delete answers
  // false when the path was not in it, and then it is added.
  function toggle(path: string) {
    if (isSearching) return
    const next = new Set(expanded)
    if (!next.delete(path)) next.add(path)
    setExpanded(next)
  }

  /** Moves the selection as the arrow points. False when the arrow means nothing here. */
  function step(arrow: string): boolean {
    const { selected } = selection
    const entry = findFolderEntry(tree, selected)
    const level =
      view === 'column' && selected
        ? (folderChildren(tree, folderParent(selected)) ?? []).map(({ path }) => path)
        : order()
    // With nothing selected the first item is taken. Past either end nothing moves, yet the key
    // counts as used: at index 5 with 4 icons to a line, down leads to 9, and with only 8 items
    // the selection stays.
    const move = (by: number) => {
      const index = selected === null ? -1 : level.indexOf(selected)
      const next = index < 0 ? level[0] : level[index + by]
      if (next) setSelection(selectionOf(next))
      return true
    }
    if (arrow === 'ArrowUp' || arrow === 'ArrowDown') {
      const by = view === 'icon' ? across.current : 1
      return move(arrow === 'ArrowDown' ? by : -by)
    }
    const isIn = arrow === 'ArrowRight'
    if (view === 'icon') return move(isIn ? 1 : -1)
    if (!entry) return false
    if (view === 'list') {
      // Right opens a closed folder and left closes an open one; the comparison is true only when
      // there is something to change. On a file the arrow is left to others.
      if (entry.isDirectory && expanded.has(entry.path) !== isIn) toggle(entry.path)
      return entry.isDirectory
    }
    // Right goes to the first child, left to the parent, but never to the folder being shown,
    // which is no item in the columns.
    const next = isIn ? entry.children?.[0]?.path : folderParent(entry.path)
    if (next && (isIn || next !== here)) setSelection(selectionOf(next))
    return true
  }

  /** Answers whether the key has done something. */
  function key(event: KeyboardEvent, { isOnItems }: { isOnItems: boolean }): boolean {
    // The first Escape clears the search and only the next one closes. It is stopped here so that
    // nothing around the explorer reacts to it as well.
    if (event.key === 'Escape' && (query || props.onClose)) {
      event.stopPropagation()
      if (query) setQuery('')
      else props.onClose?.()
      return true
    }
    // Columns hold one selected entry at a time, so there the key is left alone.
    if (modKey(event) && event.key.toLowerCase() === 'a' && view !== 'column') {
      setSelection({ ...selection, picked: new Set(order()) })
      return true
    }
    if (modKey(event) && event.key === 'ArrowUp') {
      if (here !== '') goTo(folderParent(here))
      return true
    }
    // From here on keys count only on the items, so that letters and arrows in a text field keep
    // their usual meaning.
    if (!isOnItems || modKey(event) || event.shiftKey || event.altKey) return false
    if (event.key.startsWith('Arrow')) return step(event.key)
    const entry = event.key === 'Enter' && findFolderEntry(tree, selection.selected)
    if (entry) activate(entry)
    return Boolean(entry)
  }

  return {
    facts,
    /** Where the owner's own order is seen. */
    reorder: (!sort && !isSearching && props.reorder) || null,
    tree,
    here,
    items,
    rows,
    columns,
    view,
    chosenView,
    sort,
    expanded: isSearching ? NOTHING : expanded,
    query,
    isSearching,
    filter,
    selection,
    pickedEntries,
    across,
    canGoBack: before.length > 0,
    canGoForward: after.length > 0,
    select,
    activate,
    toggle,
    goTo,
    back,
    forward,
    key,
    search: setQuery,
    // The choice is saved as well, as is the sorting below, and read again by the next explorer.
    show(next: FolderView) {
      setView(next)
      saveView(next)
    },
    sortBy(column: FolderSortColumn) {
      const next = nextFolderSort(sort, column)
      setSort(next)
      saveSort(next)
    },
    // Tests the new filter directly, because the state still holds the old one during this call.
    // If the folder shown is not in the filtered tree, the top is shown with nothing selected, and
    // the history stays as it was.
    filterBy(next: FolderFilter) {
      setFilter(next)
      if (folderChildren(folderFiltered(entries, next), location)) return
      setLocation('')
      setSelection(selectionOf(null))
    },
  }
}
