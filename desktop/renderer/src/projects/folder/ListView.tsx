/*
 * Draws the rows of a folder as a scrolling grid under a sticky head whose buttons choose the
 * sorting. Only the rows around the visible part are in the page: useVisibleRows gives their range
 * and the heights of two empty blocks that stand in for the rest. The rows arrive already sorted
 * and flattened, and selection, open folders and sorting belong to the owner, which hears of
 * changes through callbacks. Each row is memoized, so what is passed to it should keep its
 * identity between renderings.
 */
import { ChevronDown, ChevronRight, ChevronUp } from 'lucide-react'
import { memo, useCallback, useRef } from 'react'
import { cn } from '../../../../../kits/cn'
import type { FolderEntry, FolderRow } from '../../../../../kits/folder/entries'
import { DROP_LINE } from '../../../../../kits/folder/itemDrag'
import { FOLDER_SORT_COLUMNS, type FolderSort, type FolderSortColumn } from '../../../../../kits/folder/order'
import { useStrings } from '../../words/useStrings'
import { EntryPicture } from './EntryPicture'
import { type ExplorerView, entryMarks, ITEM_FOCUS, SELECTED } from './explorerView'
import { MoreMenu } from './ItemMenu'
import { useVisibleRows } from './useVisibleRows'

/**
 * Has to equal the real height of a row, which the class h-7 sets to 28 px at the usual root font
 * size. The empty blocks are reckoned with it: 100 rows left out above take 2800 px. Change both
 * together, or the rows drift from their scroll position.
 */
const ROW_PX = 28

/** The columns that a narrow list leaves out. */
const GRID =
  'grid grid-cols-[minmax(0,1fr)] gap-x-3 @lg:grid-cols-[minmax(0,1fr)_10rem_5rem] ' +
  '@4xl:grid-cols-[minmax(0,1fr)_10rem_10rem_5rem_9rem]'
const FROM: Record<FolderSortColumn, string> = {
  name: '',
  created: 'hidden @4xl:flex',
  modified: 'hidden @lg:flex',
  size: 'hidden justify-end @lg:flex',
  kind: 'hidden @4xl:flex',
}

export function ListView(
  props: ExplorerView & {
    /**
     * One flat list in the order of drawing, with the contents of open folders already in it;
     * depth tells how far each is nested.
     */
    rows: readonly FolderRow[]
    expanded: ReadonlySet<string>
    /**
     * With null no column is marked as pressed and no arrow is drawn.
     */
    sort: FolderSort | null
    onSort: (column: FolderSortColumn) => void
    onToggle: (path: string) => void
  },
) {
  const {
    rows,
    expanded,
    sort,
    onSort,
    onToggle,
    picked,
    selected,
    itemProps,
    onBlank,
    actionsOf,
    facts,
    root,
  } = props
  const t = useStrings().folder
  const box = useRef<HTMLDivElement>(null)
  // The owner may pass a new function at each rendering, which would make every memoized row draw
  // again. The rows get one lasting function instead, and the ref leads it to the newest handler,
  // so that it doesn't work on an outdated set of open folders.
  const newestToggle = useRef(onToggle)
  newestToggle.current = onToggle
  const toggle = useCallback((path: string) => newestToggle.current(path), [])
  // It is -1 both when nothing is selected and when the selected entry is not among the rows, for
  // example inside a closed folder.
  const shown = selected === null ? -1 : rows.findIndex(({ entry }) => entry.path === selected)
  // The range runs from first up to, but without, end. Shading counts from the start of the whole
  // list, so a row keeps its shade while scrolling: with first at 7, the first row drawn is number
  // 7 and shaded.
  const { first, end, beforePx, afterPx } = useVisibleRows(box, { count: rows.length, rowPx: ROW_PX, shown })
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the explorer around it answers the keyboard
    // biome-ignore lint/a11y/useKeyWithClickEvents: the explorer around it answers the keyboard
    <div
      ref={box}
      data-ui-id="folder-explorer-list"
      onClick={onBlank}
      className="@container min-h-0 flex-1 overflow-y-auto"
    >
      <div
        className={cn(
          GRID,
          'sticky top-0 z-10 h-7 border-b bg-background px-3 text-muted-foreground text-xs',
        )}
      >
        {FOLDER_SORT_COLUMNS.map(column => (
          <button
            key={column}
            type="button"
            data-ui-id={`folder-explorer-sort-${column}`}
            aria-pressed={sort?.column === column}
            onClick={() => onSort(column)}
            className={cn(
              'flex min-w-0 items-center gap-1 rounded hover:text-foreground aria-pressed:font-medium aria-pressed:text-foreground',
              ITEM_FOCUS,
              column === 'name' && 'pl-5',
              FROM[column],
            )}
          >
            <span className="truncate">{t[column]}</span>
            {sort?.column === column &&
              (sort.ascending ? (
                <ChevronUp className="size-3 shrink-0" />
              ) : (
                <ChevronDown className="size-3 shrink-0" />
              ))}
          </button>
        ))}
      </div>
      <div style={{ height: beforePx }} className="pointer-events-none" />
      {rows.slice(first, end).map(({ entry, depth }, index) => (
        <Row
          key={entry.path}
          entry={entry}
          depth={depth}
          isShaded={(first + index) % 2 === 1}
          isPicked={picked.has(entry.path)}
          isOpen={expanded.has(entry.path)}
          onToggle={toggle}
          facts={facts}
          root={root}
          itemProps={itemProps}
          actionsOf={actionsOf}
        />
      ))}
      <div style={{ height: afterPx }} className="pointer-events-none" />
    </div>
  )
}

