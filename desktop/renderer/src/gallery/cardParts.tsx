// The small things that cards, rows and pages of effects share.
import { ArrowDown, Check, CheckCircle2, CopyPlus, LoaderCircle, X } from 'lucide-react'
import { toast } from 'sonner'
import { cn } from '../../../../kits/cn'
import { Button } from '../components/ui/button'
import { percent } from '../lib/percent'
import type { Place } from '../state/appState'
import { useStrings } from '../words/useStrings'
import { downloadFailure } from './failureWords'
import type { GalleryItem } from './items'
import { cancelDownload, downloadEffect, showMine, showPack, useGallery } from './store'

/**
 * Shape and type size shared by the two marks below; they add nothing but their colours.
 */
const MARK = 'inline-flex h-4 shrink-0 items-center rounded px-1 font-medium text-[10px] leading-none'

export const UnfinishedMark = () => (
  <span data-ui-id="gallery-unfinished" className={cn(MARK, 'bg-warning/15 text-warning')}>
    {useStrings().fx.unfinished}
  </span>
)

export const NewMark = () => (
  <span data-ui-id="gallery-new" className={cn(MARK, 'bg-[#1667d0] text-white')}>
    {useStrings().gallery.isNew}
  </span>
)

/** Whether the effect of one side of the gallery is on the other side too. */
export function OriginMark(props: { item: GalleryItem; tab: GalleryTab; small?: boolean }) {
  const { item, tab, small = false } = props
  const { gallery } = useStrings()
  const online = useGallery(state => state.online)
  // The question depends on the side. Explore asks whether a copy is on this computer, which holds
  // offline too. My Effects asks whether the server lists it, and that counts only while online: a
  // listed effect loses its mark when the connection goes.
  const isThere = tab === 'explore' ? item.installed : online && item.listed
  if (!isThere) return null
  const label = tab === 'explore' ? gallery.stateInstalled : gallery.stateOnWeb
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      data-ui-id={`gallery-${small ? 'row' : 'card'}-web-${item.id}`}
      className={cn(
        'flex items-center justify-center rounded-full bg-brand text-brand-foreground shadow-sm',
        small ? 'size-3.5' : 'size-[18px]',
      )}
    >
      <Check className={small ? 'size-2.5' : 'size-3'} strokeWidth={3} />
    </span>
  )
}

/**
 * Taken from Place, so renaming one of these places there shows up here as a type error.
 */
export type GalleryTab = Extract<Place, 'explore' | 'mine'>

/** Downloads an effect and tells how it went. */
function useDownload() {
  const t = useStrings()
  // A failure is always told. Success is told for another copy alone, as the new card may be easy
  // to miss; a first download ends without a toast.
  return async ({ id }: Pick<GalleryItem, 'id'>, again: boolean) => {
    const { id: installedId, failure } = await downloadEffect(id)
    if (failure) toast.error(downloadFailure(t, failure))
    else if (again && installedId) {
      // The action opens the id that the download returned, not the one asked for, because the
      // second copy has an id of its own.
      toast.success(t.gallery.downloadedAgain, {
        action: { label: t.openMine, onClick: () => showPack(installedId) },
      })
    }
  }
}

/**
 * One button with two faces: it starts a download, or shows the progress of one under way and
 * cancels it. The caller passes `progress`, and leaving it undefined means nothing is being
 * downloaded.
 */
export function DownloadButton(props: {
  item: Pick<GalleryItem, 'id'>
  progress?: number
  size?: 'icon-xs' | 'lg'
  /** Another copy of an effect that is here already. */
  again?: boolean
}) {
  const { item, progress, size = 'icon-xs', again = false } = props
  const { gallery } = useStrings()
  const download = useDownload()
  const large = size === 'lg'
  const label = again ? gallery.downloadAgain : gallery.download
  // Compared with undefined and not tested for truth, since a download that has just begun stands
  // at 0 and must be cancellable too.
  if (progress !== undefined) {
    return (
      <Button
        variant={large ? 'outline' : 'ghost'}
        size={large ? 'lg' : 'xs'}
        data-ui-id={large ? 'gallery-download-cancel' : `gallery-cancel-${item.id}`}
        aria-label={gallery.cancelDownload}
        title={gallery.cancelDownload}
        onClick={() => cancelDownload(item.id)}
        className="tabular-nums"
      >
        {large && <LoaderCircle className="animate-spin" />}
        {gallery.downloading(percent(progress))}
        <X />
      </Button>
    )
  }
  // The large button prints its label; the small one is a bare icon and therefore gets the label
  // as its title. Both carry it as aria-label.
  const Icon = again ? CopyPlus : ArrowDown
  return (
    <Button
      variant={large ? 'brand' : 'ghost'}
      size={size}
      data-ui-id={large ? 'gallery-download' : `gallery-download-${again ? 'again-' : ''}${item.id}`}
      aria-label={label}
      title={large ? undefined : label}
      onClick={() => void download(item, again)}
    >
      <Icon />
      {large && label}
    </Button>
  )
}

/**
 * Takes a list of ids, so it serves a single effect as well as a whole pick. The size also chooses
 * the look and the ui id: 'lg' for the brand button, 'sm' for the outlined one in the pick bar.
 */
export function OpenMineButton({ ids, size = 'lg' }: { ids: readonly string[]; size?: 'lg' | 'sm' }) {
  const { openMine } = useStrings()
  const large = size === 'lg'
  return (
    <Button
      variant={large ? 'brand' : 'outline'}
      size={size}
      data-ui-id={large ? 'gallery-open-mine' : 'gallery-pick-open-mine'}
      onClick={() => showMine(ids)}
    >
      <CheckCircle2 />
      {openMine}
    </Button>
  )
}
