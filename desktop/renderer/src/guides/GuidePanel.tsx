// The guide beside the work: a small panel that can be dragged, and steps aside for what it points at.
import { Check, ChevronDown, GripHorizontal, RotateCcw, TriangleAlert } from 'lucide-react'
import { type PointerEvent, useEffect, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { MoreTrigger } from '../components/MoreTrigger'
import { Button } from '../components/ui/button'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem } from '../components/ui/dropdownMenu'
import { useStore } from '../state/appState'
import { useLang } from '../state/lang'
import { useStrings } from '../words/useStrings'
import { type Follow, follow, useLookedFor } from './followSteps'
import { closeGuidePanel, resetMarks, setMark, useGuide } from './guideStore'
import { type GuideLine, isLineDone, stepsOf, targetsOf } from './guideText'
import { besideAll, MARGIN, type Place, within } from './panelPlace'
import { clearPointer, usePointed } from './pointing'
import { guideOf, openPage, startOver } from './tutorial'

/**
 * Distance in CSS pixels that the pointer must travel from the press before the panel moves. A
 * jitter of 3 right and 2 down is about 3.6 and does nothing; 3 right and 3 down is about 4.2 and
 * starts the drag.
 */
const DRAG_FROM = 4
/**
 * Wait before boxes are measured. A further change within this time clears the timer and starts
 * the wait again, so a burst of changes leads to one move.
 */
const SETTLE_MS = 350
/** Where the member asks and reads the answer. */
const CHAT = '[data-ui-id="chat"]'

/** Where the member left it, for as long as the page lives. At first it leaves the button at the bottom free. */
let home: Place = { right: 16, bottom: 72 }
/**
 * Set by the first real drag and not reset here. From then on the panel no longer steps aside for
 * the chat, only for what is pointed at. Like `home` it belongs to the module, so it outlives the
 * component.
 */
let isMoved = false

/**
 * Keeps two places apart: `home`, where the panel rests, and `place`, where it is now. Stepping
 * aside changes `place` alone, while a drag changes both, so a side step never overwrites what the
 * member chose.
 */
function usePlace() {
  const panel = useRef<HTMLDivElement>(null)
  const [place, setPlace] = useState(home)
  const pointed = usePointed()
  const { open } = useGuide()
  const chatOpen = useStore(state => state.chatOpen)
  const tab = useStore(state => state.tab)
  // biome-ignore lint/correctness/useExhaustiveDependencies: with these the chat comes and goes
  useEffect(() => {
    // The page may still be scrolling to it, or the chat opening.
    const timer = setTimeout(() => {
      // While the guide is closed there is no element, so nothing is measured. That is why `open`
      // is among the dependencies: opening runs the effect again with a box to measure.
      const box = panel.current?.getBoundingClientRect()
      // A panel that the member has placed by hand may cover the chat.
      const chat = isMoved ? null : document.querySelector(CHAT)
      const boxes = [chat, pointed].flatMap(one => (one ? [one.getBoundingClientRect()] : []))
      if (!box || boxes.length === 0) return
      // With something pointed at, the search starts from `home`, so a row of targets doesn't push
      // the panel further away each time. With just the chat in the way it starts from the present
      // place, so the panel doesn't jump back first.
      setPlace(now => besideAll(within(pointed ? home : now, box), box, boxes))
    }, SETTLE_MS)
    return () => clearTimeout(timer)
  }, [pointed, open, chatOpen, tab])
  // Once the chat is gone the panel need not stand amid the page for it.
  useEffect(() => {
    // Side steps never touched `home`, so this brings back the resting place, including one chosen
    // by dragging.
    if (!chatOpen) setPlace(home)
  }, [chatOpen])

  // Starts at a press on the header, then listens on the window, so the drag goes on when the
  // pointer leaves the header. One abort signal takes all three listeners away together.
  function drag(event: PointerEvent<HTMLElement>) {
    // Presses on the header's own buttons must stay clicks, and other mouse buttons don't drag.
    if (event.button !== 0 || (event.target as Element).closest('button')) return
    event.preventDefault()
    const size = panel.current!.getBoundingClientRect()
    // The start is fixed once and each move is counted from it, not from the move before, so
    // rounding and limits don't add up along the way.
    const [fromX, fromY, from] = [event.clientX, event.clientY, within(place, size)]
    let isDrag = false
    const end = new AbortController()
    const move = ({ clientX, clientY }: globalThis.PointerEvent) => {
      // Once true it stays true: coming back to within 4 pixels of the start still moves the panel
      // instead of freezing it.
      isDrag ||= Math.hypot(clientX - fromX, clientY - fromY) >= DRAG_FROM
      if (!isDrag) return
      isMoved = true
      // Both distances are measured from the right and bottom edges, so they grow as the pointer
      // goes left and up. From right 16 and bottom 72, a move of 10 left and 20 up gives 26 and
      // 92, before `within` limits them.
      home = within({ right: from.right - clientX + fromX, bottom: from.bottom - clientY + fromY }, size)
      setPlace(home)
    }
    addEventListener('pointermove', move, { signal: end.signal })
    for (const over of ['pointerup', 'pointercancel']) {
      // A cancelled pointer must end the drag too, or the panel would go on following later moves.
      addEventListener(over, () => end.abort(), { signal: end.signal })
    }
  }
  // The window may have become smaller since.
  const style = {
    right: `clamp(${MARGIN}px, ${place.right}px, 100vw - 22rem - ${MARGIN}px)`,
    bottom: `clamp(${MARGIN}px, ${place.bottom}px, 55vh - ${MARGIN}px)`,
  }
  // The style limits only what is drawn. `place` keeps its value, so a window that grows again
  // shows the panel where it was.
  return { panel, style, drag }
}

