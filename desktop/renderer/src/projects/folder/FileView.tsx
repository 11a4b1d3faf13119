// One file of the folder, opened.
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../../../../../kits/cn'
import {
  type FolderEntry,
  fileKind,
  findFolderEntry,
  folderChildren,
  folderExtension,
  folderKind,
  folderParent,
} from '../../../../../kits/folder/entries'
import { folderSorted, readSort } from '../../../../../kits/folder/order'
import { Button } from '../../components/ui/button'
import { ryAddress } from '../../state/bridge'
import { useStrings } from '../../words/useStrings'
import { ContentState, Elsewhere } from './fileStates'
import { filled } from './folderWords'
import { type ItemActions, MoreMenu } from './ItemMenu'

/** Files that are opened in their own application at once. */
export const opensElsewhere = (name: string) => ['word', 'slides'].includes(fileKind(name))

/**
 * Shows the file at `path` under a bar with its name, its note and a menu. The path alone says
 * what is open, so the file may vanish from `entries` meanwhile; then a message takes the place of
 * the content, and the way back remains.
 */
export function FileView(props: {
  name: string
  entries: readonly FolderEntry[]
  path: string
  onBack: () => void
  onOpen: (path: string) => void
  actionsOf: (entry: FolderEntry) => ItemActions
  /** Takes the file's bar, in place of a row of its own. */
  toolbarHost?: Element | null
  /** The document in its editor, or what stands for it when it cannot be read. */
  doc: (entry: FolderEntry, elsewhere: ReactNode) => ReactNode
}) {
  const { name, entries, path, onBack, onOpen, actionsOf, toolbarHost, doc } = props
  const t = useStrings().folder
  // Looked up at each render, so that a changed note or address of the file shows without opening
  // it again.
  const entry = findFolderEntry(entries, path)
  const view = useRef<HTMLDivElement>(null)
  // The explorer that had the focus is hidden: the keys go on from here.
  useLayoutEffect(() => {
    // Focus that already lies inside is left alone. A picture takes it over right afterwards,
    // since its own `useEffect` runs later than this layout effect.
    if (!view.current!.contains(document.activeElement)) view.current!.focus({ preventScroll: true })
  }, [])
  // Built once for two places: a portal carries it into `toolbarHost`, else it stands as a row
  // above the content. Its menu gets `openHere` as undefined, because the file is open here
  // already.
  const bar = (
    <div
      className={cn(
        'flex items-center gap-1',
        toolbarHost ? 'min-w-0 flex-1' : 'h-10 shrink-0 border-b px-2',
      )}
    >
      <Button
        variant="ghost"
        size="icon-xs"
        data-ui-id="folder-files-back"
        aria-label={t.backToFiles}
        title={t.backToFiles}
        onClick={onBack}
      >
        <ChevronLeft />
      </Button>
      <span data-ui-id="folder-files-name" title={path} className="truncate">
        {path}
      </span>
      {entry?.note && (
        <span data-ui-id="folder-files-note" title={entry.note} className="truncate text-muted-foreground">
          {entry.note}
        </span>
      )}
      {entry && (
        <MoreMenu
          entry={entry}
          actionsOf={file => ({ ...actionsOf(file), openHere: undefined })}
          className="ml-auto"
        />
      )}
    </div>
  )
  return (
    <div
      ref={view}
      tabIndex={-1}
      data-ai-location="folderFilesFile"
      data-ai-instance={`${name}/${path}`}
      className="flex min-h-0 flex-1 flex-col outline-none"
    >
      {toolbarHost ? createPortal(bar, toolbarHost) : bar}
      {entry ? (
        <Content entry={entry} entries={entries} onOpen={onOpen} open={actionsOf(entry).open} doc={doc} />
      ) : (
        <ContentState className="m-3 flex-1" title={filled(t.missing, { name: path })} />
      )}
    </div>
  )
}

/**
 * Chooses how to show an entry by its kind. `elsewhere` stands in wherever it cannot be drawn
 * here, and goes along to `doc` as well, which decides for itself whether it is needed.
 */
