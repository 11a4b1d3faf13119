// The one player of the page: a row of panes of one shape, all on one clock, with the bar under it.
import { Maximize, Maximize2, Minimize, Minimize2 } from 'lucide-react'
import {
  type CSSProperties,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { cn } from '../../../../kits/cn'
import { Button } from '../components/ui/button'
import { ryAddress } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import { FILM_CHECKER } from './checker'
import { type FilmClock, useFilmClock, useFilmClockState } from './clock'
import { BAR_GAP, filmLayout, fullScreenSize, PANE_GAP, type Size } from './filmLayout'
import { leaveFocus, Transport } from './Transport'

export type FilmPane = {
  id: string
  title?: string
  /** Stands at the end of the title's line. */
  action?: ReactNode
  /** Addresses of the videos that lie over each other, the lowest first. */
  layers: string[]
  poster?: string
  overlay?: ReactNode
  /** Shown when no video is left and nothing lies over it. */
  empty?: string
  checker?: boolean
  /** Plays by the clock alone, without a video. */
  drawn?: boolean
  /** Takes clicks, in window coordinates, that otherwise play and pause. */
  onTap?: (x: number, y: number) => void
}

const BAR_HEIGHT_UNTIL_MEASURED = 32
const DRAG_PX = 3

const TYPING =
  'input, textarea, select, [contenteditable]:not([contenteditable=false]), [role=textbox], [role=menu]'
const isIn = (event: Event, selector: string) =>
  event.target instanceof Element && event.target.closest(selector) !== null

export function FilmPlayer(props: {
  clock: FilmClock
  panes: FilmPane[]
  uiId: string
  /** Width by height of every pane. */
  ratio: number
  onSize?: (width: number, height: number) => void
  info?: ReactNode
  sound?: boolean
  progress?: boolean
  fit?: 'box' | 'width'
  /** With the width given, a CSS length that no pane gets higher than. */
  tallest?: string
  middle?: boolean
  className?: string
}) {
  const {
    panes,
    uiId,
    ratio,
    onSize,
    info,
    sound = true,
    progress = true,
    fit = 'box',
    tallest,
    middle = false,
  } = props
  const clock = useFilmClockState(props.clock)
  const stage = useRef<HTMLDivElement>(null)
  const bar = useRef<HTMLDivElement>(null)
  const limit = useRef<HTMLDivElement>(null)
  const [room, setRoom] = useState<Size>({ width: 0, height: 0 })
  const [barHeight, setBarHeight] = useState(BAR_HEIGHT_UNTIL_MEASURED)
  const [failed, setFailed] = useState<ReadonlySet<string>>(new Set())
  const [maximizedId, setMaximizedId] = useState<string | null>(null)

  const playing = panes.map(pane => ({ ...pane, layers: pane.layers.filter(src => !failed.has(src)) }))
  const leadSrc = playing.flatMap(({ layers }) => layers)[0]
  const leadPaneId = playing.find(({ layers }) => layers.length > 0)?.id
  const playable = leadSrc !== undefined || panes.some(({ drawn }) => drawn)
  const maximized = panes.length > 1 && panes.some(({ id }) => id === maximizedId) ? maximizedId : null
  const titled = panes.some(({ title }) => title !== undefined)
  const { shared, large, barWidth } = filmLayout({
    room,
    barHeight,
    count: panes.length,
    ratio,
    titled,
    fit: tallest ? 'limited' : fit,
    maximized: maximized !== null,
  })

  useLayoutEffect(() => {
    const measure = () => {
      const width = stage.current!.clientWidth
      const height = limit.current ? limit.current.offsetHeight : stage.current!.clientHeight
      setRoom(now => (now.width === width && now.height === height ? now : { width, height }))
      setBarHeight(bar.current!.offsetHeight || BAR_HEIGHT_UNTIL_MEASURED)
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(stage.current!)
    observer.observe(bar.current!)
    if (limit.current) observer.observe(limit.current)
    return () => observer.disconnect()
  }, [])

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.metaKey || event.ctrlKey || event.altKey) return
      if (isIn(event, `${TYPING}, button, [role=dialog], [role=alertdialog]`)) return
      const frames = event.shiftKey ? 10 : 1
      if (event.code === 'Space') {
        event.preventDefault()
        if (playable) clock.toggle()
      } else if (event.key === 'ArrowLeft') clock.step(-frames)
      else if (event.key === 'ArrowRight') clock.step(frames)
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [clock, playable])

  useEffect(() => {
    if (maximized === null) return
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || isIn(event, TYPING)) return
      event.preventDefault()
      setMaximizedId(null)
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [maximized])

  return (
    <div
      ref={stage}
      data-ui-id={`${uiId}-player`}
      data-maximized={maximized === null ? undefined : ''}
      className={cn('relative w-full min-w-0', fit === 'box' && 'h-full min-h-0', props.className)}
    >
      {tallest && (
        <div ref={limit} aria-hidden className="invisible absolute top-0 w-0" style={{ height: tallest }} />
      )}
      <div
        className={cn(
          'flex flex-col items-center',
          fit === 'box' && 'absolute inset-0',
          middle && 'justify-center',
        )}
        style={{ gap: BAR_GAP }}
      >
        <div className="relative flex" style={{ gap: PANE_GAP }}>
          {playing.map(pane => (
            <Pane
              key={pane.id}
              pane={pane}
              clock={clock}
              uiId={uiId}
              ratio={ratio}
              size={pane.id === maximized ? large : shared}
              titled={titled}
              place={placeOf(pane.id, panes.length, maximized)}
              playable={playable}
              onCorner={() => setMaximizedId(pane.id === maximized ? null : pane.id)}
            >
              {pane.layers.map((src, index) => (
                <FilmVideo
                  key={src}
                  src={src}
                  clock={clock}
                  lead={pane.id === leadPaneId && index === 0}
                  sound={sound}
                  onSize={onSize}
                  onFailed={() => setFailed(now => new Set([...now, src]))}
                />
              ))}
            </Pane>
          ))}
        </div>
        <Transport
          ref={bar}
          clock={clock}
          uiId={uiId}
          playable={playable}
          sound={sound}
          progress={progress}
          info={info}
          width={barWidth}
        />
      </div>
    </div>
  )
}

