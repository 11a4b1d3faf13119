// What can be done with the picked cards, and how it goes.
import { Download, LoaderCircle, Share, Trash2, X } from 'lucide-react'
import { cn } from '../../../../kits/cn'
import type { ExportTask } from '../../../bridge/exports'
import { Button } from '../components/ui/button'
import { Morph } from '../lib/motion'
import { percentUnderWay } from '../lib/percent'
import { bridge } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import { type GalleryTab, OpenMineButton } from './cardParts'
import type { GalleryItem } from './items'
import { useGallery } from './store'

/**
 * `count` is just for the text. `missing` feeds the download button, while `usable` decides
 * whether trash and export can be pressed and which effects the open button shows. The parent does
 * the work; the one thing done here directly is stopping an export.
 */
export function PickBar(props: {
  tab: GalleryTab
  count: number
  usable: GalleryItem[]
  missing: GalleryItem[]
  refusal: string
  exporting: ExportTask | null
  onClear: () => void
  onDownload: () => void
  onTrash: () => void
  onExport: () => void
}) {
  const { tab, count, usable, missing, refusal, exporting, onClear, onDownload, onTrash, onExport } = props
  const { gallery, exports: queue } = useStrings()
  // One missing effect under way is enough. With three missing and one of them downloading, the
  // button still reads three but spins and takes no click, so the batch is not started twice.
  const downloading = useGallery(({ progress }) => missing.some(({ id }) => progress.has(id)))
  // Trash and export share this condition: there must be something to work on, and no export may
  // be under way. That keeps the effects being exported from being trashed from this bar.
  const disabled = usable.length === 0 || exporting !== null
  // Given just for the lack of usable cards; a running export is already told by the text on the
  // left. It sits on the span around both buttons, so one title serves the two.
  const hint = usable.length === 0 ? gallery.downloadFirst : undefined

  // The order of the checks is the order of importance: a refusal hides even a running export, and
  // the number of picked cards shows when neither is there.
  function stateText() {
    if (refusal) return refusal
    if (!exporting) return gallery.picked(count)
    const { state, part, progress } = exporting
    // A task that is running but has no part yet still reads as queued, since there are no numbers
    // to show. With part.at 2 and part.of 5, the text gets 2, 5 and the percentage.
    if (state !== 'running' || !part) return queue.queued
    return gallery.exportingPicked(part.at, part.of, percentUnderWay(progress))
  }
  return (
    <div
      data-ui-id="gallery-pick-actions"
      className={cn(
        'motion-rise absolute inset-x-3 bottom-3 z-10 mx-auto flex w-fit flex-wrap items-center gap-1.5',
        'rounded-xl border bg-popover p-1.5 pl-3 shadow-panel',
      )}
    >
      <span
        data-ui-id="gallery-pick-state"
        title={refusal || undefined}
        className={cn('mr-1 min-w-0 truncate tabular-nums', refusal && 'text-failure')}
      >
        {stateText()}
      </span>
      {exporting && (
        <Button
          variant="outline"
          size="sm"
          data-ui-id="gallery-pick-stop"
          onClick={() => void bridge().exportCancel(exporting.id)}
        >
          {gallery.srt.stop}
        </Button>
      )}
      <Button
        variant="ghost"
        size="icon-xs"
        data-ui-id="gallery-pick-clear"
        aria-label={gallery.clearPicked}
        title={gallery.clearPicked}
        disabled={exporting !== null}
        onClick={onClear}
      >
        <X />
      </Button>
      {tab === 'explore' && (
        <Morph state={missing.length > 0 ? 'download' : 'open'}>
          {missing.length > 0 ? (
            <Button
              variant="brand"
              size="sm"
              data-ui-id="gallery-pick-download"
              disabled={downloading}
              onClick={onDownload}
            >
              {downloading ? <LoaderCircle className="animate-spin" /> : <Download />}
              {gallery.downloadPicked(missing.length)}
            </Button>
          ) : (
            <OpenMineButton size="sm" ids={usable.map(({ id }) => id)} />
          )}
        </Morph>
      )}
      <span title={hint} className="flex gap-1.5">
        <Button
          variant="outline"
          size="sm"
          data-ui-id="gallery-pick-trash"
          disabled={disabled}
          onClick={onTrash}
        >
          <Trash2 />
          {gallery.remove}
        </Button>
        <Button
          variant="outline"
          size="sm"
          data-ui-id="gallery-pick-export"
          disabled={disabled}
          onClick={onExport}
        >
          {exporting ? <LoaderCircle className="animate-spin" /> : <Share />}
          {gallery.exportPicked}
        </Button>
      </span>
    </div>
  )
}
