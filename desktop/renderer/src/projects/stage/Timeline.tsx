// The strip of stills under a player. It follows the player's clock, and on the setup screen it holds the part of the
// video that is looked at.
import { type KeyboardEvent, type PointerEvent, useEffect, useMemo, useRef, useState } from 'react'
import { cn } from '../../../../../kits/cn'
import type { Span } from '../../../../../shared/server/finder'
import { clockTenths } from '../../lib/times'
import type { FilmClock } from '../../player/clock'
import { ryAddress } from '../../state/bridge'
import { STRIP_FRAMES, stripUrl } from '../../state/projectMedia'
import { useVideoBytes } from '../../state/projects'
import type { Strings } from '../../words/tables'
import { StillImage } from './StillImage'
import {
  coversAll,
  DRAW_FROM_PX,
  drawn,
  type Handle,
  isWhole,
  lanesOf,
  moved,
  shownLane,
  type TimelineMark,
  timeAt,
} from './timeRange'

/**
 * What a drag needs to remember from its first moment: start is the time under the pointer, x the
 * same place in pixels, and range the part as it stood then. Moves are worked out from that range
 * and not from the latest one, so small steps do not add up their errors.
 */
type Press = { kind: Handle | 'seek' | 'draw'; start: number; x: number; range: Span }

/**
 * The distance from one row of marks to the next. Three rows take 18px.
 */
const LANE_PX = 6
/**
 * For the values read out by screen readers: 12.34 becomes 12.3.
 */
const tenths = (seconds: number) => Math.round(seconds * 10) / 10
/**
 * One array for every render without marks. A fresh [] each time would make the memo in Marks work
 * out its lanes again.
 */
const NO_MARKS: TimelineMark[] = []

/**
 * The grips look up their label by their own name, so the keys from and to must stay as they are.
 */
export const timelineLabels = ({ fx, seg }: Strings) => ({
  strip: fx.whole,
  from: seg.from,
  to: seg.to,
  move: seg.move,
  draw: seg.draw,
})

/**
 * With a range the strip lets a part be moved, stretched or drawn; with only a part it frames that
 * one; with neither it just seeks. The range belongs to the owner: drags and keys propose a new
 * one through onRange, and the strip redraws when it comes back. The strip, the chosen part and
 * the grips share one set of pointer handlers.
 */
