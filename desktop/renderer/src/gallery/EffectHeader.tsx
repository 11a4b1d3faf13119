// The line above an open effect: its name and what can be done with it.
import {
  ChevronLeft,
  CloudUpload,
  Copy,
  FolderOpen,
  LoaderCircle,
  MapPin,
  PencilLine,
  Rows3,
  Trash2,
  X,
} from 'lucide-react'
import { type MouseEvent, type ReactNode, useRef } from 'react'
import { MoreTrigger } from '../components/MoreTrigger'
import { Button } from '../components/ui/button'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
} from '../components/ui/dropdownMenu'
import { RenameField } from '../components/ui/renameField'
import { aiItemAttrs } from '../lib/aiItem'
import { useStrings } from '../words/useStrings'
import { DownloadButton } from './cardParts'
import { folderNameOf, folderOf, type useEffectActions } from './effectActions'
import type { GalleryItem } from './items'

/**
 * Taken from what the hook returns, so the two cannot drift apart.
 */
type Actions = ReturnType<typeof useEffectActions>

/**
 * The parent holds the rename state: null shows the title, a string opens the field with that
 * text. Back and close both call onClose, and the width of the gallery decides which one is seen:
 * back below 640 px, close from there on. Download is offered again on the web side for a listed
 * effect that is already here, while reveal, copy and the menu are for the own side.
 */
export function EffectHeader(props: {
  item: GalleryItem
  web: boolean
  progress: number | undefined
  renaming: string | null
  onRenaming: (text: string | null) => void
  actions: Actions
  onClose: () => void
}) {
  const { item, web, progress, renaming, onRenaming, actions, onClose } = props
  const { gallery } = useStrings()
  const { local, title } = item
  // Also tells the type checker that local is not null, which the copy button relies on when it
  // reads local.legacy.
  const mine = !web && local !== null
  return (
    <header
      {...(local && aiItemAttrs({ path: `${local.folder}/`, label: title }))}
      className="flex h-11 shrink-0 items-center gap-1 border-b pr-2 pl-4"
    >
      <HeaderButton
        uiId="gallery-back"
        label={gallery.backToCards}
        onClick={onClose}
        className="@min-[640px]/gallery:hidden -ml-2"
      >
        <ChevronLeft />
      </HeaderButton>
      {renaming === null ? (
        <h2
          className="min-w-0 flex-1 truncate font-semibold"
          title={folderOf({ ...item, name: folderNameOf(item) })}
        >
          {title}
        </h2>
      ) : (
        <RenameField
          text={renaming}
          label={gallery.rename}
          uiId="gallery-rename-input"
          className="-ml-2 h-7 flex-1 px-2 font-semibold"
          onDone={text => {
            // The field closes first and does not wait for the rename, which runs on by itself. A
            // null text means there is no new name, so the effect is left as it is.
            onRenaming(null)
            if (text !== null) void actions.rename(item, text)
          }}
        />
      )}
      {local?.build.state === 'building' && (
        <LoaderCircle
          data-ui-id="gallery-building"
          aria-label={gallery.building}
          className="mx-1 size-4 shrink-0 animate-spin text-muted-foreground"
        >
          <title>{gallery.building}</title>
        </LoaderCircle>
      )}
      {web && local && item.listed && <DownloadButton item={item} progress={progress} again />}
      {mine && (
        <>
          <HeaderButton uiId="gallery-reveal" label={gallery.reveal} onClick={() => actions.reveal(item)}>
            <FolderOpen />
          </HeaderButton>
          <HeaderButton
            uiId="gallery-copy"
            label={gallery.copy}
            disabled={local.legacy}
            // Of a double click one copy is wanted.
            onClick={({ detail }) => detail < 2 && void actions.copy(item)}
          >
            <Copy />
          </HeaderButton>
          <MoreMenu item={item} actions={actions} onRename={() => onRenaming(folderNameOf(item))} />
        </>
      )}
      <HeaderButton
        uiId="gallery-close"
        label={gallery.close}
        onClick={onClose}
        className="@max-[640px]/gallery:hidden"
      >
        <X />
      </HeaderButton>
    </header>
  )
}

/**
 * The button shows an icon alone, so the label serves as its name for screen readers and as its
 * tooltip.
 */
function HeaderButton(props: {
  uiId: string
  label: string
  disabled?: boolean
  /**
   * The event is passed on because copying reads its click count: 1 for a single click, 2 for the
   * second click of a double one, which is dropped, and 0 from the keyboard, which passes.
   */
  onClick: (event: MouseEvent) => void
  className?: string
  children: ReactNode
}) {
  // What is left, from onClick to the children, goes to the button unchanged.
  const { uiId, label, ...rest } = props
  return (
    <Button variant="ghost" size="icon-xs" data-ui-id={uiId} aria-label={label} title={label} {...rest} />
  )
}

/**
 * Renaming takes two steps here: choosing the entry leaves a note, and the field opens once the
 * menu has closed. A legacy effect keeps just reveal and remove; the entries between them are left
 * out. Upload appears when actions.can agrees.
 */
function MoreMenu({
  item,
  actions,
  onRename,
}: {
  item: GalleryItem
  actions: Actions
  /**
   * Called after the menu has closed, not at the moment of the choice.
   */
  onRename: () => void
}) {
  const { gallery } = useStrings()
  // A ref and not state, since the close handler has to see the new value at once and nothing on
  // the screen depends on it.
  const renames = useRef(false)
  return (
    <DropdownMenu>
      <MoreTrigger uiId="gallery-more" />
      <DropdownMenuContent
        align="end"
        onCloseAutoFocus={event => {
          // Until now the menu would have taken the focus back from the field.
          if (!renames.current) return
          // Cleared before anything else, or the next closing, say by Escape, would open the
          // rename field again.
          renames.current = false
          // Stops the menu from handing the focus back to its trigger, so that the field opened
          // next can keep it.
          event.preventDefault()
          onRename()
        }}
      >
        <DropdownMenuItem data-ui-id="gallery-reveal-menu" onSelect={() => actions.reveal(item)}>
          <FolderOpen />
          {gallery.reveal}
        </DropdownMenuItem>
        {!item.local?.legacy && (
          <>
            <DropdownMenuItem
              data-ui-id="gallery-rename"
              onSelect={() => {
                // Opening the field right here would put it on the screen while the menu still
                // holds the focus.
                renames.current = true
              }}
            >
              <PencilLine />
              {gallery.rename}
            </DropdownMenuItem>
            <DropdownMenuItem
              data-ui-id="gallery-copy-location"
              onSelect={() => void actions.copyLocation(item)}
            >
              <MapPin />
              {gallery.copyLocation}
            </DropdownMenuItem>
            <DropdownMenuItem
              data-ui-id="gallery-move-section"
              onSelect={() => void actions.moveSection(item)}
            >
              <Rows3 />
              {item.section === 'subtitle' ? gallery.moveToSpecial : gallery.moveToSubtitle}
            </DropdownMenuItem>
            {actions.can(item) && (
              <DropdownMenuItem data-ui-id="gallery-upload" onSelect={() => void actions.upload(item)}>
                <CloudUpload />
                {gallery.upload}
              </DropdownMenuItem>
            )}
          </>
        )}
        <DropdownMenuSeparator />
        <DropdownMenuItem
          variant="destructive"
          data-ui-id="gallery-remove"
          onSelect={() => actions.remove(item)}
        >
          <Trash2 />
          {gallery.remove}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
