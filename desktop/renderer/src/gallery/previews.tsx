// Looping previews, which load only near the part of the page that is seen and play only while the member rests on
// them.
import { type CSSProperties, type RefObject, useEffect, useRef, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { ryAddress } from '../bridge'
import { CARD_CHECKER } from '../player/checker'
import { useFilmClock } from '../player/clock'
import { EffectOverlay, type LiveEffect } from '../player/EffectOverlay'
import { cueSeconds } from '../player/EffectPlayer'
import { useStrings } from '../words/useStrings'

/** Where in its length a preview stands that does not play. */
export const STILL_AT = 0.45
const REST_MS = 120
/** What around a preview counts as the preview itself. */
const AROUND = '[data-card], button'
const NEAR_PX = 400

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

type Watch = { observer: IntersectionObserver; calls: Map<Element, () => void> }
const watches = new WeakMap<Element | Document, Watch>()

// The margin does not reach out of a scrolled pane, unless the pane itself is what is looked through.
function paneOf(element: Element): Element | null {
  for (let pane = element.parentElement; pane; pane = pane.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(pane).overflowY)) return pane
  }
  return null
}

function watchNear(element: Element, onNear: () => void): () => void {
  const root = paneOf(element)
  let watch = watches.get(root ?? document)
  if (!watch) {
    const calls: Watch['calls'] = new Map()
    const observer = new IntersectionObserver(
      entries => {
        for (const { isIntersecting, target } of entries) if (isIntersecting) calls.get(target)?.()
      },
      { root, rootMargin: `${NEAR_PX}px` },
    )
    watch = { observer, calls }
    watches.set(root ?? document, watch)
  }
  const { observer, calls } = watch
  calls.set(element, onNear)
  observer.observe(element)
  return () => {
    calls.delete(element)
    observer.unobserve(element)
  }
}

/** Turns true once the element has come near the part of the page that is seen. */
export function useNear(ref: ElementRef): boolean {
  const [near, setNear] = useState(false)
  useEffect(() => {
    if (!near && ref.current) return watchNear(ref.current, () => setNear(true))
  }, [near, ref])
  return near
}

/** A clip without sound that stands still until the member rests on it. */
export function LoopClip(props: {
  src: string
  className?: string
  style?: CSSProperties
  uiId?: string
  onError?: () => void
}) {
  const { src, className, style, uiId, onError } = props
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
  return (
    <video
      ref={video}
      src={near ? ryAddress(src) : undefined}
      muted
      loop
      playsInline
      preload="auto"
      disablePictureInPicture
      data-ui-id={uiId}
      className={cn('transition-opacity duration-150', standsOn !== src && 'opacity-0', className)}
      style={style}
      onLoadedMetadata={({ currentTarget }) => (Number.isFinite(currentTarget.duration) ? stand() : show())}
      onSeeked={show}
      onPlaying={show}
      onError={near ? onError : undefined}
    />
  )
}

/** The first that there is of: the server's clip, a still that gives way to the live effect, the live effect. */
export function PreviewClip(props: {
  url?: string | null
  still?: string | null
  live?: LiveEffect | null
  ratio: number
}) {
  const { url, still, live, ratio } = props
  const box = useRef<HTMLSpanElement>(null)
  const near = useNear(box)
  const rested = useRested(box)
  const [failed, setFailed] = useState<ReadonlySet<string>>(new Set())
  const [drawn, setDrawn] = useState(false)
  if (drawn && !rested) setDrawn(false)
  const drop = (address: string) => setFailed(now => new Set([...now, address]))
  const fill = 'absolute inset-0 size-full object-contain'

  const clip = url && !failed.has(url) ? url : null
  const picture = still && !failed.has(still) ? still : null
  const liveShows = live && (picture ? rested : near)
  return (
    <span
      ref={box}
      className="relative block w-full overflow-hidden"
      style={{ ...CARD_CHECKER, aspectRatio: ratio }}
    >
      {clip && <LoopClip src={clip} className={fill} onError={() => drop(clip)} />}
      {!clip && picture && (
        <img
          src={ryAddress(picture)}
          alt=""
          loading="lazy"
          decoding="async"
          draggable={false}
          className={cn(fill, drawn && live && 'invisible')}
          onError={() => drop(picture)}
        />
      )}
      {!clip && liveShows && (
        <LiveLoop live={live} ratio={ratio} playing={rested} onReady={() => setDrawn(rested)} />
      )}
      {!clip && !picture && !live && <NoPreview />}
    </span>
  )
}

function NoPreview() {
  const { gallery } = useStrings()
  return (
    <span className="absolute inset-0 flex items-center justify-center p-1 text-center text-white/60 text-xs">
      {gallery.noPreview}
    </span>
  )
}

export function LiveLoop(props: { live: LiveEffect; ratio: number; playing: boolean; onReady?: () => void }) {
  const { live, ratio, playing, onReady } = props
  const clock = useFilmClock(30)
  const length = cueSeconds(live.cue)
  useEffect(() => {
    clock.repeat = true
    clock.setDuration(length)
    if (clock.time === 0) clock.seek(STILL_AT * length)
    if (playing) clock.play()
    else clock.pause()
  }, [clock, length, playing])
  return <EffectOverlay {...live} ratio={ratio} clock={clock} uiId="gallery-card-live" onReady={onReady} />
}