type Place = 'alone' | 'in-row' | 'maximized' | 'away'

function placeOf(id: string, count: number, maximized: string | null): Place {
  if (count < 2) return 'alone'
  if (maximized === null) return 'in-row'
  return id === maximized ? 'maximized' : 'away'
}

function FilmVideo(props: {
  src: string
  clock: FilmClock
  lead: boolean
  sound: boolean
  onSize?: (width: number, height: number) => void
  onFailed: () => void
}) {
  const { src, clock, lead, sound, onSize, onFailed } = props
  const video = useRef<HTMLVideoElement>(null)
  useEffect(() => clock.attach(video.current!, lead), [clock, lead])
  // A video that was loaded before it came to lead sends no event about its size any more.
  const newestOnSize = useRef(onSize)
  useLayoutEffect(() => {
    newestOnSize.current = onSize
  })
  useEffect(() => {
    const element = video.current!
    const tellSize = () => {
      if (lead && element.videoWidth > 0) newestOnSize.current?.(element.videoWidth, element.videoHeight)
    }
    tellSize()
    element.addEventListener('loadedmetadata', tellSize)
    return () => element.removeEventListener('loadedmetadata', tellSize)
  }, [lead])
  return (
    <video
      ref={video}
      src={ryAddress(src)}
      muted={!lead || !sound || clock.muted}
      playsInline
      preload="auto"
      disablePictureInPicture
      onError={onFailed}
      className="absolute inset-0 size-full object-contain"
    />
  )
}

function Pane(props: {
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
  const press = useRef<{ x: number; time: number; dragging: boolean } | null>(null)
  const hasVideo = pane.layers.length > 0
  const boxStyle: CSSProperties = {
    ...(pane.checker && FILM_CHECKER),
    ...(full ?? size),
    containerType: 'size',
  }

  function onPointerDown(event: PointerEvent<HTMLElement>) {
    if (event.pointerType === 'mouse' && event.button !== 0) return
    event.currentTarget.setPointerCapture(event.pointerId)
    press.current = { x: event.clientX, time: clock.time, dragging: false }
  }
  function onPointerMove({ clientX }: PointerEvent) {
    const pressed = press.current
    if (!pressed) return
    const moved = clientX - pressed.x
    if (!pressed.dragging && Math.abs(moved) <= DRAG_PX) return
    pressed.dragging = true
    if (clock.playing) clock.pause()
    clock.seek(pressed.time + moved / clock.fps)
  }
  function onPointerUp({ clientX, clientY }: PointerEvent) {
    const pressed = press.current
    press.current = null
    if (!pressed || pressed.dragging) return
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
          <img
            src={ryAddress(pane.poster)}
            alt=""
            draggable={false}
            className="absolute inset-0 size-full object-contain"
          />
        )}
        {children}
        {pane.overlay}
        {!hasVideo && !pane.overlay && pane.empty && (
          <span className="absolute inset-0 flex items-center justify-center p-4 text-center text-white/75">
            {pane.empty}
          </span>
        )}
        <CornerButton uiId={uiId} id={pane.id} place={place} full={full !== null} onClick={corner} />
      </div>
    </div>
  )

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
  const large = alone ? full : place === 'maximized'
  const label = alone ? (large ? film.exitFullscreen : film.fullscreen) : large ? film.restore : film.maximize
  const Icon = alone ? (large ? Minimize : Maximize) : large ? Minimize2 : Maximize2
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
      const isFull = wrapper.current !== null && document.fullscreenElement === wrapper.current
      setScreen(isFull ? { width: innerWidth, height: innerHeight } : null)
    }
    document.addEventListener('fullscreenchange', look)
    addEventListener('resize', look)
    return () => {
      document.removeEventListener('fullscreenchange', look)
      removeEventListener('resize', look)
    }
  }, [wrapper])
  return screen && fullScreenSize(screen, ratio)
}

/** One video with a clock of its own. */
export function VideoPlayer(props: {
  src: string
  uiId: string
  overlay?: ReactNode
  onTime?: (seconds: number) => void
  clockRef?: (clock: FilmClock) => void
  onRatio?: (ratio: number) => void
  className?: string
  /** When it is known before the video has loaded. */
  size?: Size | null
  poster?: string
}) {
  const { src, uiId, overlay, onTime, clockRef, onRatio, className, size, poster } = props
  const clock = useFilmClockState(useFilmClock(30))
  const [ratio, setRatio] = useState(size ? size.width / size.height : 16 / 9)
  useEffect(() => clockRef?.(clock), [clock, clockRef])
  useEffect(() => onTime && clock.onTime(onTime), [clock, onTime])
  return (
    <FilmPlayer
      clock={clock}
      uiId={uiId}
      ratio={ratio}
      className={className}
      panes={[{ id: 'video', layers: [src], poster, overlay }]}
      onSize={(width, height) => {
        setRatio(width / height)
        onRatio?.(width / height)
      }}
    />
  )
}