/**
 * Stays mounted while the guide is closed and then renders nothing. The hooks stand before that
 * return because React needs the same hooks in each render.
 */
export function GuidePanel() {
  const t = useStrings()
  const lang = useLang()
  const { open, done } = useGuide()
  const { panel, style, drag } = usePlace()
  // Nothing happens on mount; `clearPointer` is the cleanup and runs on unmount.
  useEffect(() => clearPointer, [])
  if (!open) return null
  const guide = guideOf(lang)
  const steps = stepsOf(guide)
  const count = steps.filter(line => isLineDone(line, done)).length
  const next = steps.find(line => !isLineDone(line, done))
  // A failed opening is swallowed and no promise is handed back, so `follow` can't learn of the
  // failure from this call.
  const ask: Follow = { guide, openPage: page => void openPage(page).catch(() => {}) }
  return (
    <section
      ref={panel}
      aria-label={`${t.howto.section} · ${guide.title}`}
      data-ui-id="guide-panel"
      style={style}
      className="motion-in fixed z-40 flex max-h-[45vh] w-88 max-w-[calc(100vw-16px)] flex-col rounded-xl border bg-popover shadow-panel transition-[right,bottom] duration-(--t-in)"
    >
      <header
        title={t.guide.drag}
        onPointerDown={drag}
        className="flex shrink-0 cursor-grab touch-none items-center gap-1.5 border-b py-1.5 pr-1.5 pl-3 active:cursor-grabbing"
      >
        <GripHorizontal className="size-3.5 shrink-0 text-muted-foreground" />
        <h2 className="min-w-0 flex-1 truncate font-medium">
          {t.howto.section} · {guide.title}
        </h2>
        <span data-ui-id="guide-progress" className="text-muted-foreground text-xs tabular-nums">
          {count === steps.length ? '✓' : `${count}/${steps.length}`}
        </span>
        <DropdownMenu>
          <MoreTrigger uiId="guide-doc-more" />
          <DropdownMenuContent align="end">
            <DropdownMenuItem data-ui-id="help-menu-restart" onSelect={resetMarks}>
              <RotateCcw />
              {t.guide.restart}
            </DropdownMenuItem>
            <DropdownMenuItem data-ui-id="help-menu-howto-again" onSelect={() => void startOver()}>
              <RotateCcw />
              {t.howto.again}
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
        <Button
          variant="ghost"
          size="icon-xs"
          data-ui-id="guide-collapse"
          aria-label={t.guide.collapse}
          title={t.guide.collapse}
          onClick={() => {
            // Closing doesn't unmount this component, so the cleanup above won't run and the
            // pointer has to be cleared here.
            clearPointer()
            closeGuidePanel()
          }}
        >
          <ChevronDown />
        </Button>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-3 py-2.5">
        {guide.sections.map(({ title, help, lines }) => (
          <div key={title} className="mt-4 first:mt-0">
            <h3 className="text-muted-foreground text-xs">{title}</h3>
            {help && <p className="mt-0.5 mb-1.5 text-muted-foreground text-xs">{help}</p>}
            <ol>
              {lines.map((line, index) => (
                <Step key={line.line} ask={ask} line={line} number={index + 1} isNext={line === next} />
              ))}
            </ol>
          </div>
        ))}
      </div>
    </section>
  )
}

