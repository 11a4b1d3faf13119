// One effect among others: a card in the grid, or a row in the list.
import { type KeyboardEvent, type MouseEvent, memo, type ReactNode, useRef } from 'react'
import { cn } from '../../../../kits/cn'
import { CheckMark } from '../components/ui/checkMark'
import { percent } from '../lib/percent'
import { dateFull } from '../lib/times'
import type { LiveEffect } from '../player/EffectOverlay'
import { galleryUrl } from '../player/pack'
import { liveOf, usePackFiles } from '../player/packFiles'
import { useStrings } from '../words/useStrings'
import { type GalleryTab, NewMark, OriginMark, UnfinishedMark } from './cardParts'
import { coverUrl, type GalleryItem, previewUrl } from './items'
import { PreviewClip, SmallPreview, useNear } from './previews'
import { useGallery } from './store'
import { installedKey } from './usePacks'

/**
 * The ratio for an effect of unknown size. At 0.5625 it lies below 1, so such a card keeps to one
 * column of the grid.
 */
const PORTRAIT = 9 / 16
/** How the core writes the version of a player that was never built. */
const NO_PLAYER = '-'

/**
 * The ratio is width over height and above zero, so callers may multiply by it without a check. A
 * null url means there is no clip to play, which is what lets a card fall back to the live effect.
 */
export type CardFacts = { cls: string; ratio: number; url: string | null; still: string | null }

/**
 * Settles which picture, clip and shape stand for an effect that may be on the server, on this
 * computer or both. The grid card, the list row and the open page call it, so they agree on the
 * same still.
 */
export function cardOf(item: GalleryItem): CardFacts {
  const { id, hash, local } = item
  // The first preview speaks for the whole effect. The list may be empty, hence the optional reads
  // of it below.
  const [preview] = item.previews
  const { width, height } = preview ?? local?.canvas ?? { width: 0, height: 0 }
  // The installed class goes first, because the still below is looked up among the installed ones.
  // An empty class gives way to the next choice too, as || is used and not ??.
  const cls = local?.cls || preview?.class || ''
  // The still has to be of the chosen class, or the card would show one type of the effect and
  // play another.
  const localStill = local?.stills.find(still => still.cls === cls)
  // Index 0 is the preview taken above. One without a clip still gives the card its size and
  // class.
  const url = preview?.clip ? previewUrl(id, 0, hash) : null
  // The server keeps a picture as the cover of an effect that does not move.
  const cover = item.still && item.cover && !url ? coverUrl(item) : null
  // A size of 1920 by 1080 gives 1.78, and a missing size, which is 0 by 0, gives the portrait
  // ratio instead of a division by zero. The local picture goes before the cover, and its v in the
  // address makes a changed picture a new address, so the browser does not show the old one from
  // its cache.
  return {
    cls,
    ratio: width > 0 && height > 0 ? width / height : PORTRAIT,
    url,
    still: localStill ? `${galleryUrl(id, localStill.file)}?v=${localStill.v}` : cover,
  }
}

/**
 * The handler is given the item, so one function can serve all cards and needs no closure for
 * each.
 */
type CardEvent = (event: MouseEvent, item: GalleryItem) => void
/**
 * Picked means chosen for a joint action, open means shown in full. Where both hold, the picked
 * look wins. A card without tabStop gets tabIndex -1: Tab passes it by, but a click or a script
 * can still focus it.
 */
type CardProps = {
  item: GalleryItem
  tab: GalleryTab
  showCreated: boolean
  picked: boolean
  open: boolean
  tabStop: boolean
  onClick: CardEvent
  onPick: CardEvent
  onMenu: CardEvent
}

/**
 * The memo compares props shallowly, so handlers made anew on each render of the parent would undo
 * it. While picking is on, the check mark stays visible on all cards, otherwise on hover, on
 * keyboard focus or when picked. A ratio above 1 takes two columns.
 */