export function Timeline(props: {
  projectId: string
  /** The video is on this computer. */
  here: boolean
  /**
   * In seconds, and above zero: places on the strip are worked out by dividing by it.
   */
  duration: number
  film?: FilmClock | null
  /** Given while a part can be chosen. */
  range?: Span | null
  /**
   * Called throughout a drag, not only at its end, and only when an edge has really changed.
   */
  onRange?: (range: Span) => void
  /**
   * Locks the range but not the film: the grips ignore presses and keys, while the strip and the
   * chosen part still seek.
   */
  disabled?: boolean
  /** The part that was looked at. */
  part?: Span | null
  marks?: TimelineMark[]
  labels: ReturnType<typeof timelineLabels>
}) {
  const { projectId, here, duration, film, range, onRange, disabled = false, part, labels } = props
  const strip = useRef<HTMLDivElement>(null)
  // A ref, since pointer moves read and change it between renders and nothing is drawn from it.
  const press = useRef<Press | null>(null)
  // For drawing alone: it sets the cursor and tells which grip keeps its time in sight.
  const [active, setActive] = useState<Handle | null>(null)
  // Without a range the whole film stands in, so the code below can count on two edges.
  const chosen = range ?? { from: 0, to: duration }
  const all = coversAll(chosen, duration)
  // Seconds to a place on the strip, held within its ends: of 20 seconds, 5 gives 25% and 23 gives
  // 100%.
  const across = (seconds: number) => `${(Math.max(0, Math.min(seconds, duration)) / duration) * 100}%`
  const place = ({ from, to }: Span) => ({ left: across(from), width: across(to - from) })
  // A part is framed only while none can be chosen, and not when it covers the whole film, where a
  // frame would tell nothing.
  const framed = !range && part && !isWhole(part, duration) ? part : null

  function propose(next: Span) {
    if (next.from !== chosen.from || next.to !== chosen.to) onRange?.(next)
  }
  // The film follows the edge in hand: the end for the right grip, the start for the left one and
  // for a move of the whole part. The start argument is the time first pressed, which a drag
  // passes on; keys leave it at 0.
  function move(handle: Handle, at: number, base: Span, start = 0) {
    const next = moved(handle, at, base, start, duration)
    propose(next)
    film?.seek(handle === 'to' ? next.to : next.from)
  }

  // Measured against the strip whichever element was pressed, as grips and the chosen part have
  // boxes of their own. The box is read anew each time, so scrolling or resizing during a drag
  // does not shift the times.
  const timeOf = (event: PointerEvent) =>
    timeAt(event.clientX, strip.current!.getBoundingClientRect(), duration)

  function onPointerDown(event: PointerEvent<HTMLElement>, kind: Handle | 'seek') {
    event.stopPropagation()
    // Touch and pen pass whatever their button; a mouse needs the main one. A refused press leaves
    // no record, so the moves after it do nothing.
    if ((event.pointerType === 'mouse' && event.button !== 0) || (disabled && kind !== 'seek')) return
    // Keeps the moves coming to this element after the pointer has left it, without which a narrow
    // grip would be lost at once. The move handler checks for this capture.
    event.currentTarget.setPointerCapture(event.pointerId)
    const start = timeOf(event)
    press.current = { kind, start, x: event.clientX, range: chosen }
    film?.pause()
    if (kind === 'seek') film?.seek(start)
    else {
      setActive(kind)
      // Shows the exact edge, not the time under the pointer, since the grip lies beside the edge
      // it holds. A press on the whole part leaves the film where it is until the pointer moves.
      if (kind !== 'move') film?.seek(chosen[kind])
    }
  }
  function onPointerMove(event: PointerEvent<HTMLElement>) {
    const pressed = press.current
    if (!pressed || !event.currentTarget.hasPointerCapture(event.pointerId)) return
    const at = timeOf(event)
    // A press on the strip begins as a seek and becomes the drawing of a new part once it has gone
    // far enough sideways. The distance is in pixels, so a shaky click counts the same in short
    // and long films.
    const isDraw =
      pressed.kind === 'seek' && range && !disabled && Math.abs(event.clientX - pressed.x) > DRAW_FROM_PX
    // Changes the record itself, so the drag stays a drawing even when the pointer comes back to
    // where it began.
    if (isDraw) pressed.kind = 'draw'
    if (pressed.kind === 'seek') film?.seek(at)
    else if (pressed.kind === 'draw') {
      propose(drawn(at, pressed.start, duration))
      // The pointer may cross its starting point: begun at 8s, it holds the left edge at 5s and
      // the right one at 11s.
      setActive(at < pressed.start ? 'from' : 'to')
      film?.seek(at)
    } else move(pressed.kind, at, pressed.range, pressed.start)
  }
  // Also runs when the system cancels the press. The last proposed range stands; nothing is put
  // back.
  const onPointerEnd = () => {
    press.current = null
    setActive(null)
  }
  const drags = (kind: Handle | 'seek') => ({
    onPointerDown: (event: PointerEvent<HTMLElement>) => onPointerDown(event, kind),
    onPointerMove,
    onPointerUp: onPointerEnd,
    onPointerCancel: onPointerEnd,
  })

  // Arrows go by a tenth of a second, with Shift by a whole one: from 4.0 to 4.1 or 5.0. The
  // result may lie outside the film here, and goes through the same move as a drag.
  function onGripKey(event: KeyboardEvent, grip: 'from' | 'to') {
    const step = event.shiftKey ? 1 : 0.1
    const at = {
      ArrowLeft: chosen[grip] - step,
      ArrowRight: chosen[grip] + step,
      Home: 0,
      End: duration,
    }[event.key]
    // Compared with undefined because Home gives 0. Leaving before the event is stopped lets other
    // keys, and all keys of a locked grip, go on to the player.
    if (at === undefined || disabled) return
    // The player would step its frames with the same keys.
    event.stopPropagation()
    // Arrows, Home and End would otherwise scroll the page.
    event.preventDefault()
    film?.pause()
    move(grip, at, chosen)
  }

  return (
    <div className={cn('w-full px-3.5', range && disabled && 'opacity-60')}>
      <div className="relative h-12 touch-none select-none">
        <div
          ref={strip}
          role="slider"
          tabIndex={film ? 0 : -1}
          aria-label={labels.strip}
          // The playhead goes on from here.
          aria-valuenow={0}
          aria-valuemin={0}
          aria-valuemax={tenths(duration)}
          data-ui-id="seg-range"
          {...drags('seek')}
          className={
            'absolute inset-0 flex overflow-hidden rounded-[5px] bg-foreground/8 outline-none ' +
            'focus-visible:ring-[3px] focus-visible:ring-ring/50'
          }
        >
          {here && <Stills projectId={projectId} />}
          {(range || framed) && <Shade span={range ?? framed!} across={across} />}
        </div>
        {framed && (
          <div
            data-ui-id="seg-part"
            style={place(framed)}
            className="pointer-events-none absolute inset-y-0 rounded-[3px] ring-2 ring-brand/80"
          />
        )}
        {range && (
          <div
            data-ui-id="seg-range-part"
            title={disabled ? undefined : all ? labels.draw : labels.move}
            {...drags(all || disabled ? 'seek' : 'move')}
            style={place(range)}
            className={cn(
              'absolute inset-y-0 border-brand border-y-2',
              all ? 'cursor-crosshair' : active === 'move' ? 'cursor-grabbing' : 'cursor-grab',
              disabled && 'cursor-default',
            )}
          />
        )}
        <Playhead film={film} duration={duration} strip={strip} />
        {range &&
          (['from', 'to'] as const).map(grip => (
            <Grip
              key={grip}
              grip={grip}
              label={labels[grip]}
              seconds={range[grip]}
              duration={duration}
              left={across(range[grip])}
              disabled={disabled}
              held={active === grip || (active === 'move' && grip === 'from')}
              onKeyDown={event => onGripKey(event, grip)}
              {...drags(grip)}
            />
          ))}
      </div>
      <Marks marks={props.marks ?? NO_MARKS} place={place} />
      {range && (
        <div className="mt-1 flex justify-between text-[11px] text-muted-foreground tabular-nums leading-4">
          <span>{clockTenths(range.from)}</span>
          <span>{clockTenths(range.to)}</span>
        </div>
      )}
    </div>
  )
}

