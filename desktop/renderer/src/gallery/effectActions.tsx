// What the gallery page does with one effect, from the header of its column or from the menu of its card.

import { CloudUpload, Copy, FolderOpen, PencilLine, Share, Trash2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { toast } from 'sonner'
import type { EffectSection } from '../../../../shared/effectFormat'
import type { EffectView } from '../../../bridge/effects'
import { openOutside } from '../components/openOutside'
import { DropdownMenuItem, DropdownMenuSeparator } from '../components/ui/dropdownMenu'
import { useCopied } from '../lib/useCopied'
import { useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'
import { uploadFailure } from './failureWords'
import type { GalleryItem } from './items'
import { copyEffect, hideEffects, loadGallery, reloadGallery, removeEffects } from './store'
import { withUndo } from './withUndo'

/** Where an effect lies in the Effects folder. */
export const folderOf = ({ group, name }: Pick<EffectView, 'group' | 'name'>) =>
  group ? `${group}/${name}` : name
/**
 * The folder on this computer has the last word; the item's own name serves when there is no local
 * copy. Rename compares against this, not against the title.
 */
export const folderNameOf = ({ local, name }: GalleryItem) => local?.name ?? name

/** Moves several effects to the Trash, once nobody has wanted them back. */
export function trashEffects({ gallery, undo }: Strings, ids: string[], { hidden }: { hidden: () => void }) {
  // Without this, an empty pick would still raise the undo message.
  if (ids.length === 0) return
  withUndo({
    message: gallery.trashedPicked(ids.length),
    undo,
    // The cards vanish at once, though the folders are untouched until `go` runs. The caller's
    // `hidden` comes after the hiding, so it finds the cards already out of the lists.
    hide: () => {
      hideEffects(ids, true)
      hidden()
    },
    unhide: () => hideEffects(ids, false),
    async go() {
      // The hiding is lifted whether the removal succeeds or throws; otherwise an effect that
      // could not be removed would stay out of sight.
      const answers = await removeEffects(ids).finally(() => hideEffects(ids, false))
      // Counts the two bad ends. Four answers with two 'busy' and one 'failed' give 2 and 1, hence
      // two toasts; a count of 0 raises none.
      const [busy, failed] = (['busy', 'failed'] as const).map(
        end => answers.filter(one => one === end).length,
      )
      if (busy) toast.error(gallery.trashPickedFailed(busy))
      if (failed) toast.error(gallery.trashPickedRefused(failed))
    },
  })
}

/** Admins share their effects with everybody. */
export function useUpload() {
  const t = useStrings()
  const isAdmin = useStore(state => state.member?.role === 'admin')
  return {
    // Asks for four things: an admin, a local copy, one that is not legacy, and one that has its
    // source. The server's answer is handled separately in upload.
    can: ({ local }: GalleryItem) => isAdmin && local !== null && !local.legacy && local.source,
    async upload({ id }: GalleryItem) {
      const answer = await bridge().galleryUpload(id)
      if (!answer.ok) toast.error(uploadFailure(t, answer.error))
    },
  }
}

export function useEffectActions(page: {
  web: boolean
  /** The page shows one section, which an effect can leave. */
  oneSection: boolean
  /**
   * Null closes the open effect.
   */
  select: (id: string | null) => void
  /** Opens the rename field, as soon as the effect shows. */
  renameFromCard: (item: GalleryItem) => void
}) {
  const { web, oneSection, select, renameFromCard } = page
  const t = useStrings()
  const { gallery } = t
  const { can, upload } = useUpload()
  const { copy: copyText } = useCopied(() => {})

  // The way of trashEffects for a single effect, with its title in the message. The one id gives
  // one answer, and answers other than 'busy' and 'failed' pass without a word.
  function remove({ id, title }: GalleryItem) {
    withUndo({
      message: gallery.trashedOne(title),
      undo: t.undo,
      hide: () => hideEffects([id], true),
      unhide: () => hideEffects([id], false),
      async go() {
        const [answer] = await removeEffects([id]).finally(() => hideEffects([id], false))
        if (answer === 'busy') toast.error(gallery.removeBusy)
        if (answer === 'failed') toast.error(t.folderFailed.trash)
      },
    })
  }
  // Opens the folder through the main process; the promise is dropped, as nothing here waits for
  // it.
  const reveal = ({ id }: GalleryItem) => void openOutside(bridge().galleryReveal(id))

  // On success the copy becomes the open effect, by the id that came back with it. On failure the
  // selection stays where it was.
  async function copy({ id }: GalleryItem) {
    const made = await copyEffect(id)
    if (!made) return toast.error(gallery.copyFailed)
    toast.success(gallery.copied(made.name))
    select(made.id)
  }

  async function rename(item: GalleryItem, text: string) {
    const name = text.trim()
    // An empty or unchanged name ends quietly. With the folder "Glow", typing " Glow " is trimmed
    // to the same name and asks nothing of the bridge.
    if (!name || name === folderNameOf(item)) return
    // Waits for the lists as well, so a caller that awaits rename goes on after the gallery has
    // been read again.
    if (await bridge().galleryRename(item.id, name)) await loadGallery()
    else toast.error(gallery.renameFailed)
  }

  // Switches between two sections: 'subtitle' goes to 'special', and whatever else to 'subtitle'.
  // Nothing on the page changes until the bridge has agreed.
  async function moveSection({ id, section, title }: GalleryItem) {
    const to: EffectSection = section === 'subtitle' ? 'special' : 'subtitle'
    if (!(await bridge().gallerySection(id, to))) return toast.error(gallery.moveFailed)
    reloadGallery()
    // On a page of one section the effect has just left the list, so its column closes. Under
    // 'all' it is still listed and stays open.
    if (oneSection) select(null)
    const message = to === 'subtitle' ? gallery.movedToSubtitle(title) : gallery.movedToSpecial(title)
    toast.success(message, {
      action: {
        label: t.undo,
        // `section` is the value from before the move, caught in this closure, so undo restores it
        // however the item has changed since. It then opens the effect again, which a page of one
        // section had closed.
        onClick: async () => {
          if (!(await bridge().gallerySection(id, section))) return toast.error(gallery.moveFailed)
          reloadGallery()
          select(id)
        },
      },
    })
  }

  async function exportOne({ id }: GalleryItem) {
    // A single effect takes the same road as a pick, as a list of one. Success is not announced
    // here.
    const answer = await bridge().galleryExportMany([id])
    if (!answer.ok) toast.error(t.exportFailed + answer.error)
  }

  async function copyLocation(item: GalleryItem) {
    // Uses the folder's name and not the title. Group "Intro" with folder "Glow" gives
    // "Effects/Intro/Glow"; without a group it is "Effects/Glow".
    const location = `Effects/${folderOf({ group: item.group, name: folderNameOf(item) })}`
    if (await copyText(location)) toast.success(gallery.locationCopied, { description: location })
  }

  /** What a right-click on the effect's card offers, if anything. */
  function menuOf(item: GalleryItem): ReactNode | null {
    // File actions need a local copy that is not legacy, and My Effects as the side. On Explore,
    // upload is the one entry that can appear.
    const own = !web && item.local !== null && !item.local.legacy
    // Null instead of an empty fragment, so the caller can tell that there is no menu to open.
    if (!own && !can(item)) return null
    return (
      <>
        {own && (
          <>
            <DropdownMenuItem data-ui-id="gallery-card-export" onSelect={() => void exportOne(item)}>
              <Share />
              {gallery.exportPicked}
            </DropdownMenuItem>
            <DropdownMenuItem data-ui-id="gallery-card-rename" onSelect={() => renameFromCard(item)}>
              <PencilLine />
              {gallery.rename}
            </DropdownMenuItem>
            <DropdownMenuItem data-ui-id="gallery-card-copy" onSelect={() => void copy(item)}>
              <Copy />
              {gallery.copy}
            </DropdownMenuItem>
            <DropdownMenuItem data-ui-id="gallery-card-reveal" onSelect={() => reveal(item)}>
              <FolderOpen />
              {gallery.reveal}
            </DropdownMenuItem>
          </>
        )}
        {can(item) && (
          <DropdownMenuItem data-ui-id="gallery-card-upload" onSelect={() => void upload(item)}>
            <CloudUpload />
            {gallery.upload}
          </DropdownMenuItem>
        )}
        {own && (
          <>
            <DropdownMenuSeparator />
            <DropdownMenuItem
              variant="destructive"
              data-ui-id="gallery-card-remove"
              onSelect={() => remove(item)}
            >
              <Trash2 />
              {gallery.remove}
            </DropdownMenuItem>
          </>
        )}
      </>
    )
  }

  return { remove, reveal, copy, rename, moveSection, copyLocation, can, upload, menuOf }
}