export const EffectCard = memo(function EffectCard(props: CardProps & { picking: boolean }) {
  const { item, tab, showCreated, picked, picking, open, tabStop, onClick, onPick, onMenu } = props
  const card = useRef<HTMLButtonElement>(null)
  const { cls, ratio, url, still } = cardOf(item)
  const near = useNear(card)
  // The live effect is asked for when there is no clip and the card is near the view, so cards far
  // down the grid cost no reading of files.
  const live = useLivePreview(item, cls, url === null && near)
  return (
    <button
      ref={card}
      type="button"
      tabIndex={tabStop ? 0 : -1}
      aria-pressed={picked}
      data-card={item.id}
      data-ui-id={`gallery-card-${item.id}`}
      onClick={event => onClick(event, item)}
      onContextMenu={event => onMenu(event, item)}
      className={cn(
        'group/card flex min-w-0 flex-col gap-1.5 self-start rounded-xl p-1.5 text-left outline-none',
        'transition-[background-color,box-shadow] duration-(--t-press) hover:bg-foreground/5',
        'focus-visible:ring-[3px] focus-visible:ring-ring/50',
        ratio > 1 && 'col-span-2',
        open && !picked && 'bg-accent ring-2 ring-brand/70',
        picked && 'bg-brand/12 ring-2 ring-brand hover:bg-brand/16',
      )}
    >
      <span className="relative block w-full overflow-hidden rounded-lg">
        <PreviewClip
          key={`${item.id} ${item.hash}`}
          url={url}
          still={still}
          live={live}
          waiting={item.local?.build.state === 'building'}
          ratio={ratio}
        />
        <PickCheck
          uiId={`gallery-card-pick-${item.id}`}
          checked={picked}
          onPick={event => onPick(event, item)}
          round
          className={cn(
            'absolute top-2 left-2 opacity-0 transition-opacity duration-(--t-press)',
            'group-hover/card:opacity-100 group-focus-visible/card:opacity-100',
            (picked || picking) && 'opacity-100',
          )}
        />
        <span className="absolute right-2 bottom-2">
          <OriginMark item={item} tab={tab} />
        </span>
      </span>
      <span className="flex w-full min-w-0 items-center gap-1 px-0.5">
        <Title item={item} />
      </span>
      {showCreated && (
        <Created item={item} uiId={`gallery-card-created-${item.id}`} className="-mt-1 px-0.5" />
      )}
    </button>
  )
})

/**
 * The row has no live preview: an effect without clip and still passes null for both to the small
 * picture. The picture box is 36 px high, so a 9:16 effect gets a width of 36 × 0.5625, rounded to
 * 20 px, while one at least as wide as high fills the width of the box.
 */
export const EffectRow = memo(function EffectRow(props: CardProps) {
  const { item, tab, showCreated, picked, open, tabStop, onClick, onPick, onMenu } = props
  const { ratio, url, still } = cardOf(item)
  return (
    <button
      type="button"
      tabIndex={tabStop ? 0 : -1}
      aria-pressed={picked}
      data-card={item.id}
      data-ui-id={`gallery-row-${item.id}`}
      onClick={event => onClick(event, item)}
      onContextMenu={event => onMenu(event, item)}
      className={cn(
        'flex w-full min-w-0 items-center gap-3 rounded-lg px-2 py-1.5 text-left outline-none',
        'transition-colors duration-(--t-press) hover:bg-foreground/5 focus-visible:ring-[3px] focus-visible:ring-ring/50',
        open && !picked && 'bg-accent',
        picked && 'bg-brand/12 hover:bg-brand/16',
      )}
    >
      <PickCheck
        uiId={`gallery-row-pick-${item.id}`}
        checked={picked}
        onPick={event => onPick(event, item)}
        className="relative"
      />
      <span className="flex h-9 w-14 shrink-0 items-center justify-center">
        <span
          className="block overflow-hidden rounded"
          style={{ width: ratio >= 1 ? '100%' : Math.round(36 * ratio) }}
        >
          <SmallPreview key={`${item.id} ${item.hash}`} url={url} still={still} ratio={ratio} />
        </span>
      </span>
      <span className="flex min-w-0 flex-1 items-center gap-1.5">
        <Title item={item} />
      </span>
      {showCreated && (
        <Created
          item={item}
          uiId={`gallery-row-created-${item.id}`}
          className="@max-[420px]/cards:hidden shrink-0"
        />
      )}
      <span data-ui-id={`gallery-row-state-${item.id}`} className="flex w-4 shrink-0 justify-center">
        <OriginMark item={item} tab={tab} small />
      </span>
    </button>
  )
})

/**
 * Returns a fragment, so name, mark and progress become direct children of the flex line of the
 * card or row. The name is the part that shrinks. An unfinished effect shows that mark even when
 * it is also new.
 */
function Title({ item }: { item: GalleryItem }): ReactNode {
  const { gallery } = useStrings()
  const isNew = useGallery(state => state.fresh.has(item.id))
  // Undefined means no download. The check below compares with undefined, since a download at 0
  // has to show as well.
  const progress = useGallery(state => state.progress.get(item.id))
  return (
    <>
      <span className="min-w-0 truncate font-medium" title={item.title}>
        {item.title}
      </span>
      {item.local?.unfinished ? <UnfinishedMark /> : isNew && <NewMark />}
      {progress !== undefined && (
        <span className="ml-auto shrink-0 text-muted-foreground text-xs tabular-nums">
          {gallery.downloading(percent(progress))}
        </span>
      )}
    </>
  )
}

