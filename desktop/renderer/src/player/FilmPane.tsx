// One pane of the player: its videos and what lies over them, moved through by dragging.
import { Maximize, Maximize2, Minimize, Minimize2 } from 'lucide-react'
import { type CSSProperties, type PointerEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { Button } from '../components/ui/button'
import { ryAddress } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import { FILM_CHECKER } from './checker'
import type { FilmClock } from './clock'
import { FILLS_PANE, fullScreenSize, type Size } from './filmLayout'
import { leaveFocus } from './Transport'

/**
 * A pane counts as having video as soon as `layers` is not empty or `notice` is set, even to an
 * empty string. That decides between the poster, which needs video, and the `empty` text, which
 * needs neither video nor overlay.
 */
export type FilmPane = {
  id: string
  title?: string
  /** Stands at the end of the title's line. */
  action?: ReactNode
  /** Addresses of the videos that lie over each other, the lowest first. */
  layers: string[]
  /**
   * Drawn beneath the videos, so it shows through until they cover it; left out when the pane has
   * no video.
   */
  poster?: string
  overlay?: ReactNode
  /** Why the film that belongs here is not to be seen yet; empty as long as that is not known. */
  notice?: string
  /** Shown when no video is left and nothing lies over it. */
  empty?: string
  /** What shows where the film is transparent. */
  checker?: boolean | CSSProperties
  /** Plays by the clock alone, without a video. */
  drawn?: boolean
  /** Takes clicks, in window coordinates, that otherwise play and pause. */
  onTap?: (x: number, y: number) => void
}

/**
 * Where a pane stands among its siblings. One that is 'away' stays in the page, invisible and
 * inert, so its videos stay loaded and attached to the clock while another pane is maximized.
 */
export type Place = 'alone' | 'in-row' | 'maximized' | 'away'

/**
 * Travel up to and including this still counts as a click: 3 px is a tap, 4 px starts a drag.
 */
const DRAG_PX = 3

/**
 * Draws one pane and turns its pointer events into either a drag through time or a tap, never both
 * for one press. The videos come in as `children`, between the poster and the overlay.
 */
export function Pane(props: {
  pane: FilmPane
  clock: FilmClock
  uiId: string
  ratio: number
  size: Size
  titled: boolean
  place: Place
  playable: boolean
  onCorner: () => void
  children: ReactNode
}) {
  const { pane, clock, uiId, ratio, size, titled, place, playable, onCorner, children } = props
  const wrapper = useRef<HTMLDivElement>(null)
  const full = useFullScreen(wrapper, ratio)
  // Null between presses. The time at the press is kept so that each move is reckoned from there
  // and rounding does not add up; as a ref it changes without drawing the pane anew.
  const press = useRef<{ x: number; time: number; dragging: boolean } | null>(null)
  const hasVideo = pane.layers.length > 0 || pane.notice !== undefined
  // The size comes after the checker's styles and wins over them, and the full-screen size
  // replaces the given one. As a size container the box lets its contents measure themselves in
  // container units.
  const boxStyle: CSSProperties = {
    ...(pane.checker === true ? FILM_CHECKER : pane.checker || undefined),
    ...(full ?? size),
    containerType: 'size',
  }

  function onPointerDown(event: PointerEvent<HTMLElement>) {
    // Touch and pen pass; of a mouse only the main button does.
    if (event.pointerType === 'mouse' && event.button !== 0) return
    // With the capture, moves and the release still arrive here when the pointer has left the
    // pane, so a press cannot stay open.
    event.currentTarget.setPointerCapture(event.pointerId)
    press.current = { x: event.clientX, time: clock.time, dragging: false }
  }
  function onPointerMove({ clientX }: PointerEvent) {
    const pressed = press.current
    if (!pressed) return
    const moved = clientX - pressed.x
    // The threshold holds only until the drag begins. After that small distances count too, so
    // dragging back to the start returns to the time of the press.
    if (!pressed.dragging && Math.abs(moved) <= DRAG_PX) return
    pressed.dragging = true
    if (clock.playing) clock.pause()
    // One pixel is one frame: at 30 frames a second, 45 px to the right is 1.5 s later than the
    // press, and to the left is earlier.
    clock.seek(pressed.time + moved / clock.fps)
  }
  function onPointerUp({ clientX, clientY }: PointerEvent) {
    const pressed = press.current
    press.current = null
    if (!pressed || pressed.dragging) return
    // A pane with its own tap handler takes the click even when nothing can be played, and then
    // the click does not toggle the film.
    if (pane.onTap) pane.onTap(clientX, clientY)
    else if (playable) clock.toggle()
  }

  return (
    <div
      ref={wrapper}
      inert={place === 'away'}
      className={cn(
        'flex flex-col items-start',
        place === 'away' && 'invisible absolute top-0 left-0',
        full && 'items-center justify-center bg-black',
      )}
    >
      {titled && !full && (
        <div className="mb-1 flex h-5 items-center gap-2 text-xs" style={{ width: size.width }}>
          <span className="min-w-0 flex-1 truncate text-muted-foreground">{pane.title}</span>
          {pane.action}
        </div>
      )}
      <div
        data-ui-id={`${uiId}-pane-${pane.id}`}
        onPointerDown={onPointerDown}
        onPointerMove={onPointerMove}
        onPointerUp={onPointerUp}
        onPointerCancel={() => {
          // The browser took the pointer away, for instance to scroll: that is neither a tap nor a
          // toggle.
          press.current = null
        }}
        style={boxStyle}
        className={cn(
          'group/pane relative touch-none overflow-hidden bg-black',
          !full && 'rounded-lg',
          pane.onTap ? 'cursor-crosshair' : 'cursor-ew-resize',
        )}
      >
        {pane.poster && hasVideo && (
          <img src={ryAddress(pane.poster)} alt="" draggable={false} className={FILLS_PANE} />
        )}
        {children}
        {pane.overlay}
        {!hasVideo && !pane.overlay && pane.empty && (
          <span className="absolute inset-0 flex items-center justify-center p-4 text-center text-white/75">
            <span className="rounded-md bg-black/65 px-2.5 py-1">{pane.empty}</span>
          </span>
        )}
        {pane.notice && (
          <div
            role="status"
            data-ui-id="film-notice"
            className="absolute inset-x-0 bottom-0 bg-black/70 px-3 py-2 text-center text-white text-xs"
          >
            {pane.notice}
          </div>
        )}
        <CornerButton uiId={uiId} id={pane.id} place={place} full={full !== null} onClick={corner} />
      </div>
    </div>
  )

  // Pane that stands alone goes in and out of full screen; beside others it asks the player to
  // maximize or restore it. A refused request can be ignored, because the layout follows the
  // fullscreenchange event and not this click.
  function corner() {
    if (place !== 'alone') onCorner()
    else if (document.fullscreenElement) document.exitFullscreen().catch(() => {})
    else wrapper.current?.requestFullscreen().catch(() => {})
  }
}

function CornerButton(props: { uiId: string; id: string; place: Place; full: boolean; onClick: () => void }) {
  const { uiId, id, place, full, onClick } = props
  const { film } = useStrings()
  const alone = place === 'alone'
  // Whether the next click makes the pane smaller; label and icon both follow from it.
  const large = alone ? full : place === 'maximized'
  const label = alone ? (large ? film.exitFullscreen : film.fullscreen) : large ? film.restore : film.maximize
  const Icon = alone ? (large ? Minimize : Maximize) : large ? Minimize2 : Maximize2
  // The pointer press is stopped at the button, since the pane around it would otherwise capture
  // the pointer and treat the same click as a tap.
  return (
    <Button
      variant="secondary"
      size="icon-xs"
      data-ui-id={`${uiId}-${alone ? 'full' : 'max'}-${id}`}
      aria-label={label}
      title={label}
      onPointerDown={event => event.stopPropagation()}
      onClick={event => {
        leaveFocus(event)
        onClick()
      }}
      className={cn(
        'absolute top-2 right-2 z-10 cursor-default opacity-0 transition-opacity duration-(--t-press)',
        'focus-visible:opacity-100 group-hover/pane:opacity-100',
      )}
    >
      <Icon />
    </Button>
  )
}

/** The pane's size while its wrapper fills the screen, else null. */
function useFullScreen(wrapper: { current: HTMLElement | null }, ratio: number): Size | null {
  const [screen, setScreen] = useState<Size | null>(null)
  useEffect(() => {
    const look = () => {
      // Another element may be the one in full screen, so the wrapper itself is compared.
      const isFull = wrapper.current !== null && document.fullscreenElement === wrapper.current
      setScreen(isFull ? { width: innerWidth, height: innerHeight } : null)
    }
    document.addEventListener('fullscreenchange', look)
    // The window can change its size while full screen lasts, and the pane has to follow.
    addEventListener('resize', look)
    return () => {
      document.removeEventListener('fullscreenchange', look)
      removeEventListener('resize', look)
    }
  }, [wrapper])
  return screen && fullScreenSize(screen, ratio)
}
