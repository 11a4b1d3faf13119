// The guides that a screen offers, in a small panel beside the work. Closed it leaves an entry, where the screen asks for
// one.
import {
  Check,
  ChevronDown,
  ChevronsUpDown,
  CircleQuestionMark,
  Ellipsis,
  GripHorizontal,
  RotateCcw,
} from 'lucide-react'
import { DropdownMenu } from 'radix-ui'
import { type ReactNode, useEffect, useRef } from 'react'
import { cn } from '../cn'
import { keepKeyboard } from '../freeKeyboard'
import { GuideBody } from './GuideSections'
import { parseGuide } from './guideMarkdown'
import { guideProgress } from './guideSteps'
import {
  closeGuidePanel,
  GROUP_ORDER,
  type GuideDoc,
  type GuideState,
  guideStore,
  isDoneIn,
  openGuidePanel,
  resetMarks,
  selectGuide,
} from './guideStore'
import { type HelpWords, helpMenuStore, useHelpHost } from './helpHost'
import { FOCUS, ICON_BUTTON, MENU, MENU_ITEM } from './look'
import { Placed } from './Placed'
import { clearPointer } from './pointing'
import { useStore } from './store'
import { usePanelPlace } from './usePanelPlace'

/**
 * Draws one of two things at the same place: the open panel, or the small entry while it is
 * closed. What is open, selected, greeted or marked lives in guideStore, so the buttons below only
 * call its functions and the new state comes back through useStore. An open panel stays up even
 * with no guide to show and then reads words.empty.
 */
export function GuideDock(props: {
  /** The guides of this screen. */
  ids: readonly string[]
  /** Closed, an entry is left that can be dragged. */
  floating?: boolean
  /** A part of the page that the panel leaves free, as a selector. */
  clearOf?: string | null
}) {
  const { ids, floating = false, clearOf = null } = props
  const { words } = useHelpHost()
  const state = useStore(guideStore)
  const { open, selected, greeting } = state
  const panel = useRef<HTMLElement>(null)
  // The ref is empty while the dock is closed, because only the open branch draws the section. The
  // panel moves by drag, the closed entry by dragFrom, and both stand at this one place.
  const { place, drag, dragFrom } = usePanelPlace(panel, open, clearOf)
  // Does nothing at the start: clearPointer is handed to React as the cleanup, so it runs when the
  // dock leaves the page.
  useEffect(() => clearPointer, [])

  const listed = listedDocs(ids, state)
  // The selected id can name a guide that docs does not hold, and then the first listed one is
  // shown. With an empty list this is undefined, which is why the header and the body test it.
  const current = listed.find(({ id }) => id === selected) ?? listed[0]
  // Stays below the hooks: React needs the same ones in every render, whether the dock is open or
  // closed.
  if (!open) {
    if (!floating || listed.length === 0) return null
    return (
      <Placed place={place}>
        <Entry dot={state.dot} dragFrom={dragFrom} />
      </Placed>
    )
  }
  // The greeting is the id of a guide. An id that docs does not hold draws no greeting, so titleOf
  // gets a guide that exists.
  const greeted = greeting && state.docs[greeting]
  return (
    <Placed place={place}>
      <section
        ref={panel}
        aria-label={words.entry}
        data-ai-location="guidePanel"
        onPointerDown={drag}
        className="motion-in flex max-h-[45vh] w-88 max-w-full flex-col rounded-xl border bg-popover shadow-panel"
      >
        <header
          title={words.drag}
          data-guide-handle
          className="flex shrink-0 cursor-grab touch-none items-center gap-1 border-b py-1.5 pr-1.5 pl-3 active:cursor-grabbing"
        >
          <GripHorizontal className="size-3.5 shrink-0 text-muted-foreground" />
          <div className="flex min-w-0 flex-1">
            {current && <GuideSelect current={current} listed={listed} state={state} />}
          </div>
          {current && <GuideMenu doc={current} />}
          <button
            type="button"
            data-ui-id="guide-collapse"
            aria-label={words.collapse}
            title={words.collapse}
            onClick={() => {
              // Closing does not by itself unmount GuideDock, so its cleanup can't be relied on
              // here and the pointer is cleared by hand.
              clearPointer()
              closeGuidePanel()
            }}
            className={ICON_BUTTON}
          >
            <ChevronDown />
          </button>
        </header>
        {greeted && (
          <p className="shrink-0 border-b bg-brand/8 px-3 py-2 text-xs">{words.greeting(titleOf(greeted))}</p>
        )}
        <div className="min-h-0 flex-1 overflow-y-auto px-3 py-2.5">
          {current ? <GuideBody key={current.id} doc={current} /> : words.empty}
        </div>
      </section>
    </Placed>
  )
}

