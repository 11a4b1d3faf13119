// The bar under a film player. What follows the time is written straight into the page: nothing here is drawn anew
// while a film plays.
import { Pause, Play, Volume2, VolumeX } from 'lucide-react'
import {
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useLayoutEffect,
  useRef,
} from 'react'
import { cn } from '../../../../kits/cn'
import { Button } from '../components/ui/button'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../components/ui/dropdownMenu'
import { returnKeyboard } from '../components/ui/keyboardPlace'
import { SwapIcon } from '../lib/motion'
import { clockHundredths } from '../lib/times'
import { useStrings } from '../words/useStrings'
import { type FilmClock, useFilmClockState } from './clock'

const RATES = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2]

/** After a click with the pointer, Space goes on playing and pausing instead of pressing the button again. */
export const leaveFocus = (event: MouseEvent<HTMLElement>) => {
  // `detail` counts the clicks of a pointer and is 0 when the keyboard pressed the button. In that
  // case the focus stays, so that keyboard users keep their place.
  if (event.detail > 0) event.currentTarget.blur()
}

/**
 * Draws the controls from the clock's state, such as playing, muted, rate and duration. The
 * running time goes past React: `Time` and `Progress` listen to the clock and write to their own
 * elements.
 */
export function Transport(props: {
  clock: FilmClock
  uiId: string
  playable: boolean
  sound: boolean
  progress: boolean
  info?: ReactNode
  width: number
  ref: Ref<HTMLDivElement>
}) {
  const { uiId, playable, sound, progress, info, width, ref } = props
  const clock = useFilmClockState(props.clock)
  const { film } = useStrings()
  const playLabel = clock.playing ? film.pause : film.play
  const soundLabel = clock.muted ? film.unmute : film.mute
  // A width of 0, as before the first measurement, sets no width at all rather than collapsing the
  // bar.
  return (
    <div
      ref={ref}
      data-ui-id={`${uiId}-transport`}
      style={{ width: width || undefined }}
      className="flex max-w-full flex-wrap items-center gap-x-1 gap-y-0.5"
    >
      {progress && <Progress clock={clock} uiId={uiId} disabled={!playable || !(clock.duration > 0)} />}
      <Button
        variant="ghost"
        size="icon-xs"
        data-ui-id={`${uiId}-toggle`}
        aria-label={playLabel}
        title={playLabel}
        disabled={!playable}
        className="text-foreground"
        onClick={event => {
          leaveFocus(event)
          clock.toggle()
        }}
      >
        <SwapIcon swap={playLabel}>
          {clock.playing ? <Pause className="fill-current" /> : <Play className="fill-current" />}
        </SwapIcon>
      </Button>
      <RateButton clock={clock} uiId={uiId} disabled={!playable} />
      {sound && (
        <Button
          variant="ghost"
          size="icon-xs"
          data-ui-id={`${uiId}-sound`}
          aria-label={soundLabel}
          title={soundLabel}
          disabled={!clock.lead}
          onClick={event => {
            leaveFocus(event)
            clock.setMuted(!clock.muted)
          }}
        >
          <SwapIcon swap={soundLabel}>{clock.muted ? <VolumeX /> : <Volume2 />}</SwapIcon>
        </Button>
      )}
      {/* What is told there changes as the film plays: a long name is cut, and moves nothing below the bar. */}
      <div
        className={cn('ml-auto flex min-w-0 items-center gap-2 pl-1', info && 'min-w-40 flex-1 justify-end')}
      >
        <Time clock={clock} uiId={uiId} />
        {info}
      </div>
    </div>
  )
}

/**
 * The menu works with strings, so the rate is turned into text for the comparison and back into a
 * number when chosen.
 */