function Content(props: {
  entry: FolderEntry
  entries: readonly FolderEntry[]
  onOpen: (path: string) => void
  open?: () => void
  doc: (entry: FolderEntry, elsewhere: ReactNode) => ReactNode
}) {
  const { entry, entries, onOpen, open, doc } = props
  // Not every picture and film can be shown here. Its address changes with the file.
  const [broken, setBroken] = useState<string>()
  // Offers to open the file through `open`, the same action that the caller's `actionsOf` gives
  // for this entry.
  const elsewhere = <Elsewhere name={entry.name} onOpen={open!} />
  // `broken` holds the address that failed, not a mere yes or no. This component stays mounted
  // from one picture to the next, so a flag would carry the failure of the first over to the
  // second.
  switch (folderKind(entry)) {
    case 'image':
      return (
        <Picture entry={entry} entries={entries} onOpen={onOpen}>
          {broken === entry.url ? (
            elsewhere
          ) : (
            <img
              data-ui-id="folder-files-image"
              src={ryAddress(entry.url!)}
              alt={entry.name}
              onError={() => setBroken(entry.url)}
              className="max-h-full max-w-full object-contain"
            />
          )}
        </Picture>
      )
    case 'video':
      if (broken === entry.url) return elsewhere
      return (
        // biome-ignore lint/a11y/useMediaCaption: the member's own video comes as it is
        <video
          key={entry.path}
          controls
          data-ui-id="folder-files-video"
          src={ryAddress(entry.url!)}
          onError={() => setBroken(entry.url)}
          // Of a film whose pictures it does not understand, the browser plays the sound alone.
          onLoadedMetadata={({ currentTarget }) => currentTarget.videoWidth === 0 && setBroken(entry.url)}
          className="m-auto min-h-0 max-w-full flex-1 p-3"
        />
      )
    case 'markdown':
      return doc(entry, elsewhere)
    // Both cases are spelled out without a default, so each kind has its own visible answer here.
    case 'folder':
    case 'file':
      return elsewhere
  }
}

/**
 * Frames one picture and lets the member step through the others of its folder, by button or by
 * arrow key. Stepping only calls `onOpen` with another path; the new picture then arrives through
 * the props.
 */
function Picture({
  entry,
  entries,
  onOpen,
  children,
}: Pick<Parameters<typeof Content>[0], 'entry' | 'entries' | 'onOpen'> & { children: ReactNode }) {
  const t = useStrings().folder
  // Has to hold the focus for the arrow keys to arrive, as they are listened for on this element
  // and not on the window. Hence the negative `tabIndex`, which lets code focus it but keeps it
  // out of the tab order.
  const area = useRef<HTMLDivElement>(null)
  // Sorted by the order the explorer has stored, read at each render, so that "next" means the
  // same as in the list.
  const siblings = imageSiblings(entries, entry.path)
  const index = siblings.findIndex(({ path }) => path === entry.path)
  // Steps past either end are dropped, as `siblings[at]` is undefined there. Of three pictures,
  // the first has index 0: its step to -1 falls away and the one to 1 stays. A lone picture keeps
  // neither button.
  const steps = [
    {
      at: index - 1,
      key: 'ArrowLeft',
      id: 'previous',
      label: t.previousImage,
      icon: <ChevronLeft />,
      side: 'left-3',
    },
    {
      at: index + 1,
      key: 'ArrowRight',
      id: 'next',
      label: t.nextImage,
      icon: <ChevronRight />,
      side: 'right-3',
    },
  ].filter(({ at }) => siblings[at])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each picture takes the keys anew
  useEffect(() => area.current!.focus({ preventScroll: true }), [entry.path])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the buttons beside the picture do the same
    <div
      ref={area}
      tabIndex={-1}
      onKeyDown={event => {
        // Looks among the steps that are left, so ArrowLeft on the first picture does nothing,
        // just as its button is absent.
        const step = steps.find(({ key }) => key === event.key)
        if (step) onOpen(siblings[step.at]!.path)
      }}
      className="relative flex min-h-0 flex-1 items-center justify-center p-3 outline-none"
    >
      {children}
      {steps.map(({ at, id, label, icon, side }) => (
        <Button
          key={id}
          variant="secondary"
          size="icon"
          data-ui-id={`folder-files-${id}`}
          aria-label={label}
          title={label}
          onClick={() => onOpen(siblings[at]!.path)}
          className={`absolute top-1/2 -translate-y-1/2 rounded-full ${side}`}
        >
          {icon}
        </Button>
      ))}
    </div>
  )
}

/** The pictures of one folder, as the explorer has them in order. */
export const imageSiblings = (entries: readonly FolderEntry[], path: string) =>
  folderSorted(
    (folderChildren(entries, folderParent(path)) ?? []).filter(entry => folderKind(entry) === 'image'),
    readSort(),
    entry => folderExtension(entry.name),
  )
