// Looping previews, which load only near the part of the page that is seen and play only while the member rests on
// them.
import { type RefObject, useEffect, useMemo, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { CARD_CHECKER } from '../player/checker'
import { useFilmClock } from '../player/clock'
import { EffectOverlay, type LiveEffect } from '../player/EffectOverlay'
import { cueSeconds } from '../player/EffectPlayer'
import { ryAddress } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import { takeTurn } from './turns'

/** Where in its length a preview stands that does not play. */
export const STILL_AT = 0.45
const REST_MS = 120
/** What around a preview counts as the preview itself. */
const AROUND = '[data-card], button'
const NEAR_PX = 400
const FILL = 'absolute inset-0 size-full object-contain'

type ElementRef = RefObject<HTMLElement | null>

/** The pointer or the keyboard's focus has come to rest on the element. */
export function useRested(ref: ElementRef): boolean {
  const [rested, setRested] = useState(false)
  useEffect(() => {
    const around = ref.current?.closest<HTMLElement>(AROUND) ?? ref.current
    if (!around) return
    let over = false
    let timer: ReturnType<typeof setTimeout> | undefined
    const look = () => {
      clearTimeout(timer)
      const on = over || around.matches(':focus-visible')
      timer = setTimeout(setRested, on ? REST_MS : 0, on)
    }
    const enter = () => {
      over = true
      look()
    }
    const leave = () => {
      over = false
      look()
    }
    around.addEventListener('pointerenter', enter)
    around.addEventListener('pointerleave', leave)
    around.addEventListener('focus', look)
    around.addEventListener('blur', look)
    return () => {
      clearTimeout(timer)
      around.removeEventListener('pointerenter', enter)
      around.removeEventListener('pointerleave', leave)
      around.removeEventListener('focus', look)
      around.removeEventListener('blur', look)
    }
  }, [ref])
  return rested
}

type Watch = { observer: IntersectionObserver; calls: Map<Element, (near: boolean) => void> }
const watches = new WeakMap<Element | Document, Watch>()

const panes = new WeakMap<Element, Element | null>()

// The margin does not reach out of a scrolled pane, unless the pane itself is what is looked through. Asking for
// styles is slow, and hundreds of cards lie in one pane.
function paneOf({ parentElement: parent }: Element): Element | null {
  if (!parent) return null
  const known = panes.get(parent)
  if (known !== undefined) return known
  const pane = /auto|scroll/.test(getComputedStyle(parent).overflowY) ? parent : paneOf(parent)
  panes.set(parent, pane)
  return pane
}

function watchNear(element: Element, onChange: (near: boolean) => void): () => void {
  const root = paneOf(element)
  let watch = watches.get(root ?? document)
  if (!watch) {
    const calls: Watch['calls'] = new Map()
    const observer = new IntersectionObserver(
      entries => {
        for (const { isIntersecting, target } of entries) calls.get(target)?.(isIntersecting)
      },
      { root, rootMargin: `${NEAR_PX}px` },
    )
    watch = { observer, calls }
    watches.set(root ?? document, watch)
  }
  const { observer, calls } = watch
  calls.set(element, onChange)
  observer.observe(element)
  return () => {
    calls.delete(element)
    observer.unobserve(element)
  }
}

/** Whether the element is near the part of the page that is seen; once is for good unless it has to `leave`. */
export function useNear(ref: ElementRef, { leave = false } = {}): boolean {
  const [near, setNear] = useState(false)
  const settled = near && !leave
  useEffect(() => {
    if (!settled && ref.current)
      return watchNear(ref.current, now => setNear(before => now || (before && !leave)))
  }, [settled, leave, ref])
  return near
}

/** How clips looked when they last stood still, the newest last. */
const stood = new Map<string, ImageBitmap>()
const STOOD_CLIPS = 150

async function rememberStill(src: string, clip: HTMLVideoElement) {
  if (stood.has(src)) return
  const picture = await createImageBitmap(clip).catch(() => null)
  if (!picture) return
  stood.set(src, picture)
  const [oldest] = stood.keys()
  if (stood.size > STOOD_CLIPS) stood.delete(oldest!)
}

function drawOn(canvas: HTMLCanvasElement | null, picture: ImageBitmap) {
  if (!canvas) return
  canvas.width = picture.width
  canvas.height = picture.height
  canvas.getContext('2d')?.drawImage(picture, 0, 0)
}

/** A clip without sound that stands still until the member rests on it. */
export function LoopClip(props: { src: string; className?: string; uiId?: string; onError?: () => void }) {
  const { src, className, uiId, onError } = props
  const video = useRef<HTMLVideoElement>(null)
  const near = useNear(video)
  const rested = useRested(video)
  const playing = near && rested
  const [standsOn, setStandsOn] = useState<string | null>(null)

  const stand = () => {
    const { current: clip } = video
    if (clip && Number.isFinite(clip.duration)) clip.currentTime = STILL_AT * clip.duration
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: another clip stops the one before
  useEffect(() => {
    const { current: clip } = video
    if (!playing || !clip) return
    clip.play().catch(() => {})
    return () => {
      clip.pause()
      stand()
    }
  }, [playing, src])

  const show = () => setStandsOn(src)
  const stands = standsOn === src
  // A clip takes a moment to load. Whoever comes back to a page sees at once what stood there.
  const before = useMemo(() => stood.get(src), [src])
  return (
    <span className={cn('relative block', className)}>
      {before && !stands && <canvas ref={canvas => drawOn(canvas, before)} aria-hidden className={FILL} />}
      <video
        ref={video}
        src={near ? ryAddress(src) : undefined}
        muted
        loop
        playsInline
        preload="auto"
        disablePictureInPicture
        data-ui-id={uiId}
        className={cn(FILL, !before && 'transition-opacity duration-150', !stands && 'opacity-0')}
        onLoadedMetadata={({ currentTarget }) => (Number.isFinite(currentTarget.duration) ? stand() : show())}
        onSeeked={({ currentTarget }) => {
          show()
          if (!playing) void rememberStill(src, currentTarget)
        }}
        onPlaying={show}
        onError={near ? onError : undefined}
      />
    </span>
  )
}

type PreviewSources = {
  url?: string | null
  still?: string | null
  live?: LiveEffect | null
  /** There will be something to show. */
  waiting?: boolean
}

/** The first that there is of: the server's clip, a still that gives way to the live effect, the live effect. */
export function PreviewClip(props: PreviewSources & { ratio: number }) {
  const { ratio } = props
  const box = useRef<HTMLSpanElement>(null)
  return (
    <span
      ref={box}
      // What is yet to come would have dark corners.
      className="relative block w-full overflow-hidden has-data-coming:bg-transparent! has-data-coming:bg-none!"
      style={{ ...CARD_CHECKER, aspectRatio: ratio }}
    >
      {useNear(box) && <NearPreview {...props} box={box} />}
    </span>
  )
}

function NearPreview(props: PreviewSources & { ratio: number; box: ElementRef }) {
  const { url, still, live, waiting = false, ratio, box } = props
  const [stands, setStands] = useState(false)
  const rested = useRested(box)
  const [failed, setFailed] = useState<ReadonlySet<string>>(new Set())
  const [drawn, setDrawn] = useState(false)
  if (drawn && !rested) setDrawn(false)
  const drop = (address: string) => setFailed(now => new Set([...now, address]))

  const clip = url && !failed.has(url) ? url : null
  const picture = still && !failed.has(still) ? still : null
  return (
    <>
      {clip && <LoopClip src={clip} className="absolute inset-0" onError={() => drop(clip)} />}
      {!clip && picture && (
        <img
          src={ryAddress(picture)}
          alt=""
          decoding="async"
          draggable={false}
          className={cn(FILL, drawn && live && 'invisible')}
          onError={() => drop(picture)}
        />
      )}
      {!clip && picture && live && rested && (
        <LiveLoop live={live} ratio={ratio} playing hidden={!drawn} onDrawn={() => setDrawn(true)} />
      )}
      {!clip && !picture && !stands && (live || waiting) && <Coming />}
      {!clip && !picture && live && (
        <StandingLoop live={live} ratio={ratio} playing={rested} onDrawn={() => setStands(true)} />
      )}
      {!clip && !picture && !live && !waiting && <NoPreview />}
    </>
  )
}

/** The effect itself in place of a picture. A page for every card of a long list would be too much. */
function StandingLoop(props: { live: LiveEffect; ratio: number; playing: boolean; onDrawn: () => void }) {
  const spot = useRef<HTMLSpanElement>(null)
  const near = useNear(spot, { leave: true })
  const [hasTurn, setHasTurn] = useState(false)
  const endTurn = useRef(() => {})
  useEffect(() => {
    if (!near) return
    endTurn.current = takeTurn(() => setHasTurn(true))
    return () => {
      endTurn.current()
      setHasTurn(false)
    }
  }, [near])
  return (
    <span ref={spot} className="absolute inset-0">
      {near && (hasTurn || props.playing) && (
        <LiveLoop
          {...props}
          onDrawn={() => {
            endTurn.current()
            props.onDrawn()
          }}
        />
      )}
    </span>
  )
}

/** As the places of the cards pulse while the list is read. */
const Coming = () => (
  <span data-coming aria-hidden className="absolute inset-0 animate-pulse bg-foreground/7" />
)

/** As small as a line is high: a picture that does not move. */
export function SmallPreview(props: { url: string | null; still: string | null; ratio: number }) {
  const { url, still, ratio } = props
  const box = useRef<HTMLSpanElement>(null)
  const near = useNear(box)
  const [failed, setFailed] = useState(false)
  return (
    <span
      ref={box}
      className="relative block w-full overflow-hidden"
      style={{ ...CARD_CHECKER, aspectRatio: ratio }}
    >
      {near && still && !failed && (
        <img
          src={ryAddress(still)}
          alt=""
          decoding="async"
          draggable={false}
          className={FILL}
          onError={() => setFailed(true)}
        />
      )}
      {near && url && (!still || failed) && <ClipPicture src={url} />}
    </span>
  )
}

/** One picture of a clip. Browsers shrink a video without smoothing it; a picture of it comes out clean. */
function ClipPicture({ src }: { src: string }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const clip = document.createElement('video')
    const letGo = () => {
      clip.onseeked = null
      clip.removeAttribute('src')
      clip.load()
    }
    const endTurn = takeTurn(() => {
      clip.muted = true
      clip.preload = 'auto'
      clip.onloadeddata = () => {
        clip.currentTime = Number.isFinite(clip.duration) ? STILL_AT * clip.duration : 0
      }
      clip.onseeked = async () => {
        const { current: place } = canvas
        if (!place) return
        const { width, height } = place.getBoundingClientRect()
        place.width = Math.round(width * devicePixelRatio)
        place.height = Math.round(height * devicePixelRatio)
        const size = { resizeWidth: place.width, resizeHeight: place.height }
        const picture = await createImageBitmap(clip, { ...size, resizeQuality: 'high' }).catch(() => null)
        if (picture) place.getContext('2d')?.drawImage(picture, 0, 0)
        letGo()
        endTurn()
      }
      clip.src = ryAddress(src)
    })
    return () => {
      letGo()
      endTurn()
    }
  }, [src])
  return <canvas ref={canvas} className="absolute inset-0 size-full" />
}

function NoPreview() {
  const { gallery } = useStrings()
  return (
    <span className="absolute inset-0 flex items-center justify-center p-1 text-center text-white/60 text-xs">
      {gallery.noPreview}
    </span>
  )
}

export function LiveLoop(props: {
  live: LiveEffect
  ratio: number
  playing: boolean
  hidden?: boolean
  onDrawn?: () => void
}) {
  const { live, ratio, playing, ...rest } = props
  const clock = useFilmClock(30)
  const length = cueSeconds(live.cue)
  useEffect(() => {
    clock.repeat = true
    clock.setDuration(length)
    if (clock.time === 0) clock.seek(STILL_AT * length)
    if (playing) clock.play()
    else clock.pause()
  }, [clock, length, playing])
  return <EffectOverlay {...live} ratio={ratio} clock={clock} uiId="gallery-card-live" {...rest} />
}
