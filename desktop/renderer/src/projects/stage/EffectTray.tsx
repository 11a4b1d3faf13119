// The cards of found or made effects under a player. The screen that shows them decides what a press does.

import { BookmarkCheck, Eye, EyeOff } from 'lucide-react'
import { type MouseEvent, type ReactNode, useEffect, useRef } from 'react'
import { cn } from '../../../../../kits/cn'
import { Bar } from '../../components/progress'
import { CheckMark } from '../../components/ui/checkMark'
import { NewMark } from '../../gallery/cardParts'
import { leaveFocus } from '../../player/Transport'
import { useStrings } from '../../words/useStrings'

/**
 * Most optional fields work as switches for parts of the card: leaving one undefined takes its
 * part away, while false still draws it in its off state. So kept: false gives an empty tick and a
 * dimmed picture, and kept: undefined gives no tick and full strength. Give a card kept or ticked
 * but not both, since both ticks stand in the same corner.
 */
export type TrayItem = {
  id: string
  title: string
  /** The colour of the card's dot. */
  dot: string
  /**
   * Drawn inside the layer that fades to 40% when kept is false; the progress bar and the marks
   * lie outside that layer and stay at full strength.
   */
  picture: ReactNode
  /** How far its making has come. */
  p?: number
  /** Its making ended without an effect: by a failure, or because it was stopped. */
  unmade?: 'failed' | 'stopped'
  /** Given where the member chooses what is extracted. */
  kept?: boolean
  /** Given where the member selects cards. */
  ticked?: boolean
  /** Given where a picture shows or hides the element. */
  shown?: boolean
  /** It is in My Effects. */
  saved?: boolean
  fresh?: boolean
}

/**
 * The second argument is the state that is wanted, not the one that was: a card with shown true
 * calls onShow(id, false).
 */
type Switch = (id: string, on: boolean) => void

/**
 * The largest number of cards drawn roomy. With 8 the columns are at least 148px wide; with 9 they
 * may shrink to 128px and the pictures get lower.
 */
const FULL = 8
/**
 * How many blank cards stand in while loading. With awaitsFirst there is one more in front, so
 * seven.
 */
const PLACEHOLDERS = 6

/**
 * Holds no state of its own: the pick, the ticks and the order come in as props, and each press
 * goes out through a callback with the card's id. A press shows only once the owner passes changed
 * props back.
 */