/**
 * One numbered line of the guide. Its look comes from the marks in the guide store, so a click
 * here and a mark set elsewhere show in the same way.
 */
function Step(props: { ask: Follow; line: GuideLine; number: number; isNext: boolean }) {
  const { ask, line, number, isNext } = props
  const t = useStrings()
  const { done, notes } = useGuide()
  const lookedFor = useLookedFor()
  const targets = targetsOf(line)
  const isDone = isLineDone(line, done)
  const missing = targets.find(({ key }) => notes[key] === 'missing')
  const waiting = targets.find(({ key }) => notes[key] === 'waiting')
  // A step shows one note at a time, and a missing target goes before a waiting one. The note's
  // button marks a missing target as done, but only clears the mark of a waiting one.
  const noted = missing ?? waiting
  const item = useRef<HTMLLIElement>(null)
  useEffect(() => {
    // Runs when the step becomes the next one. With `nearest`, a step already in full view doesn't
    // scroll.
    if (isNext) item.current?.scrollIntoView({ block: 'nearest' })
  }, [isNext])
  return (
    <li ref={item} data-ui-id="guide-step" className="flex gap-2 py-1">
      <span
        className={cn(
          'mt-px flex size-4.5 shrink-0 items-center justify-center rounded-full text-[11px] [&_svg]:size-3',
          isDone
            ? 'bg-success text-white dark:text-black'
            : missing
              ? 'bg-warning/20 text-warning'
              : 'bg-foreground/8 text-muted-foreground',
        )}
      >
        {isDone ? <Check /> : missing ? <TriangleAlert /> : number}
      </span>
      <div className={cn('min-w-0 flex-1', isDone && 'text-muted-foreground')}>
        {line.pieces.map(({ text, link }, index) => {
          if (!link) return <span key={index}>{text}</span>
          const target = targets.find(({ key }) => key === `${line.line}:${index}`)!
          // Each link has its own tick, so a step with several links can be partly pressed.
          const isPressed = done.includes(target.key)
          return (
            <button
              key={index}
              type="button"
              data-ui-id="guide-step-link"
              data-ai-instance={target.key}
              onClick={() => void follow(ask, line, target)}
              className={cn(
                'rounded text-left outline-none focus-visible:ring-2 focus-visible:ring-ring/60',
                isPressed ? 'text-muted-foreground' : 'text-brand underline underline-offset-2',
                lookedFor === target.key && 'bg-brand/15',
              )}
            >
              {isPressed && '✓ '}
              {text}
            </button>
          )
        })}
        {noted && (
          <p role="status" className="mt-1 text-muted-foreground text-xs">
            {(missing ? t.guide.missing : t.guide.waiting)(noted.label)}{' '}
            <button
              type="button"
              data-ui-id={missing ? 'guide-skip' : 'guide-got-it'}
              onClick={() => setMark(noted.key, missing ? 'done' : null)}
              className="rounded font-medium text-foreground underline underline-offset-2 outline-none focus-visible:ring-2 focus-visible:ring-ring/60"
            >
              {missing ? t.guide.skip : t.guide.gotIt}
            </button>
          </p>
        )}
      </div>
    </li>
  )
}
