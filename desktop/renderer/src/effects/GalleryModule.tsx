// What a type says about the module that it was made from: notes for whoever edits it, and its files. Clicking one of
// the pictures shows it in place of the effect.
import { ExternalLink, Layers } from 'lucide-react'
import { cn } from '../../../../kits/cn'
import { fileNameOf, galleryUrl, IMAGE, type PackType } from '../player/pack'
import { ryAddress } from '../state/bridge'
import { useStrings } from '../words/useStrings'

/**
 * Keeps no state: the caller holds which picture is picked and gets the clicks through `onPick`.
 * In GalleryEditor that is also the picture of the shown cue, so one can be marked while the live
 * effect is on the stage.
 */
export function GalleryModule(props: {
  effectId: string
  effect: PackType
  picked: string | null
  onPick: (asset: string) => void
}) {
  const { effectId, effect, picked, onPick } = props
  const { gallery } = useStrings()
  // A type that names no module gets no section. The hook above has to stay before this return,
  // since hooks must run in the same order on every render.
  if (!effect.module) return null
  const { name, notes, assets, link, overlays } = effect.module
  // Effects come from anywhere: a link of another kind could run as a script of this page.
  const webLink = link && /^https?:\/\//i.test(link) ? link : null
  return (
    <section data-ui-id="gallery-module" className="flex flex-col gap-2">
      <h3 className="wrap-anywhere font-medium">
        <span className="text-muted-foreground">{gallery.module}</span> {name}
        {webLink && (
          <button
            type="button"
            data-ui-id="gallery-module-link"
            onClick={() => window.open(webLink, '_blank', 'noopener')}
            className="ml-2 inline-flex items-center gap-1 rounded font-normal text-xs underline underline-offset-2 outline-none focus-visible:ring-[3px] focus-visible:ring-ring/50"
          >
            {gallery.openSource}
            <ExternalLink className="size-3" />
          </button>
        )}
      </h3>
      {notes.map((note, index) => (
        <p key={index} className="wrap-anywhere select-text whitespace-pre-wrap text-muted-foreground">
          {note}
        </p>
      ))}
      {assets.length > 0 && (
        <div className="grid grid-cols-4 gap-2">
          {assets.map(asset => (
            <Asset
              key={asset}
              effectId={effectId}
              asset={asset}
              picked={asset === picked}
              hasOverlay={Object.hasOwn(overlays, asset)}
              onPick={onPick}
            />
          ))}
        </div>
      )}
    </section>
  )
}

/**
 * One file of the module. A picture becomes a button with a preview, any other file only a box
 * with its name.
 */
function Asset(props: {
  effectId: string
  asset: string
  picked: boolean
  /**
   * Found with Object.hasOwn, so a file named like something that every object inherits, such as
   * "constructor", doesn't count as having an overlay.
   */
  hasOverlay: boolean
  onPick: (asset: string) => void
}) {
  const { effectId, asset, picked, hasOverlay, onPick } = props
  const { gallery } = useStrings()
  // Shared by both forms below. The overlay mark is placed absolutely, so whatever wraps this must
  // be positioned, which `relative` does in both.
  const content = (
    <>
      {IMAGE.test(asset) && (
        <span
          className={cn(
            'block aspect-square w-full overflow-hidden rounded-md border bg-foreground/4',
            picked && 'border-brand ring-2 ring-brand',
          )}
        >
          <img
            src={ryAddress(galleryUrl(effectId, asset))}
            alt=""
            loading="lazy"
            draggable={false}
            className="size-full object-contain"
          />
        </span>
      )}
      {hasOverlay && (
        <span
          title={gallery.hasOverlay}
          className="absolute top-1 right-1 flex size-5 items-center justify-center rounded bg-black/55 text-white"
        >
          <Layers className="size-3" />
        </span>
      )}
      <span className="mt-0.5 block truncate text-muted-foreground text-xs">{fileNameOf(asset)}</span>
    </>
  )
  // Such a file could not be drawn on the stage, so it never reaches `onPick`. The full path is in
  // the title, as the name below may be cut off.
  if (!IMAGE.test(asset)) {
    return (
      <div title={asset} className="relative min-w-0">
        {content}
      </div>
    )
  }
  // The pressed state tells screen readers what the ring around the preview tells the eye.
  return (
    <button
      type="button"
      data-ui-id="gallery-module-asset"
      title={asset}
      aria-pressed={picked}
      onClick={() => onPick(asset)}
      className="relative min-w-0 rounded-md text-left outline-none focus-visible:ring-[3px] focus-visible:ring-ring/50"
    >
      {content}
    </button>
  )
}