function Stills({ projectId }: { projectId: string }) {
  const bytes = useVideoBytes(projectId)
  // The address serves as the key too, so a changed one mounts a new image. That matters because
  // StillImage hides an image that failed and does not show it again by itself.
  const stills = useMemo(
    () => Array.from({ length: STRIP_FRAMES }, (_, index) => ryAddress(stripUrl(projectId, bytes, index))),
    [projectId, bytes],
  )
  return stills.map(src => (
    <span key={src} className="pointer-events-none h-full min-w-0 flex-1">
      <StillImage src={src} />
    </span>
  ))
}

const SHADE = 'pointer-events-none absolute inset-y-0 bg-background/75'
/**
 * Two veils over what lies outside the span. The right one is fixed at both sides, so it reaches
 * from the span's end to the strip's end; at the edges of the film a veil has no width.
 */
const Shade = ({ span, across }: { span: Span; across: (seconds: number) => string }) => (
  <>
    <span className={cn(SHADE, 'left-0')} style={{ width: across(span.from) }} />
    <span className={cn(SHADE, 'right-0')} style={{ left: across(span.to) }} />
  </>
)

/** Moves with every frame of the player, past React. */
function Playhead(props: {
  film?: FilmClock | null
  duration: number
  strip: { current: HTMLElement | null }
}) {
  const { film, duration, strip } = props
  const line = useRef<HTMLSpanElement>(null)
  // What onTime returns is handed to React as the cleanup, so a change of film or duration ends
  // the old subscription. Without a film there is nothing to end.
  useEffect(
    () =>
      film?.onTime(seconds => {
        if (line.current) line.current.style.left = `${Math.max(0, Math.min(seconds / duration, 1)) * 100}%`
        // React does not undo this on a new render, because the strip's own prop stays at 0 and so
        // counts as unchanged.
        strip.current?.setAttribute('aria-valuenow', String(tenths(seconds)))
      }),
    [film, duration, strip],
  )
  return (
    <span
      ref={line}
      className={
        'pointer-events-none absolute -inset-y-1 left-0 w-0.5 -translate-x-px rounded-full bg-white ' +
        'shadow-[0_0_0_1px_rgb(0_0_0/0.45)]'
      }
    />
  )
}