const titleOf = ({ markdown }: GuideDoc) => parseGuide(markdown).title

/** Those of the screen, and the one that the member came with. */
function listedDocs(ids: readonly string[], { docs, selected }: GuideState): GuideDoc[] {
  // The set keeps the order of ids and drops the selected one if the screen lists it already;
  // otherwise it comes last.
  const all = new Set([...ids, ...(selected ? [selected] : [])])
  // Ids without a guide fall out, as an empty array adds nothing in flatMap. The sort is stable,
  // so within a group the order of the set remains. A group that GROUP_ORDER lacks would get -1
  // and come first.
  return [...all]
    .flatMap(id => docs[id] ?? [])
    .sort((a, b) => GROUP_ORDER.indexOf(a.group) - GROUP_ORDER.indexOf(b.group))
}

/**
 * A label of the guide's own wins. Otherwise the group is the key into words.group, except that
 * 'app' is found there under 'basics'.
 */
const groupLabel = ({ groupLabel, group }: GuideDoc, words: HelpWords) =>
  groupLabel ?? words.group[group === 'app' ? 'basics' : group]

/**
 * Counts whole steps, not the words in them: two finished steps of three give "2/3", and three of
 * three give the tick. A guide without steps has no progress at all and gives an empty text.
 */
function progressText({ id, markdown }: GuideDoc, state: GuideState): string {
  const progress = guideProgress(parseGuide(markdown), isDoneIn(state, id))
  if (!progress) return ''
  const { done, total } = progress
  return done === total ? '✓' : `${done}/${total}`
}

/**
 * Each row repeats the name and progress that the trigger shows. The tick goes by identity, which
 * holds because current was taken from this same list; a copied guide would leave every row
 * unticked.
 */
function GuideSelect(props: { current: GuideDoc; listed: readonly GuideDoc[]; state: GuideState }) {
  const { current, listed, state } = props
  const { words } = useHelpHost()
  const name = (doc: GuideDoc) => `${groupLabel(doc, words)} · ${titleOf(doc)}`
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger
        data-ui-id="guide-select"
        aria-label={`${words.select}: ${name(current)} ${progressText(current, state)}`}
        className={cn(
          'flex h-6.5 min-w-0 items-center gap-1.5 rounded-md px-1.5 transition-colors',
          'hover:bg-foreground/7 data-[state=open]:bg-foreground/7',
          FOCUS,
        )}
      >
        <span className="truncate font-medium">{name(current)}</span>
        <span data-ui-id="guide-progress" className="text-muted-foreground text-xs tabular-nums">
          {progressText(current, state)}
        </span>
        <ChevronsUpDown className="size-3 shrink-0 text-muted-foreground" />
      </DropdownMenu.Trigger>
      <Menu align="start">
        {listed.map(doc => (
          <DropdownMenu.Item
            key={doc.id}
            role="menuitemradio"
            aria-checked={doc === current}
            data-ui-id="guide-option"
            data-ai-instance={doc.id}
            onSelect={() => selectGuide(doc.id)}
            className={MENU_ITEM}
          >
            <Check aria-hidden className={cn(doc !== current && 'invisible')} />
            <span className="min-w-0 flex-1 truncate">{name(doc)}</span>
            <span className="text-muted-foreground text-xs tabular-nums">{progressText(doc, state)}</span>
          </DropdownMenu.Item>
        ))}
      </Menu>
    </DropdownMenu.Root>
  )
}