/**
 * Flags are passed instead of the sets of picked and open paths. A set is a new object after each
 * change and would redraw all rows; a flag changes only for the rows concerned.
 */
type RowProps = Pick<ExplorerView, 'facts' | 'root' | 'itemProps' | 'actionsOf'> & {
  entry: FolderEntry
  /**
   * Each level moves the name in by 16 px, so depth 2 gives 32 px. The other columns stay in line.
   */
  depth: number
  isShaded: boolean
  isPicked: boolean
  isOpen: boolean
  onToggle: (path: string) => void
}

/**
 * The marks are spread after itemProps, so their tabIndex and data-selected win. The row, its
 * arrow and its menu button can be reached with Tab only while the row is picked.
 */
const Row = memo(function Row(props: RowProps) {
  const { entry, depth, isShaded, isPicked, isOpen, onToggle, facts, root, itemProps, actionsOf } = props
  // It names no display, because FROM decides between hidden and flex.
  const cell = 'min-w-0 items-center text-muted-foreground text-xs'
  return (
    <div
      {...itemProps(entry)}
      {...entryMarks(entry, root, isPicked)}
      className={cn(
        GRID,
        ITEM_FOCUS,
        DROP_LINE.y,
        'group h-7 px-3',
        isShaded && 'bg-foreground/2.5',
        isPicked && SELECTED,
      )}
    >
      <span className="flex min-w-0 items-center gap-1" style={{ paddingLeft: depth * 16 }}>
        {entry.isDirectory ? (
          <button
            type="button"
            data-ui-id="folder-explorer-expand"
            data-ai-instance={entry.path}
            aria-label={entry.name}
            aria-expanded={isOpen}
            tabIndex={isPicked ? 0 : -1}
            onClick={event => {
              // The click must not reach the row or the blank area around it, so opening a folder
              // leaves the selection alone.
              event.stopPropagation()
              onToggle(entry.path)
            }}
            onDoubleClick={event => event.stopPropagation()}
            className={cn('size-4 shrink-0 rounded text-muted-foreground', ITEM_FOCUS)}
          >
            <ChevronRight
              className={cn('size-4 transition-transform duration-(--t-press)', isOpen && 'rotate-90')}
            />
          </button>
        ) : (
          <span className="size-4 shrink-0" />
        )}
        <EntryPicture entry={entry} size="sm" />
        <span className="truncate pl-0.5">{entry.name}</span>
        <MoreMenu
          entry={entry}
          actionsOf={actionsOf}
          // Tab leaves a long list from the row that it came to.
          tabIndex={isPicked ? 0 : -1}
          className={cn(
            'ml-auto size-5 opacity-0 focus-visible:opacity-100 group-hover:opacity-100 aria-expanded:opacity-100',
            'pointer-coarse:opacity-100',
            isPicked && 'opacity-100',
          )}
        />
      </span>
      <span className={cn(cell, FROM.created)}>
        <span className="truncate">{facts.created(entry)}</span>
      </span>
      <span className={cn(cell, FROM.modified)}>
        <span className="truncate">{facts.modified(entry)}</span>
      </span>
      <span className={cn(cell, 'tabular-nums', FROM.size)}>{facts.size(entry)}</span>
      <span className={cn(cell, FROM.kind)}>
        <span className="truncate">{facts.kind(entry)}</span>
      </span>
    </div>
  )
})
