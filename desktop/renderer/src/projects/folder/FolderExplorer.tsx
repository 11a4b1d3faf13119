// Browses one folder: the place in it, what is selected, searched and filtered, and the view and order that the member
// likes. What happens to a file is the owner's business.
import {
  ArrowLeft,
  ArrowRight,
  ChevronRight,
  Columns3,
  Folder,
  FolderSearch,
  LayoutGrid,
  ListFilter,
  List as ListIcon,
  Paperclip,
  Search,
  X,
} from 'lucide-react'
import {
  type ChangeEvent,
  type DragEvent,
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../../../../../kits/cn'
import {
  FOLDER_FILTERS,
  type FolderEntry,
  type FolderFilter,
  folderAncestors,
  folderName,
} from '../../../../../kits/folder/entries'
import { createItemDrag, type Reorder } from '../../../../../kits/folder/itemDrag'
import { FOLDER_VIEWS, type FolderView } from '../../../../../kits/folder/order'
import { Button } from '../../components/ui/button'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../components/ui/dropdownMenu'
import { Input } from '../../components/ui/input'
import { type Point, PointerMenu, pointOf } from '../../components/ui/pointerMenu'
import { modKey } from '../../lib/platform'
import type { Strings } from '../../words/tables'
import { useStrings } from '../../words/useStrings'
import { holdsFiles } from '../list/drops'
import { ColumnView } from './ColumnView'
import { FOLDER_LOOK } from './EntryPicture'
import { type ExplorerView, ITEM_FOCUS } from './explorerView'
import { ContentState } from './fileStates'
import { filled } from './folderWords'
import { IconView } from './IconView'
import { type ItemActions, ItemMenuItems } from './ItemMenu'
import { ListView } from './ListView'
import { useExplorer } from './useExplorer'

const ITEM = '[data-ui-id=folder-explorer-item]'
const LISTS = '[data-ui-id=folder-explorer-list], [data-ui-id=folder-explorer-icons]'
const itemAt = (path: string) => `${ITEM}[data-ai-instance="${CSS.escape(path)}"]`

export type FolderExplorerProps = {
  /** Stands for the top. */
  name: string
  entries: readonly FolderEntry[]
  /** Selected at first. */
  current: string
  location: string
  /** The folder's place on this computer. */
  root: string | null
  className?: string
  onOpen: (file: FolderEntry) => void
  onAddFiles: (files: File[], folder: string) => void
  onReveal: (folder: string) => void
  actionsOf: (entry: FolderEntry) => ItemActions
  /** The entries are in an order of the owner's, which a drag changes. The member can still sort them. */
  reorder?: Reorder
  /** Answers true when it has taken care of the folder, which is then not entered. */
  onOpenFolder?: (folder: FolderEntry) => boolean
  /** Told in the order of picking, whenever the picks or the entries have changed. */
  onSelectionChange?: (picked: FolderEntry[]) => void
  /** One menu for several picked entries. */
  selectionMenu?: (picked: FolderEntry[]) => ItemActions | null
  /** With it there is a button that closes the explorer, and Escape does the same. */
  onClose?: () => void
  /** Takes the controls, in place of a row of their own. */
  toolbarHost?: Element | null
}

export function FolderExplorer(props: FolderExplorerProps) {
  const { name, location, root, className, onOpen, onAddFiles, selectionMenu, toolbarHost } = props
  const t = useStrings().folder
  const explorer = useExplorer(props)
  const { items, rows, columns, tree, view, query, filter, selection, facts } = explorer
  const region = useRef<HTMLElement>(null)
  const [menu, setMenu] = useState<{ at: Point; entry: FolderEntry } | null>(null)
  const [isDraggedOver, setDraggedOver] = useState(false)
  // What the keys select takes the focus, so that it is seen, read out, and kept when the folder changes. So it does
  // at first, and when the file that was opened in this place has closed. Before anybody sees it: a key pressed at once
  // would be lost.
  const takesFocus = useRef(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the class hides it meanwhile
  useLayoutEffect(() => {
    takesFocus.current = true
  }, [className])
  const { selected, picked } = selection
  useLayoutEffect(() => {
    if (!takesFocus.current) return
    takesFocus.current = false
    const item = selected && region.current!.querySelector<HTMLElement>(itemAt(selected))
    ;(item || region.current!).focus({ preventScroll: true })
  })

  useLayoutEffect(() => {
    // The first of what is found. When the search ends, what is selected comes into sight again.
    if (query) region.current!.querySelector(LISTS)?.scrollTo(0, 0)
  }, [query])

  function actionsOf(entry: FolderEntry) {
    const isOneOfSeveral = picked.size > 1 && picked.has(entry.path)
    return (isOneOfSeveral && selectionMenu?.(explorer.pickedEntries())) || props.actionsOf(entry)
  }

  // Rows are drawn again only for what has changed about them, so what they call stays the same.
  const newest = useRef({ explorer, actionsOf })
  newest.current = { explorer, actionsOf }
  const [dragProps] = useState(() =>
    createItemDrag(() => {
      const { reorder, view } = newest.current.explorer
      return { reorder, axis: view === 'icon' ? 'x' : 'y' }
    }),
  )
  const [hands] = useState(() => ({
    actionsOf: (entry: FolderEntry) => newest.current.actionsOf(entry),
    itemProps: (entry: FolderEntry) => ({
      ...(props.reorder && dragProps(entry)),
      'data-ui-id': 'folder-explorer-item',
      'data-ai-instance': entry.path,
      onClick(event: MouseEvent) {
        newest.current.explorer.select(entry.path, { more: modKey(event), range: event.shiftKey })
        // The keys belong to the folder again, unless the keyboard has brought the member here.
        if (event.detail > 0) region.current?.focus({ preventScroll: true })
      },
      onDoubleClick: () => newest.current.explorer.activate(entry),
      onContextMenu(event: MouseEvent) {
        event.preventDefault()
        const { selection, select } = newest.current.explorer
        if (!selection.picked.has(entry.path)) select(entry.path)
        setMenu({ at: pointOf(event), entry })
      },
    }),
  }))
  const shown: ExplorerView = {
    ...selection,
    ...hands,
    facts,
    root,
    onBlank(event) {
      if (!(event.target as Element).closest('[data-ui-id=folder-explorer-item], button'))
        explorer.select('', { more: modKey(event), range: event.shiftKey })
    },
  }

  function onKeyDown(event: KeyboardEvent) {
    const target = event.target as HTMLElement
    const isInField = target instanceof HTMLInputElement
    if (isInField && event.key !== 'Escape') return
    // The Escape that closes a menu comes by here, too.
    if (event.key === 'Escape' && event.defaultPrevented) return
    if (!explorer.key(event, { isOnItems: target === region.current || target.matches(ITEM) })) return
    event.preventDefault()
    takesFocus.current = !isInField
  }
  /** Tab leads to an entry: from there on the keys mean it. */
  function onFocus({ target }: FocusEvent) {
    const path = target.matches(`${ITEM}:focus-visible`) && target.getAttribute('data-ai-instance')
    if (path && !picked.has(path)) explorer.select(path)
  }
  function onDragOver(event: DragEvent) {
    if (!holdsFiles(event.dataTransfer)) return
    event.preventDefault()
    setDraggedOver(true)
  }
  function onDrop(event: DragEvent) {
    setDraggedOver(false)
    if (!holdsFiles(event.dataTransfer)) return
    event.preventDefault()
    const files = [...event.dataTransfer.files]
    if (files.length > 0) onAddFiles(files, explorer.here)
  }

  const toolbar = <Toolbar {...props} explorer={explorer} />
  const empty = filter === 'all' ? t.empty : t.filterEmpty
  return (
    <section
      ref={region}
      aria-label={t.title}
      tabIndex={picked.size > 0 ? -1 : 0}
      data-ai-location={location}
      data-ai-instance={name}
      onKeyDown={onKeyDown}
      onFocus={onFocus}
      // Without it a drop is lost that comes as the pointer moves from one part of this to the next.
      onDragEnter={onDragOver}
      onDragOver={onDragOver}
      onDragLeave={event => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDraggedOver(false)
      }}
      onDrop={onDrop}
      className={cn(
        '@container/explorer relative flex min-h-0 min-w-0 flex-1 flex-col',
        ITEM_FOCUS,
        className,
      )}
    >
      {toolbarHost ? createPortal(toolbar, toolbarHost) : toolbar}
      {items.length === 0 && view !== 'column' ? (
        <ContentState
          className="m-3 flex-1"
          title={query.trim() ? filled(t.noMatches, { query: query.trim() }) : empty}
        />
      ) : view === 'column' ? (
        <ColumnView {...shown} entries={tree} columns={columns} empty={empty} onOpen={onOpen} />
      ) : view === 'list' ? (
        <ListView
          {...shown}
          rows={rows}
          expanded={explorer.expanded}
          sort={explorer.sort}
          onSort={explorer.sortBy}
          onToggle={explorer.toggle}
        />
      ) : (
        <IconView {...shown} items={items} isSearching={explorer.isSearching} across={explorer.across} />
      )}
      {isDraggedOver && (
        <div className="pointer-events-none absolute inset-0 z-20 rounded-md ring-2 ring-brand ring-inset" />
      )}
      {menu && (
        <PointerMenu key={`${menu.at.x} ${menu.at.y}`} at={menu.at} onClose={() => setMenu(null)}>
          <ItemMenuItems actions={actionsOf(menu.entry)} />
        </PointerMenu>
      )}
    </section>
  )
}

const VIEW_ICONS = { icon: LayoutGrid, list: ListIcon, column: Columns3 }
const viewLabel = (t: Strings['folder'], view: FolderView) =>
  ({ icon: t.viewIcon, list: t.viewList, column: t.viewColumn })[view]
const filterLabel = (t: Strings['folder'], filter: FolderFilter) =>
  ({ all: t.filterAll, image: t.filterImage, video: t.filterVideo, document: t.filterDocument })[filter]

function Toolbar(props: FolderExplorerProps & { explorer: ReturnType<typeof useExplorer> }) {
  const { name, location, explorer, onAddFiles, onReveal, onClose, toolbarHost } = props
  const { filter, here } = explorer
  const t = useStrings().folder
  const chooser = useRef<HTMLInputElement>(null)
  function onChosen({ currentTarget }: ChangeEvent<HTMLInputElement>) {
    const files = [...(currentTarget.files ?? [])]
    currentTarget.value = '' // the same files can be chosen again
    if (files.length > 0) onAddFiles(files, here)
  }
  return (
    <div
      // Outside the explorer, nothing around the controls tells whose they are.
      {...(toolbarHost && { 'data-ai-location': `${location}-toolbar`, 'data-ai-instance': name })}
      className={cn(
        'flex items-center gap-1',
        toolbarHost ? 'min-w-0 flex-1' : 'min-h-10 flex-wrap border-b px-2 py-1',
      )}
    >
      <ToolButton uiId="back" label={t.back} onClick={explorer.back} disabled={!explorer.canGoBack}>
        <ArrowLeft />
      </ToolButton>
      <ToolButton
        uiId="forward"
        label={t.forward}
        onClick={explorer.forward}
        disabled={!explorer.canGoForward}
      >
        <ArrowRight />
      </ToolButton>
      <FolderPath here={here} rootName={name} onGo={explorer.goTo} />
      <SearchField query={explorer.query} onChange={explorer.search} />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button
            variant={filter === 'all' ? 'ghost' : 'default'}
            size={filter === 'all' ? 'icon-xs' : 'xs'}
            data-ui-id="folder-explorer-filter"
            aria-label={filter === 'all' ? t.filter : `${t.filter}: ${filterLabel(t, filter)}`}
            title={t.filter}
          >
            <ListFilter />
            {filter !== 'all' && filterLabel(t, filter)}
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuRadioGroup
            value={filter}
            onValueChange={next => explorer.filterBy(next as FolderFilter)}
          >
            {FOLDER_FILTERS.map(kind => (
              <DropdownMenuRadioItem key={kind} value={kind} data-ui-id={`folder-explorer-filter-${kind}`}>
                {filterLabel(t, kind)}
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        </DropdownMenuContent>
      </DropdownMenu>
      <ToolButton uiId="add" label={t.addFiles} onClick={() => chooser.current!.click()}>
        <Paperclip />
      </ToolButton>
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        tabIndex={-1}
        data-ui-id="folder-explorer-add-input"
        onChange={onChosen}
      />
      <ToolButton uiId="reveal" label={t.reveal} onClick={() => onReveal(here)}>
        <FolderSearch />
      </ToolButton>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame of its own */}
      <div role="group" aria-label={t.views} className="flex rounded-lg bg-foreground/6 p-0.5">
        {FOLDER_VIEWS.map(view => {
          const Icon = VIEW_ICONS[view]
          return (
            <button
              key={view}
              type="button"
              aria-pressed={explorer.chosenView === view}
              aria-label={viewLabel(t, view)}
              title={viewLabel(t, view)}
              data-ui-id={`folder-explorer-view-${view}`}
              onClick={() => explorer.show(view)}
              className={cn(
                'flex h-6 w-7 items-center justify-center rounded-md text-muted-foreground outline-none hover:text-foreground',
                'focus-visible:ring-[3px] focus-visible:ring-ring/50',
                'aria-pressed:bg-card aria-pressed:text-foreground aria-pressed:shadow-sm dark:aria-pressed:bg-foreground/15',
              )}
            >
              <Icon className="size-3.5" />
            </button>
          )
        })}
      </div>
      {onClose && (
        <ToolButton uiId="close" label={t.close} onClick={onClose}>
          <X />
        </ToolButton>
      )}
    </div>
  )
}
function ToolButton(props: {
  uiId: string
  label: string
  onClick: () => void
  disabled?: boolean
  children: ReactNode
}) {
  const { uiId, label, onClick, disabled, children } = props
  return (
    <Button
      variant="ghost"
      size="icon-xs"
      data-ui-id={`folder-explorer-${uiId}`}
      aria-label={label}
      title={label}
      disabled={disabled}
      onClick={onClick}
    >
      {children}
    </Button>
  )
}

function FolderPath({
  here,
  rootName,
  onGo,
}: {
  here: string
  rootName: string
  onGo: (path: string) => void
}) {
  return (
    <nav className="flex min-w-0 flex-1 items-center gap-0.5 pl-1">
      <Folder className={cn('mr-1 size-4 shrink-0', FOLDER_LOOK)} />
      {folderAncestors(here).map(path => (
        <span key={path} className="flex min-w-0 shrink-[2] items-center gap-0.5">
          <button
            type="button"
            data-ui-id="folder-explorer-crumb"
            data-ai-instance={path}
            onClick={() => onGo(path)}
            className="max-w-32 truncate rounded px-1 text-muted-foreground outline-none hover:bg-foreground/7 hover:text-foreground focus-visible:ring-2 focus-visible:ring-ring/50"
          >
            {folderName(path, rootName)}
          </button>
          <ChevronRight className="size-3.5 shrink-0 text-muted-foreground" />
        </span>
      ))}
      <span data-ui-id="folder-explorer-title" className="min-w-0 truncate px-1 font-medium">
        {folderName(here, rootName)}
      </span>
    </nav>
  )
}

function SearchField({ query, onChange }: { query: string; onChange: (query: string) => void }) {
  const { search } = useStrings().folder
  const [isOpen, setOpen] = useState(false)
  if (!isOpen && !query)
    return (
      <ToolButton uiId="search-open" label={search} onClick={() => setOpen(true)}>
        <Search />
      </ToolButton>
    )
  return (
    <span className="relative w-36 min-w-20 shrink">
      <Search className="pointer-events-none absolute top-1/2 left-2 size-3.5 -translate-y-1/2 text-muted-foreground" />
      <Input
        autoFocus
        data-ui-id="folder-explorer-search"
        aria-label={search}
        placeholder={search}
        value={query}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
        onFocus={() => setOpen(true)}
        onBlur={() => setOpen(false)}
        className="h-7 pr-2 pl-7"
      />
    </span>
  )
}