function GuideMenu({ doc }: { doc: GuideDoc }) {
  const { words } = useHelpHost()
  // Entries added for this guide, looked up by its id. The default covers a guide that nothing was
  // added for, so the spread below has an array.
  const { [doc.id]: added = [] } = useStore(helpMenuStore)
  // Comes before the added entries and shares their shape. The id serves as React key and in
  // data-ui-id, so an added entry must not be called 'restart' too.
  const restart = {
    id: 'restart',
    label: words.restart,
    icon: <RotateCcw />,
    onSelect: () => resetMarks(doc.id),
  }
  const label = words.more(titleOf(doc))
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger
        data-ui-id="guide-doc-more"
        data-ai-instance={doc.id}
        aria-label={label}
        title={label}
        className={ICON_BUTTON}
      >
        <Ellipsis />
      </DropdownMenu.Trigger>
      <Menu align="end">
        {[restart, ...added].map(({ id, label, icon, onSelect }) => (
          <DropdownMenu.Item
            key={id}
            data-ui-id={`help-menu-${id}`}
            onSelect={onSelect}
            className={MENU_ITEM}
          >
            {icon}
            {label}
          </DropdownMenu.Item>
        ))}
      </Menu>
    </DropdownMenu.Root>
  )
}

/**
 * Shared by both menus of the header. When one closes, the trigger gets the keyboard back only if
 * nothing else on the page has taken it meanwhile; keepKeyboard decides that.
 */
const Menu = ({ align, children }: { align: 'start' | 'end'; children: ReactNode }) => (
  <DropdownMenu.Portal>
    <DropdownMenu.Content
      align={align}
      sideOffset={4}
      collisionPadding={8}
      onCloseAutoFocus={keepKeyboard}
      className={MENU}
    >
      {children}
    </DropdownMenu.Content>
  </DropdownMenu.Portal>
)

/**
 * One button for two gestures. A press starts dragFrom, which later reports whether the pointer
 * moved; the click that may follow reads that report from suppressClick. A ref fits because the
 * click needs the value at once and nothing drawn depends on it.
 */
function Entry(props: { dot: boolean; dragFrom: ReturnType<typeof usePanelPlace>['dragFrom'] }) {
  const { dot, dragFrom } = props
  const { words } = useHelpHost()
  /** The click that ends a drag opens nothing. */
  const suppressClick = useRef(false)
  return (
    <button
      type="button"
      data-ui-id="open-help"
      data-ai-location="helpEntry"
      title={words.dragEntry}
      onPointerDown={event => {
        // Only the main button drags.
        if (event.button !== 0) return
        dragFrom(event, hasMoved => {
          suppressClick.current = hasMoved
          // Not every drag ends in a click.
          setTimeout(() => {
            // The timer lets a click that comes with the release still find true. Without this
            // reset, a drag that ends without a click would swallow the next real one.
            suppressClick.current = false
          })
        })
      }}
      onClick={() => {
        // A press of Enter or Space arrives here without a pointer event, finds false and opens
        // the panel.
        if (!suppressClick.current) openGuidePanel()
      }}
      className={cn(
        'motion-in relative flex h-8 touch-none items-center gap-1.5 rounded-full border bg-popover px-3 font-medium',
        'text-sm shadow-panel transition-colors hover:bg-accent [&_svg]:size-4',
        FOCUS,
      )}
    >
      <CircleQuestionMark />
      {words.entry}
      {dot && (
        <span
          role="img"
          aria-label={words.dot}
          className="absolute top-0 right-0 size-2.5 rounded-full bg-amber-500"
        />
      )}
    </button>
  )
}
