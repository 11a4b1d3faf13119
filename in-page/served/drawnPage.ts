// What a page opened with ?export does for whoever draws it to pictures.

import type {} from '../../film/delayRender'
import type { InkJob } from './inkWorker'
import { layersOf, watchCanvases } from './layers'
import { prepareLetters } from './letters'
import { missingFonts } from './missingFonts'
import {
  type Markup,
  markup,
  missingPicture,
  ownStyle,
  showsMoreThanMarkup,
  watchPictures,
} from './pageFiles'
import { playerBox } from './playerPage'
import { readable } from './readable'
import { featuresOf, isRecordable, type Recording, record, release, sendInk } from './recorder'
import { nextFrame, settled, watchPage } from './settledPage'

/** Elements that look different without any change of the markup. */
const ALIVE =
  'canvas:not([layoutsubtree]), video, iframe, object, embed, animate, animateTransform, animateMotion, set, input, textarea'

/** How pixels of the frame are to be sent, and where to. */
export type InkWish = Omit<InkJob, 'image' | 'isCuttable'> & {
  socket: string
  /** The picture is none of the film: no other may be the same as it. */
  aside: boolean
  /** What the browser was seen to record otherwise than it shows it. */
  avoid: string[]
}
/**
 * same: the frame looks just as the one before. ink: its pixels were sent; lost: they could not be. shown: the page
 * shows it and waits, until `taken`, for its picture to be taken from outside.
 */
export type DrawnFrame = ({ is: 'same' | 'shown' | 'lost' } | { is: 'ink'; features: string[] }) & {
  missingFonts: string[]
}

export type DrawnPage = typeof drawnPage
declare global {
  interface Window {
    __lqDrawn?: DrawnPage
  }
}

let failure: string | null = null
let lastLook: string | null = null
let lastFrame: number | null = null
let isNew = true
let isAtRest = false
let taken = () => {}
let line: Promise<unknown> = Promise.resolve()
const pinned = ownStyle()

/** One frame after another, however many are asked for. */
function inLine<T>(work: () => Promise<T>): Promise<T> {
  const done = line.then(work)
  line = done.catch(() => {})
  return done
}

const drawnPage = {
  /** Gives the page's root this size, in the top left corner. */
  pin: (width: number, height: number) =>
    inLine(async () => {
      watchPage()
      pinned.textContent = `html, body { margin: 0 !important; overflow: hidden !important }
      #root { position: fixed !important; left: 0 !important; top: 0 !important;
        width: ${width}px !important; height: ${height}px !important }`
      document.head.append(pinned)
      lastLook = lastFrame = null
      await settled()
    }),

  /** Null when the player does not take the cue in time. */
  show: (text: string, patienceMs: number) =>
    inLine(async () => {
      const since = performance.now()
      const isShown = () => window.__lq?.player?.current && JSON.stringify(window.__lq.cue) === text
      // What another cue gave up on says nothing about this one.
      if (!isShown() && window.__lqHeld) window.__lqHeld.cancelled = null
      // An effect's page listens once it has settled after loading. A slow one hears it the next time.
      for (let look = 0; look === 0 || !isShown(); look++) {
        if (performance.now() - since > patienceMs) return null
        if (look % 40 === 0) window.postMessage({ type: 'sceneforge-cue', cue: JSON.parse(text) }, '*')
        await Promise.race([nextFrame(), new Promise(resolve => setTimeout(resolve, 50))])
      }
      lastLook = lastFrame = null
      isNew = true
      const { fps, frames, width, height } = window.__lq!
      return { fps, frames, width, height }
    }),

  /**
   * Brings a frame onto the page and draws it once it is complete. Without a wish it is always shown. Effects stand
   * still for most of their time, and taking a picture costs far more than to compare the markup.
   */
  draw: (frame: number, wish?: InkWish) =>
    new Promise<DrawnFrame>((resolve, reject) => {
      inLine(async () => {
        const brought = await bring(frame, wish)
        if (typeof brought !== 'string') {
          // The next frame is brought while these pixels are on their way.
          const { image, features, isCuttable } = brought
          const { number, width, height } = wish!
          sendInk({ number, image, width, height, isCuttable }).then(
            () => resolve({ is: 'ink', features, missingFonts: missingFonts() }),
            () => resolve({ is: 'lost', missingFonts: [] }),
          )
          return
        }
        resolve({ is: brought, missingFonts: missingFonts() })
        if (brought === 'shown')
          await new Promise<void>(goOn => {
            taken = goOn
          })
      }).catch(reject)
    }),
  taken: () => taken(),
  /** Whether the page, as long as it is shown, may be looked at in several sizes. */
  isResizable: () => isAtRest && document.getAnimations().length === 0 && layersOf(markup()).isResizable,

  /** The fonts that the page brings along, and the installed ones that it points at. */
  declaredFonts: () => ({
    loaded: [...document.fonts].filter(face => face.status === 'loaded').map(face => face.family),
    locals: (window as { __lqLocals?: unknown }).__lqLocals ?? [],
  }),
}