function RateButton({ clock, uiId, disabled }: { clock: FilmClock; uiId: string; disabled: boolean }) {
  const { film } = useStrings()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="xs"
          data-ui-id={`${uiId}-rate`}
          title={film.speed}
          disabled={disabled}
          className="min-w-9 tabular-nums"
        >
          {clock.rate}×
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent
        side="top"
        className="min-w-24"
        onCloseAutoFocus={event => {
          // By default the closing menu gives the focus back to its button, where Space would open
          // the menu again and the player ignores its keys. `returnKeyboard` settles the focus
          // instead.
          event.preventDefault()
          returnKeyboard()
        }}
      >
        <DropdownMenuRadioGroup
          value={String(clock.rate)}
          onValueChange={rate => clock.setRate(Number(rate))}
        >
          {RATES.map(rate => (
            <DropdownMenuRadioItem key={rate} value={String(rate)} className="tabular-nums">
              {rate}×
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * The span is rendered without children, so React has no text of its own there to put over what
 * `write` sets.
 */
function Time({ clock, uiId }: { clock: FilmClock; uiId: string }) {
  const text = useRef<HTMLSpanElement>(null)
  const write = (time: number) => {
    const next = `${clockHundredths(time)} / ${clockHundredths(clock.duration)}`
    // Several ticks can give the same text, and then the page is left untouched.
    if (text.current && text.current.textContent !== next) text.current.textContent = next
  }
  // The duration comes with a change of state.
  useLayoutEffect(() => write(clock.time))
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads nothing but the clock
  useEffect(() => clock.onTime(write), [clock])
  return (
    <span
      ref={text}
      data-ui-id={`${uiId}-time`}
      className="whitespace-nowrap text-muted-foreground text-xs tabular-nums"
    />
  )
}

/**
 * Rounds to at most two decimals and drops trailing zeros: 1.239 becomes "1.24" and 2 stays "2".
 */
const hundredths = (seconds: number) => String(Math.round(seconds * 100) / 100)

/**
 * A slider over the whole duration. `draw` brings the clock's time to the track, while pointer and
 * keys go the other way through `clock.seek`; a drag never moves the knob directly.
 */
function Progress({ clock, uiId, disabled }: { clock: FilmClock; uiId: string; disabled: boolean }) {
  const { film } = useStrings()
  const track = useRef<HTMLDivElement>(null)
  const fill = useRef<HTMLDivElement>(null)
  const knob = useRef<HTMLDivElement>(null)
  // Set only between press and release, so moves without a press seek nothing. It remembers
  // whether the film has to go on afterwards.
  const drag = useRef<{ wasPlaying: boolean } | null>(null)

  const draw = (time: number) => {
    if (!track.current || !fill.current || !knob.current) return
    // Kept within 0 and 1, and 0 as long as there is no duration to divide by. At 3 s of 12 s the
    // share is 0.25: the fill is scaled to a quarter and the knob stands at 25%.
    const share = clock.duration > 0 ? Math.min(1, Math.max(0, time / clock.duration)) : 0
    fill.current.style.transform = `scaleX(${share})`
    knob.current.style.left = `${share * 100}%`
    track.current.setAttribute('aria-valuenow', hundredths(time))
  }
  // Runs after each render, since a new duration moves the knob even while the time stands still.
  useLayoutEffect(() => draw(clock.time))
  // biome-ignore lint/correctness/useExhaustiveDependencies: it reads nothing but the clock
  useEffect(() => clock.onTime(draw), [clock])

  function seekTo({ clientX }: PointerEvent) {
    // Measured anew each time, because the bar can move or change its width between two events.
    const { left, width } = track.current!.getBoundingClientRect()
    // Beyond either end the pointer counts as being at that end, and a track without width is
    // taken as 1 px to avoid dividing by zero. On a track that starts at 100 and is 400 wide, a
    // pointer at 200 gives 0.25, which is 3 s of a 12 s film.
    clock.seek(Math.min(1, Math.max(0, (clientX - left) / Math.max(1, width))) * clock.duration)
  }

  /** The player steps by frames; these keys get through a long film. */
  function onKeyDown(event: KeyboardEvent) {
    const { time, duration } = clock
    const leap = duration / 10
    // Any other key finds nothing here and is left to the player's listener on the window, which
    // handles the arrows and Space. In a film of 60 s, PageUp at 20 s leads to 26 s.
    const target = { Home: 0, End: duration, PageUp: time + leap, PageDown: time - leap }[event.key]
    if (disabled || target === undefined) return
    // These keys would otherwise scroll the page.
    event.preventDefault()
    clock.seek(target)
  }

  return (
    <div
      ref={track}
      role="slider"
      tabIndex={disabled ? -1 : 0}
      aria-label={film.progress}
      // `draw` goes on from here.
      aria-valuenow={0}
      aria-valuemin={0}
      aria-valuemax={Number(hundredths(clock.duration))}
      aria-disabled={disabled}
      data-ui-id={`${uiId}-progress`}
      onKeyDown={onKeyDown}
      onPointerDown={event => {
        if (disabled || (event.pointerType === 'mouse' && event.button !== 0)) return
        // Keeps the drag going when the pointer slips off the thin track.
        event.currentTarget.setPointerCapture(event.pointerId)
        // Has to be read before the pause below, which would make it false every time.
        drag.current = { wasPlaying: clock.playing }
        if (clock.playing) clock.pause()
        // The press itself already jumps to its place, without waiting for a move.
        seekTo(event)
      }}
      onPointerMove={event => drag.current && seekTo(event)}
      onPointerUp={() => {
        // A film that was paused before the drag stays paused at the new time.
        if (drag.current?.wasPlaying) clock.play()
        drag.current = null
      }}
      onPointerCancel={() => {
        drag.current = null
      }}
      className={cn(
        'group/progress relative h-4 w-full touch-none rounded-full outline-none',
        disabled && 'pointer-events-none opacity-50',
      )}
    >
      <div className="absolute inset-x-0 top-1.5 h-1 overflow-hidden rounded-full bg-foreground/14">
        <div ref={fill} className="h-full origin-left bg-brand" />
      </div>
      <div
        ref={knob}
        className={cn(
          'absolute top-2 size-3 -translate-x-1/2 -translate-y-1/2 rounded-full bg-brand shadow-sm',
          'scale-0 transition-[scale] duration-(--t-press) group-hover/progress:scale-100 group-active/progress:scale-110',
          'ring-ring/50 group-focus-visible/progress:scale-100 group-focus-visible/progress:ring-[3px]',
        )}
      />
    </div>
  )
}
