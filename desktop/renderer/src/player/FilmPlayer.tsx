// The one player of the page: a row of panes of one shape, all on one clock, with the bar under it.
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { ryAddress } from '../state/bridge'
import { type FilmClock, useFilmClockState } from './clock'
import { type FilmPane, Pane, type Place } from './FilmPane'
import { BAR_GAP, FILLS_PANE, filmLayout, PANE_GAP, type Size } from './filmLayout'
import { isProjectFilm, useProjectFilm } from './projectFilm'
import { Transport } from './Transport'

/**
 * Stands in for the bar's height before the first measurement, and whenever the measured height is
 * 0.
 */
const BAR_HEIGHT_UNTIL_MEASURED = 32

/**
 * Places where keys belong to a text, a choice or an open menu, so the player's shortcuts keep out
 * of them.
 */
const TYPING =
  'input, textarea, select, [contenteditable]:not([contenteditable=false]), [role=textbox], [role=menu]'
/**
 * Looks at the ancestors too, so a key pressed on something nested inside such a place counts. A
 * target that is no element, such as the window, is in none.
 */
const isIn = (event: Event, selector: string) =>
  event.target instanceof Element && event.target.closest(selector) !== null

/**
 * Resolves the panes' addresses into playable ones, measures the room, lets `filmLayout` size
 * panes and bar from it, and listens for keys on the whole window. The panes, their videos and the
 * bar all act on the one clock passed in.
 */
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
  // Addresses of videos that reported an error or have no picture; they are left out of the layers
  // from then on. The project film is not kept here but reported through `fail`.
  const [failed, setFailed] = useState<ReadonlySet<string>>(new Set())
  const [maximizedId, setMaximizedId] = useState<string | null>(null)

  // The first project film found in any pane is the one that `useProjectFilm` looks after; the
  // other layers are played by their own address.
  const filmSrc = panes.flatMap(({ layers }) => layers).find(isProjectFilm)
  const { film, address, notice, fail } = useProjectFilm(filmSrc, clock)
  // The film is known but has no address to play yet. The player stays playable meanwhile, and
  // panes that hold the film show the notice.
  const isUnseen = filmSrc !== undefined && film !== null && address === null
  // Puts the resolved address in place of the film and drops what cannot be shown. With layers
  // [film, clip] and no address yet, only [clip] is left; the order of the rest stays.
  const playing = panes.map(pane => ({
    ...pane,
    layers: pane.layers.flatMap(src => (src === filmSrc ? (address ?? []) : failed.has(src) ? [] : src)),
    notice: isUnseen && pane.layers.includes(filmSrc) ? notice : undefined,
  }))
  // The lowest remaining layer of the first pane that has one leads. It alone may sound and tell
  // its size, and when it fails the next one moves up.
  const leadSrc = playing.flatMap(({ layers }) => layers)[0]
  const leadPaneId = playing.find(({ layers }) => layers.length > 0)?.id
  // What lies over a film can be played without it.
  const playable = leadSrc !== undefined || isUnseen || panes.some(({ drawn }) => drawn)
  // An id whose pane has gone, or that belongs to a single pane, counts as not maximized, so the
  // state needs no reset when the panes change.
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

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new video may not know its own length
  useEffect(() => clock.setDuration(film?.duration ?? 0), [clock, film?.duration, leadSrc])

  // Measured before the browser paints, so the first picture already has its proper size;
  // afterwards the observer repeats it whenever stage, bar or limit changes.
  useLayoutEffect(() => {
    const measure = () => {
      const width = stage.current!.clientWidth
      // `tallest` is a CSS length that only the browser can resolve. A hidden element is given
      // that height, and its pixels are read here.
      const height = limit.current ? limit.current.offsetHeight : stage.current!.clientHeight
      // Returning the same object for an unchanged size keeps React from drawing again after every
      // measurement.
      setRoom(now => (now.width === width && now.height === height ? now : { width, height }))
      // The bar wraps in a narrow player, so its height is not fixed and takes room from the
      // panes.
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
      // Combinations with these keys are left to the system and the app.
      if (event.metaKey || event.ctrlKey || event.altKey) return
      // A focused button answers Space itself; toggling here as well would act twice.
      if (isIn(event, `${TYPING}, button, [role=dialog], [role=alertdialog]`)) return
      const frames = event.shiftKey ? 10 : 1
      if (event.code === 'Space') {
        // Done before the check below, so that Space does not scroll the page even when it is held
        // down or nothing can be played.
        event.preventDefault()
        if (playable && !event.repeat) clock.toggle()
      } else if (event.key === 'ArrowLeft') clock.step(-frames)
      else if (event.key === 'ArrowRight') clock.step(frames)
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [clock, playable])

  useEffect(() => {
    if (maximized === null) return
    const onKeyDown = (event: KeyboardEvent) => {
      // If something else has already handled this Escape, the pane stays maximized.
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
                  // A copy is smaller than the film.
                  onSize={film?.width && src === address ? () => onSize?.(film.width, film.height) : onSize}
                  onFailed={() => (src === address ? fail() : setFailed(now => new Set([...now, src])))}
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

/**
 * With panes a and b and b maximized, a is 'away' and b is 'maximized'; with none maximized both
 * are 'in-row'.
 */
function placeOf(id: string, count: number, maximized: string | null): Place {
  if (count < 2) return 'alone'
  if (maximized === null) return 'in-row'
  return id === maximized ? 'maximized' : 'away'
}

/**
 * One video element tied to the clock. It reports its size only while it leads, but a missing
 * picture in any case.
 */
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
  // Whatever `attach` returns becomes the effect's cleanup, so a change of lead first undoes the
  // old attachment.
  useEffect(() => clock.attach(video.current!, lead), [clock, lead])
  // A video that was loaded before it came to lead sends no event about its size any more.
  const newest = useRef({ onSize, onFailed })
  // Runs after each render and ahead of the effect below, which can thus call the latest callbacks
  // without listening anew whenever the parent passes new functions.
  useLayoutEffect(() => {
    newest.current = { onSize, onFailed }
  })
  useEffect(() => {
    const element = video.current!
    // A width of 0 means a failure only once the metadata is there; at readyState 0 nothing is
    // known yet.
    const tellSize = () => {
      const { videoWidth, videoHeight, readyState } = element
      // Of a film whose picture it does not understand the browser plays the sound alone.
      if (readyState > 0 && videoWidth === 0) newest.current.onFailed()
      else if (lead && videoWidth > 0) newest.current.onSize?.(videoWidth, videoHeight)
    }
    // The metadata may have arrived before this effect ran, so it is asked for once at the start.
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
      className={FILLS_PANE}
    />
  )
}