type Recorded = { image: Recording; features: string[]; isCuttable: boolean }

async function bring(frame: number, wish: InkWish | undefined): Promise<'same' | 'shown' | Recorded> {
  const { player, same } = window.__lq!
  const isNext = wish !== undefined && !wish.aside
  if (isNext && lastFrame !== null && same?.(lastFrame, frame) === true) return 'same'
  player.current!.pause()
  player.current!.seekTo(frame)
  const before = isNext ? lastLook : null
  lastLook = null
  lastFrame = null
  let recorded: Recorded | null = null

  async function draw(shown: Markup) {
    recorded?.image.close()
    recorded = null
    const features = wish && isRecordable(shown) ? featuresOf(shown) : []
    if (features.length === 0 || features.some(feature => wish!.avoid.includes(feature))) {
      if (release() || isNew) await beginBefore(frame)
      isNew = false
      await nextFrame()
      return
    }
    const isCuttable = prepareLetters(features)
    const recording = record(wish!.socket)
    await nextFrame()
    recorded = { image: await recording, features, isCuttable }
  }
  const shown = await settled(draw, found => before !== null && lookOf(found) === before)
  isAtRest = shown !== null
  complain()
  if (isNext) {
    lastFrame = frame
    lastLook = shown && lookOf(shown)
  }
  if (before !== null && lastLook === before) {
    ;(recorded as Recorded | null)?.image.close()
    return 'same'
  }
  return recorded ?? 'shown'
}

/**
 * A layer that is stretched looks sharper in its first frame than in all others. It must have that one behind it, or
 * such frames would stand wherever another page joins in, or one that recorded itself stops to.
 */
async function beginBefore(frame: number) {
  if (frame === 0) return
  const player = window.__lq!.player.current!
  player.seekTo(frame - 1)
  await nextFrame()
  await nextFrame()
  player.seekTo(frame)
}

/** Null for a page that may look different the next time, whatever its markup says. */
function lookOf({ elements, rules }: Markup): string | null {
  const isAlive = document.querySelector(ALIVE) !== null || document.getAnimations().length > 0
  if (isAlive || showsMoreThanMarkup()) return null
  const scrolled = [...document.body.querySelectorAll('*')].map(item => item.scrollTop || item.scrollLeft)
  return elements + rules + scrolled
}

/** An empty frame in place of one that could not be drawn would spoil a film without a word. */
function complain() {
  const cancelled = window.__lqHeld?.cancelled
  if (cancelled) throw new Error(cancelled)
  // The player keeps its frame empty when the effect's code throws.
  if (playerBox()?.childElementCount === 0 && failure) throw new Error(failure)
  failure = null
  const missing = missingPicture()
  if (missing) throw new Error(`${placeOf(missing)} missing`)
}

/** Members know a file by its place in the effect's folder. Its address holds the secret of this start. */
function placeOf(address: string): string {
  const { protocol, pathname } = new URL(address)
  if (protocol === 'data:') return 'a picture in the code'
  return readable(pathname.slice(pathname.indexOf('/public/') + 1))
}

if (new URLSearchParams(location.search).has('export')) {
  watchPictures()
  watchCanvases()
  addEventListener('error', ({ error }) => {
    if (error) failure = error.message || String(error)
  })
  window.__lqDrawn = drawnPage
}