export function EffectTray(props: {
  items: TrayItem[]
  picked: string | null
  onPick: (id: string) => void
  onKeep?: Switch
  onTick?: Switch
  onShow?: Switch
  onMenu?: (event: MouseEvent, id: string) => void
  /**
   * Blank cards take the place of the items while this is true. Items passed along with it are not
   * drawn, though they still count towards the density.
   */
  loading: boolean
  /** One more is on its way that will stand first. Its place is kept, so that no card moves under the pointer. */
  awaitsFirst?: boolean
}) {
  // What is left in actions is the callbacks alone, handed to each card as they are. A new prop
  // that is not a callback for the card has to be taken out here, or it is spread into the cards
  // too.
  const { items, picked, loading, awaitsFirst = false, ...actions } = props
  const tray = useRef<HTMLDivElement>(null)
  // The awaited card counts as if it were there. With 8 items and one awaited the sum is 9, so the
  // tray is dense already, and it stays so when the ninth item replaces the blank one. Without
  // this the columns would change width at that moment.
  const full = items.length + Number(awaitsFirst) > FULL
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new pick and new cards both may hide the picked one
  useEffect(() => {
    // Only the picked card carries data-picked, because an undefined value leaves the attribute
    // out. With no pick nothing is found and nothing scrolls, and "nearest" leaves a card alone
    // that is already in full view.
    tray.current?.querySelector('[data-picked]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [picked, items.length])
  return (
    <div
      ref={tray}
      data-ui-id="effects"
      className="grid gap-2"
      style={{ gridTemplateColumns: `repeat(auto-fill, minmax(${full ? 128 : 148}px, 1fr))` }}
    >
      {awaitsFirst && <Placeholder card={0} />}
      {loading
        ? Array.from({ length: PLACEHOLDERS }, (_, index) => <Placeholder key={index} card={index} />)
        : items.map((item, index) => (
            <Card
              key={item.id}
              item={item}
              index={index}
              picked={item.id === picked}
              full={full}
              {...actions}
            />
          ))}
    </div>
  )
}

/**
 * Draws 45 squares in 9 columns, thus 5 rows, that blink out of step. The delay comes from the
 * indexes and not from chance, so a new render does not disturb it: square 4 of card 0 gives 28 %
 * 23 = 5 and waits 0.3s, the same square of card 1 gives 33 % 23 = 10 and waits 0.6s. The longest
 * wait is 22 × 0.06 = 1.32s, within one blink of 2.6s.
 */
const Placeholder = ({ card }: { card: number }) => (
  <div aria-hidden className="pointer-events-none rounded-lg p-1.5">
    <div className="grid h-24 grid-cols-9 gap-px overflow-hidden rounded-md">
      {Array.from({ length: 45 }, (_, square) => (
        <span
          key={square}
          className="bg-foreground/9 motion-safe:animate-[mosaic-blink_2.6s_ease-in-out_infinite]"
          style={{ animationDelay: `${((square * 7 + card * 5) % 23) * 0.06}s` }}
        />
      ))}
    </div>
    <div className="mt-2.5 mb-1 h-2.5 w-2/3 rounded-full bg-foreground/9" />
  </div>
)

/**
 * The eye and the ticks are siblings of the large pick button, not children: a button may not hold
 * another, and this way a press on them does not pick the card as well. The context menu hangs on
 * the wrapper, so it opens from any of them.
 */
function Card(props: {
  item: TrayItem
  index: number
  picked: boolean
  /**
   * Lowers the picture only; the width follows from the columns of the tray.
   */
  full: boolean
  onPick: (id: string) => void
  onKeep?: Switch
  onTick?: Switch
  onShow?: Switch
  onMenu?: (event: MouseEvent, id: string) => void
}) {
  const { item, index, picked, full, onPick, onKeep, onTick, onShow, onMenu } = props
  const { seg, pic } = useStrings()
  const { id, title, kept, ticked, shown } = item
  // The icon tells the present state and the label tells what a press will do: a shown element has
  // the open eye and the words for hiding it. An undefined shown also lands on EyeOff, but then
  // the button is not drawn.
  const Sight = shown ? Eye : EyeOff
  const sightLabel = shown ? pic.hide : pic.show
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu key on the button inside opens the menu too
    <div
      data-ui-id={`effect-${index}`}
      data-ai-instance={title}
      data-picked={picked ? '' : undefined}
      onContextMenu={onMenu && (event => onMenu(event, id))}
      className={cn(
        'motion-fade relative min-w-0 rounded-lg transition-[background-color,box-shadow] duration-(--t-press)',
        picked ? 'bg-accent ring-2 ring-brand' : 'hover:bg-accent/60',
      )}
    >
      <button
        type="button"
        data-ui-id="effect-pick"
        data-ai-instance={title}
        aria-pressed={picked}
        title={title}
        onClick={event => {
          leaveFocus(event)
          onPick(id)
        }}
        className={
          'block w-full rounded-lg p-1.5 text-left outline-none focus-visible:ring-[3px] focus-visible:ring-ring/50'
        }
      >
        <span
          className={cn('relative block overflow-hidden rounded-md bg-foreground/8', full ? 'h-20' : 'h-24')}
        >
          <span
            className={cn(
              'absolute inset-0 transition-opacity duration-(--t-in)',
              kept === false && 'opacity-40',
            )}
          >
            {item.picture}
          </span>
          {item.p !== undefined && (
            <span className="absolute inset-x-0 bottom-0 bg-background/85 px-2 py-1">
              <Bar p={item.p} label={title} />
            </span>
          )}
          {item.unmade && (
            <span
              className={cn(
                'absolute inset-x-0 bottom-0 px-2 py-0.5 text-center text-white text-xs',
                item.unmade === 'failed' ? 'bg-destructive' : 'bg-black/65',
              )}
            >
              {seg.notMade}
            </span>
          )}
          {item.saved && (
            <span
              role="img"
              data-ui-id={`effect-saved-${index}`}
              aria-label={pic.saved}
              title={pic.saved}
              className="pointer-events-none absolute right-1.5 bottom-1.5 rounded bg-black/55 p-0.5 text-white"
            >
              <BookmarkCheck className="size-3.5" />
            </span>
          )}
        </span>
        <span
          className={cn('mt-1.5 flex items-center gap-1.5 px-0.5', kept === false && 'text-muted-foreground')}
        >
          <span className={cn('size-2 shrink-0 rounded-full', item.dot)} />
          <span className="min-w-0 flex-1 truncate">{title}</span>
          {item.fresh && <NewMark />}
        </span>
      </button>
      {shown !== undefined && onShow && (
        <button
          type="button"
          data-ui-id={`effect-show-${index}`}
          aria-pressed={shown}
          aria-label={sightLabel}
          title={sightLabel}
          onClick={() => onShow(id, !shown)}
          className={
            'absolute top-2.5 right-2.5 rounded bg-black/45 p-1 text-white outline-none hover:bg-black/65 ' +
            'focus-visible:ring-[3px] focus-visible:ring-ring/60'
          }
        >
          <Sight className="size-3.5" />
        </button>
      )}
      {kept !== undefined && onKeep && (
        <Tick
          on={kept}
          label={kept ? seg.exclude : seg.include}
          uiId={`effect-keep-${index}`}
          onChange={on => onKeep(id, on)}
        />
      )}
      {ticked !== undefined && onTick && (
        <Tick
          on={ticked}
          label={ticked ? pic.untick : pic.tick}
          uiId={`effect-tick-${index}`}
          onChange={on => onTick(id, on)}
        />
      )}
    </div>
  )
}

/**
 * A controlled checkbox: it reports the opposite of on and keeps nothing, so the mark changes only
 * when the owner passes the new value back. As a real button it answers to Space and Enter without
 * a key handler.
 */
function Tick(props: { on: boolean; label: string; uiId: string; onChange: (on: boolean) => void }) {
  const { on, label, uiId, onChange } = props
  return (
    // biome-ignore lint/a11y/useSemanticElements: an input does not hold the drawn mark
    <button
      type="button"
      role="checkbox"
      aria-checked={on}
      aria-label={label}
      title={label}
      data-ui-id={uiId}
      onClick={() => onChange(!on)}
      // Easier to hit than the mark is large.
      className={
        'absolute top-2.5 left-2.5 rounded-[4px] outline-none before:absolute before:-inset-2 ' +
        'focus-visible:ring-[3px] focus-visible:ring-brand/60'
      }
    >
      <CheckMark checked={on} onPicture />
    </button>
  )
}
