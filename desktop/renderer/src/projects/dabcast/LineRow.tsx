// A spoken line with the style that it is drawn in.
import { ChevronDown, MessageSquarePlus } from 'lucide-react'
import { createContext, Fragment, memo, useContext, useState } from 'react'
import { cn } from '../../../../../kits/cn'
import { firstLetters } from '../../../../../shared/cutText'
import type { FlowerPick, ResultLine } from '../../../../../shared/server/finder'
import type { LibraryEntry } from '../../../../../shared/server/styleLibrary'
import { standardIn } from '../../../../../shared/vocabulary'
import { addChip } from '../../chat/boxes'
import { Button } from '../../components/ui/button'
import { Popover, PopoverList, PopoverTrigger } from '../../components/ui/popover'
import { metaOf, rankLineEffects } from '../../effects/styleLibrary'
import { clockTenths } from '../../lib/times'
import { leaveFocus } from '../../player/Transport'
import { useLang } from '../../state/lang'
import { useStrings } from '../../words/useStrings'
import { ElementThumb, StyleOption, useClassWords } from './StyleOptions'

/**
 * How much of a line's text goes into its label, for the chat chip and for the name of the style
 * list.
 */
const LABEL_LETTERS = 24

/**
 * The set of the regular captions, whose other styles are offered first. Only an open list reads it, so that another
 * choice of captions leaves a thousand lines alone.
 */
export const RegularSet = createContext<string | null>(null)

/**
 * LineRow is memoized, so a new object or function in these props draws the row again even if it
 * says the same. `isCurrent` and `isStop` are plain booleans for that reason to hold: when the
 * spoken line moves on, they change only for the row that it leaves and the row that it reaches.
 */
export type LineRowProps = {
  line: ResultLine
  /** Null is the regular caption. */
  style: string | null
  /**
   * What was picked for this line, or undefined if nothing was. It may differ from `style`, which
   * is the one in use now.
   */
  pick: FlowerPick | undefined
  library: LibraryEntry[]
  isCurrent: boolean
  /** Tab comes to its controls. */
  isStop: boolean
  onPlay: (line: ResultLine) => void
  /**
   * Gets the id of the line, not the line itself, and null to go back to the regular caption.
   */
  onStyle: (line: string, style: string | null) => void
}

/**
 * The style button is drawn alone at first; from its first click on it sits in a popover, whose
 * list LineStyles fills while it is open. Playing and choosing a style are handed up to the
 * callbacks, and the row keeps no state but whether its list is open.
 */