function Created({ item, uiId, className }: { item: GalleryItem; uiId: string; className: string }) {
  const { gallery } = useStrings()
  // Stands after the hook, because hooks have to run in the same order on each render.
  if (!item.createdAt) return null
  return (
    <span
      data-ui-id={uiId}
      title={gallery.createdAt(item.createdAt)}
      className={cn('truncate text-muted-foreground text-xs leading-4 tabular-nums', className)}
    >
      {dateFull(item.createdAt)}
    </span>
  )
}

/** It stands inside a button, so it is none itself; with the keyboard the card is picked by Space. */
function PickCheck(props: {
  uiId: string
  checked: boolean
  onPick: (event: MouseEvent) => void
  /**
   * Also tells the mark that it lies on a picture, as it does in the grid but not in the list.
   */
  round?: boolean
  /**
   * Has to position the span, as absolute or relative: the before element that widens the
   * clickable area by 0.5rem on each side is placed against it.
   */
  className: string
}) {
  const { uiId, checked, onPick, round = false, className } = props
  const { gallery } = useStrings()
  return (
    // biome-ignore lint/a11y/useSemanticElements: no control may stand inside a button
    // biome-ignore lint/a11y/useFocusableInteractive: the card has the focus
    // biome-ignore lint/a11y/useKeyWithClickEvents: Space on the card does the same
    <span
      role="checkbox"
      aria-checked={checked}
      aria-label={gallery.pick}
      title={gallery.pick}
      data-ui-id={uiId}
      data-no-marquee
      onClick={event => {
        // Without this the click would go on to the button around it and count as a click on the
        // card too.
        event.stopPropagation()
        onPick(event)
      }}
      className={cn('before:absolute before:-inset-2', className)}
    >
      <CheckMark checked={checked} round={round} onPicture={round} />
    </span>
  )
}

/** The effect itself, for effects on this computer of which the server has no clip. Read once the card is near. */
function useLivePreview(item: GalleryItem, cls: string, wanted: boolean): LiveEffect | null {
  const { local } = item
  // A hook may not be skipped, so the condition goes into its arguments, as nulls.
  const reads = wanted && local !== null
  // The last files read may belong to another effect, so the id is compared before they are shown.
  const { last } = usePackFiles(reads ? item.id : null, reads ? installedKey(local) : null)
  // Without a player there is no page yet: loading it would only hold up those that have one.
  return last?.id === item.id && last.version !== NO_PLAYER ? liveOf(last, cls) : null
}

/** The card to which an arrow key leads, by where the cards are on the screen. */
export function nextCard(
  area: HTMLElement,
  from: HTMLElement,
  key: KeyboardEvent['key'],
): HTMLElement | null {
  // Expects one of the four arrow keys. Another key would count as ArrowDown, so the caller has to
  // sort them out first.
  const sideways = key === 'ArrowLeft' || key === 'ArrowRight'
  const sign = key === 'ArrowLeft' || key === 'ArrowUp' ? -1 : 1
  const cards = [...area.querySelectorAll<HTMLElement>('[data-card]')]
  const own = from.getBoundingClientRect()
  // Up and down compare centres, not left edges, because a wide card covers two columns.
  const centre = ({ left, width }: DOMRect) => left + width / 2
  let nearest: { card: HTMLElement; distance: number } | null = null
  for (const card of cards) {
    if (card === from) continue
    const place = card.getBoundingClientRect()
    // Positive in the direction of the key: with ArrowUp, from a top of 300 to a top of 100, it is
    // -1 × (100 - 300) = 200.
    const ahead = sign * (sideways ? place.left - own.left : place.top - own.top)
    const aside = Math.abs(sideways ? place.top - own.top : centre(place) - centre(own))
    // The 4 px forgive small differences in place. Sideways a card has to be in the same row; up
    // and down this drops the cards of the own row.
    if (ahead < 4 || (sideways && aside > 4)) continue
    // Being aside costs less than being far. Going down, a card 200 px below counts 200, and one
    // 190 px below but 110 px aside counts 190 + 33 = 223, so the first wins. On a tie the earlier
    // card in the document stays.
    const distance = ahead + 0.3 * aside
    if (!nearest || distance < nearest.distance) nearest = { card, distance }
  }
  // Up and down stop at the edge with null. Sideways goes on to the neighbour in document order,
  // so ArrowRight at the end of a row leads to the start of the next.
  if (nearest || !sideways) return nearest?.card ?? null
  // Before the first and after the last card the index finds nothing, which becomes null.
  return cards[cards.indexOf(from) + sign] ?? null
}
