/*
 * Lays out a folder as columns side by side, one for each path in `columns`, and ends with a
 * preview when the single picked entry is a file. No state is kept here: the caller decides which
 * columns stand and what is picked, and rows take their behaviour from the `itemProps` it hands
 * down. Each column looks up its own children in the shared `entries` and draws just the slice of
 * rows that `useVisibleRows` names, with blank space standing for the rest.
 */
import { ChevronRight } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { cn } from '../../../../../kits/cn'
import { type FolderEntry, findFolderEntry, folderChildren } from '../../../../../kits/folder/entries'
import { DROP_LINE } from '../../../../../kits/folder/itemDrag'
import { Button } from '../../components/ui/button'
import { useStrings } from '../../words/useStrings'
import { EntryPicture } from './EntryPicture'
import { type ExplorerView, entryMarks, ITEM_FOCUS, SELECTED } from './explorerView'
import { useVisibleRows } from './useVisibleRows'

/**
 * Must equal the drawn height of a row, which is `h-7` below, 28 px at the usual root size. If the
 * two differ, the blank space above and below the slice no longer fits the rows it stands for.
 */
const ROW_PX = 28

export function ColumnView(
  props: ExplorerView & {
    entries: readonly FolderEntry[]
    /** The folders that stand side by side. */
    columns: readonly string[]
    /** What an empty column says. */
    empty: string
    onOpen: (file: FolderEntry) => void
  },
) {
  const { entries, columns, onOpen, picked, selected, facts } = props
  const row = useRef<HTMLDivElement>(null)
  // With several entries picked there is no one file to preview, so nothing is looked up.
  const found = picked.size === 1 ? findFolderEntry(entries, selected) : null
  // A folder gets no preview here; null and undefined both leave it out.
  const file = found?.isDirectory ? null : found
  // biome-ignore lint/correctness/useExhaustiveDependencies: the newest column comes into sight
  useLayoutEffect(() => {
    // Scrolling to the full width is clamped by the browser to the right end. It happens before
    // painting, so the row is not first seen at its old place.
    row.current!.scrollLeft = row.current!.scrollWidth
  }, [columns.length, file?.path])
  return (
    <div ref={row} data-ui-id="folder-explorer-columns" className="flex min-h-0 flex-1 overflow-x-auto">
      {columns.map((path, index) => (
        <Column key={path} {...props} path={path} next={columns[index + 1]} />
      ))}
      {file && <Preview file={file} facts={facts} onOpen={onOpen} />}
    </div>
  )
}

/**
 * `next` is the path of the column to the right. The row with that path gets a faint background,
 * which marks the way through the open folders; the last column has no `next`.
 */
function Column(
  props: ExplorerView & { entries: readonly FolderEntry[]; empty: string; path: string; next?: string },
) {
  const { entries, empty, path, next, picked, selected, root, itemProps } = props
  const box = useRef<HTMLDivElement>(null)
  // A path whose children cannot be found counts as an empty folder and shows `empty`.
  const items = folderChildren(entries, path) ?? []
  // The selected entry lies in one column at most, so the others get -1, as they do when nothing
  // is selected.
  const shown = selected === null ? -1 : items.findIndex(entry => entry.path === selected)
  const { first, end, beforePx, afterPx } = useVisibleRows(box, { count: items.length, rowPx: ROW_PX, shown })
  return (
    <div
      ref={box}
      data-ui-id="folder-explorer-column"
      data-ai-instance={path || '/'}
      className="w-40 shrink-0 overflow-y-auto border-r @lg/explorer:w-56"
      style={{ paddingBlock: 4 }}
    >
      {items.length === 0 && <p className="p-3 text-muted-foreground text-xs">{empty}</p>}
      <div style={{ height: beforePx }} />
      {items.slice(first, end).map(entry => (
        <button
          key={entry.path}
          type="button"
          title={entry.name}
          {...itemProps(entry)}
          {...entryMarks(entry, root, picked.has(entry.path))}
          className={cn(
            'flex h-7 w-full items-center gap-1.5 px-2 text-left',
            ITEM_FOCUS,
            DROP_LINE.y,
            entry.path === next && 'bg-foreground/6',
            picked.has(entry.path) && SELECTED,
          )}
        >
          <EntryPicture entry={entry} size="sm" />
          <span className="min-w-0 flex-1 truncate">{entry.name}</span>
          {entry.isDirectory && <ChevronRight className="size-3.5 shrink-0 text-muted-foreground" />}
        </button>
      ))}
      <div style={{ height: afterPx }} />
    </div>
  )
}

/**
 * Shows the facts of one file and a button that hands it to `onOpen`.
 */
function Preview(props: {
  file: FolderEntry
  facts: ExplorerView['facts']
  onOpen: (file: FolderEntry) => void
}) {
  const { file, facts, onOpen } = props
  const t = useStrings().folder
  // The labels also serve as keys of the rows below, so they have to differ from each other.
  const lines = [
    [t.kind, facts.kind(file)],
    [t.size, facts.size(file)],
    [t.created, facts.created(file)],
    [t.modified, facts.modified(file)],
  ]
  return (
    <div
      data-ui-id="folder-explorer-preview"
      data-ai-instance={file.path}
      className="flex w-44 shrink-0 flex-col items-center gap-3 overflow-y-auto p-4 @lg/explorer:w-64"
    >
      <EntryPicture entry={file} size="xl" />
      <p className="break-all text-center font-medium">{file.name}</p>
      {file.note && (
        <p data-ui-id="folder-explorer-note" className="text-muted-foreground text-xs">
          {file.note}
        </p>
      )}
      <dl className="grid w-full grid-cols-[auto_minmax(0,1fr)] gap-x-3 gap-y-1 text-xs">
        {lines.map(([label, value]) => (
          <div key={label} className="contents">
            <dt className="text-muted-foreground">{label}</dt>
            <dd className="text-right">{value}</dd>
          </div>
        ))}
      </dl>
      <Button size="sm" variant="outline" data-ui-id="folder-explorer-open" onClick={() => onOpen(file)}>
        {t.openFile}
      </Button>
    </div>
  )
}
