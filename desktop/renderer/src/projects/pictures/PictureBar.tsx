// What can be done with the ticked and shown elements of a picture, all at once.
import { Bookmark, Eye, EyeOff, Trash2 } from 'lucide-react'
import { cn } from '../../../../../kits/cn'
import { Button } from '../../components/ui/button'
import { CheckMark } from '../../components/ui/checkMark'
import { useStrings } from '../../words/useStrings'

/**
 * The bar keeps no state: the counts decide which buttons work and what they say, and each click
 * goes to the caller, who knows which elements are meant.
 */
export function PictureBar(props: {
  /**
   * Runs from 0 to `count`; the two ends switch off "none" and "all".
   */
  ticked: number
  shown: number
  /**
   * Comes from the caller and is not worked out from `shown` here. It switches off "show all",
   * while a `shown` of 0 switches off "show none".
   */
  allShown: boolean
  count: number
  /** How many of the ticked are not in My Effects. */
  unsaved: number
  /**
   * Holds back saving and deleting only; ticking and showing go on working.
   */
  busy: boolean
  /**
   * While this is below `count`, the status line adds how far it has come: 3 of 5 is told, 5 of 5
   * is not. A refusal takes the place of the whole line.
   */
  made: number
  /** Why the last save did not work. */
  refused: string | null
  /**
   * True ticks all elements, false none; the checkbox and both buttons share it.
   */
  onTickAll: (on: boolean) => void
  onShowAll: (on: boolean) => void
  /**
   * Saving goes by `unsaved` and deleting by `ticked`: with 5 ticked and 2 of them unsaved, the
   * buttons speak of 2 and 5. With none unsaved, only deleting is left.
   */
  onSave: () => void
  onDelete: () => void
}) {
  const { ticked, shown, allShown, count, unsaved, busy, made, refused } = props
  const { onTickAll, onShowAll, onSave, onDelete } = props
  const { pic } = useStrings()
  // Zero of zero counts as all, too.
  const all = ticked === count
  // The label tells what a click will do, not how things stand: with 2 of 5 ticked the box is
  // mixed, the label says tick all, and the click ticks all.
  const toggle = all ? pic.tickNone : pic.tickAll
  return (
    <div
      role="toolbar"
      aria-label={pic.ticked(ticked, count)}
      data-ui-id="pic-bar"
      className="flex flex-wrap items-center gap-1.5 rounded-lg border bg-card px-2 py-1.5"
    >
      {/* biome-ignore lint/a11y/useSemanticElements: an input does not hold the drawn mark */}
      <button
        type="button"
        role="checkbox"
        aria-checked={all ? true : ticked > 0 ? 'mixed' : false}
        aria-label={toggle}
        title={toggle}
        data-ui-id="pic-tick-toggle"
        onClick={() => onTickAll(!all)}
        className="rounded-[4px] p-1 outline-none focus-visible:ring-[3px] focus-visible:ring-ring/50"
      >
        <CheckMark checked={all ? true : ticked > 0 ? 'mixed' : false} />
      </button>
      <span
        role="status"
        data-ui-id={refused ? 'pic-refused' : 'pic-ticked'}
        className={cn('mr-1 tabular-nums', refused ? 'text-failure' : 'text-muted-foreground')}
      >
        {refused ??
          [pic.ticked(ticked, count), made < count && pic.kitchen.someExtracted(made, count)]
            .filter(Boolean)
            .join(' · ')}
      </span>
      <Button
        variant="ghost"
        size="sm"
        data-ui-id="pic-select-all"
        disabled={all}
        onClick={() => onTickAll(true)}
      >
        {pic.tickAll}
      </Button>
      <Button
        variant="ghost"
        size="sm"
        data-ui-id="pic-select-none"
        disabled={ticked === 0}
        onClick={() => onTickAll(false)}
      >
        {pic.tickNone}
      </Button>
      <span aria-hidden className="mx-0.5 h-5 border-l" />
      <Button
        variant="ghost"
        size="sm"
        data-ui-id="pic-show-all"
        disabled={allShown}
        onClick={() => onShowAll(true)}
      >
        <Eye />
        {pic.showAll}
      </Button>
      <Button
        variant="ghost"
        size="sm"
        data-ui-id="pic-show-none"
        disabled={shown === 0}
        onClick={() => onShowAll(false)}
      >
        <EyeOff />
        {pic.showNone}
      </Button>
      <span className="ml-auto flex flex-wrap gap-1.5">
        <Button
          variant="brand"
          size="sm"
          data-ui-id="pic-save"
          disabled={busy || unsaved === 0}
          onClick={onSave}
        >
          <Bookmark />
          {pic.save(unsaved)}
        </Button>
        <Button
          variant="ghost"
          size="sm"
          data-ui-id="pic-delete"
          disabled={busy || ticked === 0}
          onClick={onDelete}
          className="text-failure"
        >
          <Trash2 />
          {pic.remove(ticked)}
        </Button>
      </span>
    </div>
  )
}