export const LineRow = memo(function LineRow(props: LineRowProps) {
  const { line, style, pick, library, isCurrent, isStop, onPlay } = props
  const t = useStrings()
  const words = useClassWords()
  /** Null until the styles are looked at. Most never are, and what a popover brings along adds up over so many lines. */
  const [isOpen, setOpen] = useState<boolean | null>(null)
  // Null for the regular caption. Where a style is set but no details are found for it, the button
  // shows the style's id instead of a title.
  const meta = style ? metaOf(library, style) : null
  const time = clockTenths(line.start)
  // With -1 a button is skipped by Tab but can still be focused by code, which is how LineList's
  // arrows reach it. When the stop moves here, all three buttons of the row change together.
  const tabIndex = isStop ? 0 : -1
  // A function, so that the text is cut only when a chip is added or the list is open, not for
  // every row drawn.
  const labelOf = () => `${time} ${firstLetters(line.text, LABEL_LETTERS)}`
  // One element for two places: bare while `isOpen` is null, and later as the popover's trigger.
  // Its own click handler exists only in the first case. If it stayed on, it would set the list
  // open on the same click with which the trigger closes it. The aria attributes are written out
  // because no popover is there at first to supply them.
  const styleButton = (
    <Button
      size="xs"
      variant="ghost"
      tabIndex={tabIndex}
      data-ui-id={`style-${line.id}`}
      aria-haspopup="dialog"
      aria-expanded={isOpen === true}
      onClick={isOpen === null ? () => setOpen(true) : undefined}
      className={cn(
        'ml-auto max-w-32 bg-foreground/5 font-normal',
        style && 'bg-pink-500/12 text-pink-700 hover:bg-pink-500/20 hover:text-pink-700 dark:text-pink-300',
      )}
    >
      <span className="truncate">{style ? (meta ? words.title(meta) : style) : t.filterRegular}</span>
      <ChevronDown className="size-3 opacity-60" />
    </Button>
  )
  // LineList finds the row by `data-line` and keeps a button's position when an arrow moves the
  // focus, so every row must have the same buttons in the same order. The reason at the bottom
  // explains the picked style only: it disappears when the member chooses another and returns with
  // the picked one.
  return (
    <li
      data-ui-id={`line-${line.id}`}
      data-line={line.id}
      className={cn(
        'group flex flex-wrap items-start gap-x-1.5 rounded-md px-1.5 py-1',
        isCurrent && 'bg-brand/8',
      )}
    >
      <button
        type="button"
        tabIndex={tabIndex}
        aria-current={isCurrent || undefined}
        onClick={event => {
          leaveFocus(event)
          onPlay(line)
        }}
        // In a narrow list the style goes below the words, which keep room to be read.
        className="flex min-w-0 flex-1 basis-43 items-baseline gap-2 rounded text-left outline-none focus-visible:ring-2 focus-visible:ring-ring/50"
      >
        <span className="w-11 shrink-0 text-muted-foreground text-xs tabular-nums">{time}</span>
        <span className={cn('wrap-anywhere min-w-0', style && 'font-semibold')}>{line.text}</span>
      </button>
      <Button
        variant="ghost"
        size="icon-xs"
        tabIndex={tabIndex}
        aria-label={`${t.addToChat}: ${time} ${line.text}`}
        title={t.addToChat}
        onClick={() => addChip({ kind: 'line', id: line.id, label: labelOf() })}
        className="group/chat"
      >
        <MessageSquarePlus className="hidden group-hover:block group-focus-visible/chat:block" />
      </Button>
      {isOpen === null ? (
        styleButton
      ) : (
        <Popover open={isOpen} onOpenChange={setOpen}>
          <PopoverTrigger asChild>{styleButton}</PopoverTrigger>
          {isOpen && (
            <PopoverList data-ui-id="style-picker" align="end" aria-label={labelOf()} className="w-80">
              <LineStyles {...props} />
            </PopoverList>
          )}
        </Popover>
      )}
      {pick?.why && style === pick.element && (
        <p className="w-full pl-13 text-muted-foreground text-xs">{pick.why}</p>
      )}
    </li>
  )
})

/** Ranked only when somebody looks. */
function LineStyles({ line, style, pick, library, onStyle }: LineRowProps) {
  // Read here and not in LineRow: a component that reads a context is drawn again when its value
  // changes, memo or not.
  const regularSet = useContext(RegularSet)
  const t = useStrings()
  const lang = useLang()
  const words = useClassWords()
  // A line for which nothing was picked has no needs, so it is ranked with an empty list of them.
  const candidates = rankLineEffects(pick?.needs ?? [], library, regularSet)
  // The heading goes before this candidate. If the first of the kind 'other' is at index 3, it
  // comes after three styles. Without one this is -1, which no index equals, so there is no
  // heading. It fits only as long as the ranking puts the others together at the end.
  const firstOther = candidates.findIndex(({ meta }) => meta.kind === 'other')
  // The regular caption comes first and stands for null. Under each other style are the words that
  // it matched, in the member's language where the vocabulary has them and unchanged where not;
  // without a match its source is named instead.
  return (
    <>
      <StyleOption
        uiId="style-option-regular"
        title={t.backToRegular}
        isChosen={style === null}
        onPress={() => onStyle(line.id, null)}
      />
      {candidates.map(({ id, meta, setTitle, hits }, index) => (
        <Fragment key={id}>
          {index === firstOther && (
            <h3 className="px-2 pt-2 pb-1 text-muted-foreground text-xs">{t.otherEffects}</h3>
          )}
          <StyleOption
            uiId={`style-option-${id}`}
            thumb={<ElementThumb library={library} id={id} className="h-8 w-12" />}
            title={words.title(meta)}
            detail={
              hits.length > 0
                ? `${t.why}: ${hits.map(word => standardIn(lang, word) ?? word).join(', ')}`
                : words.source({ effect: meta.effect, setTitle })
            }
            isChosen={id === style}
            onPress={() => onStyle(line.id, id)}
          />
        </Fragment>
      ))}
    </>
  )
}