/**
 * Both grips stand outside the chosen part: the left one is shifted by its full width, the right
 * one begins at the edge. The pointer handlers come in as the remaining props and sit on the grip
 * itself, which is thus the element that captures the pointer.
 */
function Grip(
  props: {
    grip: 'from' | 'to'
    label: string
    seconds: number
    duration: number
    left: string
    disabled: boolean
    /**
     * Keeps the time above the grip in sight during a drag, even when the pointer is no longer
     * over it. While the whole part is moved only the left grip has it.
     */
    held: boolean
    onKeyDown: (event: KeyboardEvent) => void
  } & Record<'onPointerDown' | 'onPointerMove', (event: PointerEvent<HTMLElement>) => void> &
    Record<'onPointerUp' | 'onPointerCancel', () => void>,
) {
  const { grip, label, seconds, duration, left, disabled, held, ...handlers } = props
  return (
    <div
      role="slider"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={tenths(duration)}
      aria-valuenow={tenths(seconds)}
      aria-valuetext={clockTenths(seconds)}
      aria-disabled={disabled}
      tabIndex={disabled ? undefined : 0}
      data-ui-id={`seg-range-${grip}`}
      style={{ left }}
      className={cn(
        // The chosen part ends where the grip begins.
        'group/grip absolute inset-y-0 flex w-3 items-center justify-center bg-brand outline-none',
        'before:absolute before:inset-y-0 focus-visible:ring-[3px] focus-visible:ring-ring/50',
        grip === 'from'
          ? 'before:-left-2 before:-right-1 -translate-x-full rounded-l-[5px]'
          : 'before:-right-2 before:-left-1 rounded-r-[5px]',
        disabled ? 'cursor-default' : 'cursor-ew-resize',
      )}
      {...handlers}
    >
      <span className="h-4 w-0.5 rounded-full bg-brand-foreground/80" />
      <span
        className={cn(
          'pointer-events-none absolute bottom-full mb-1.5 rounded bg-foreground px-1.5 py-0.5 text-[11px]',
          'text-background tabular-nums leading-4 opacity-0 transition-opacity duration-(--t-press)',
          'group-focus-visible/grip:opacity-100',
          !disabled && 'group-hover/grip:opacity-100',
          held && 'opacity-100',
        )}
      >
        {clockTenths(seconds)}
      </span>
    </div>
  )
}

function Marks({
  marks,
  place,
}: {
  marks: TimelineMark[]
  place: (span: Span) => { left: string; width: string }
}) {
  const lanes = useMemo(() => lanesOf(marks), [marks])
  // Has to come before the next line, as Math.max of nothing is -Infinity.
  if (lanes.length === 0) return null
  // Rows count from 0, so the highest one drawn plus one gives the height: with 2 as the highest,
  // 3 rows.
  const rows = Math.max(...lanes.map(({ lane }) => shownLane(lane))) + 1
  return (
    <div data-ui-id="seg-marks" className="relative mt-2" style={{ height: rows * LANE_PX }}>
      {lanes.map(({ mark, lane }, index) => (
        <span
          key={index}
          style={{ ...place(mark), minWidth: 3, top: LANE_PX * shownLane(lane) }}
          className={cn('absolute h-1 rounded-full', mark.className, mark.dim && 'opacity-25')}
        />
      ))}
    </div>
  )
}
