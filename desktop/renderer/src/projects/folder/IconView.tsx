/*
 * Shows entries as a scrolling grid of pictures with names, drawing just the rows that
 * useVisibleRows asks for. An observer turns the width of the box into a number of columns, which
 * goes to the explorer through a ref and into state for the drawing. The row count and the
 * selected row follow from it, and padding above and below stands in for the rows left out.
 * Selecting and opening stay with the explorer, whose handlers arrive in itemProps and onBlank.
 */
import { memo, type RefObject, useEffect, useRef, useState } from 'react'
import { cn } from '../../../../../kits/cn'
import type { FolderEntry } from '../../../../../kits/folder/entries'
import { DROP_LINE } from '../../../../../kits/folder/itemDrag'
import { EntryPicture } from './EntryPicture'
import { type ExplorerView, entryMarks, ITEM_FOCUS, SELECTED } from './explorerView'
import { useVisibleRows } from './useVisibleRows'

const CELL_PX = 104
/**
 * The grid's row height and the reckoning of visible rows both use this. If they differed, the
 * padding would no longer match the rows it replaces.
 */
const ROW_PX = 124
const PADDING_PX = 8

export function IconView(
  props: ExplorerView & {
    items: readonly FolderEntry[]
    isSearching: boolean
    /** Told how many entries stand side by side. */
    across: RefObject<number>
  },
) {
  const { items, isSearching, across, picked, selected, root, itemProps, onBlank } = props
  const box = useRef<HTMLDivElement>(null)
  const [columns, setColumns] = useState(1)
  useEffect(() => {
    const measure = () => {
      // clientWidth includes the padding, so both sides come off first: 640 px leaves 624, which
      // is 6 columns. A box narrower than one cell still gets 1, since the columns are divided by
      // below.
      across.current = Math.max(1, Math.floor((box.current!.clientWidth - 2 * PADDING_PX) / CELL_PX))
      setColumns(across.current)
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(box.current!)
    return () => observer.disconnect()
  }, [across])

  // With 6 columns, index 13 is in row 2. A selected path that is not among the items gives -1,
  // the same as no selection.
  const shown =
    selected === null ? -1 : Math.floor(items.findIndex(({ path }) => path === selected) / columns)
  // A last row that is only partly filled counts in full: 20 items in 6 columns make 4 rows.
  const rows = useVisibleRows(box, { count: Math.ceil(items.length / columns), rowPx: ROW_PX, shown })
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the explorer around it answers the keyboard
    // biome-ignore lint/a11y/useKeyWithClickEvents: the explorer around it answers the keyboard
    <div
      ref={box}
      data-ui-id="folder-explorer-icons"
      onClick={onBlank}
      className="min-h-0 flex-1 overflow-y-auto"
      style={{ padding: PADDING_PX }}
    >
      <div
        className="grid"
        style={{
          gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
          gridAutoRows: ROW_PX,
          paddingTop: rows.beforePx,
          paddingBottom: rows.afterPx,
        }}
      >
        {items.slice(rows.first * columns, rows.end * columns).map((entry, index) => (
          <Cell
            // Each letter of a search brings other entries: making them all anew takes far longer than renaming these.
            key={isSearching ? rows.first * columns + index : entry.path}
            entry={entry}
            isPicked={picked.has(entry.path)}
            root={root}
            itemProps={itemProps}
          />
        ))}
      </div>
    </div>
  )
}

type CellProps = Pick<ExplorerView, 'root' | 'itemProps'> & { entry: FolderEntry; isPicked: boolean }

/**
 * Memo holds only while the props keep their identity: itemProps has to be the same function at
 * each drawing, and isPicked is a boolean instead of the whole set, so a click redraws just the
 * cells whose state changed.
 */
const Cell = memo(function Cell({ entry, isPicked, root, itemProps }: CellProps) {
  return (
    <button
      type="button"
      title={entry.path}
      {...itemProps(entry)}
      {...entryMarks(entry, root, isPicked)}
      className={cn(
        'flex flex-col items-center gap-1 self-start rounded-lg px-1 pt-1',
        ITEM_FOCUS,
        DROP_LINE.x,
      )}
    >
      <span
        className={cn('flex size-18 items-center justify-center rounded-lg', isPicked && 'bg-foreground/7')}
      >
        <EntryPicture entry={entry} size="lg" />
      </span>
      <span
        className={cn(
          'line-clamp-2 max-w-full break-all rounded px-1 text-center text-xs leading-4',
          isPicked && SELECTED,
        )}
      >
        {entry.name}
      </span>
    </button>
  )
})
