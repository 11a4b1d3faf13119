// What a page opened with ?export does for whoever draws it to pictures.

import type {} from '../delayRender'
import { missingPicture, watchPictures } from './pageFiles'
import { playerBox } from './playerPage'
import { settled, watchPage } from './settledPage'

/** Elements that look different without any change of the markup. */
const ALIVE =
  'canvas:not([layoutsubtree]), video, iframe, object, embed, animate, animateTransform, animateMotion, set, input, textarea'

export type DrawnPage = typeof drawnPage
declare global {
  interface Window {
    __lqDrawn?: DrawnPage
  }
}

let failure: string | null = null
let scrolled = false
let lastLook: string | null = null
const pinned = document.createElement('style')
pinned.id = 'lumaquill-stage'

const drawnPage = {
  /** Gives the page's root this size, in the top left corner. */
  async pin(width: number, height: number) {
    pinned.textContent = `html, body { margin: 0 !important; overflow: hidden !important }
      #root { position: fixed !important; left: 0 !important; top: 0 !important;
        width: ${width}px !important; height: ${height}px !important }`
    document.head.append(pinned)
    await settled()
  },

  /** Null when the player does not take the cue in time. */
  async show(text: string, patienceMs: number) {
    const since = performance.now()
    const isShown = () => window.__lq?.player?.current && JSON.stringify(window.__lq.cue) === text
    // What another cue gave up on says nothing about this one.
    if (!isShown() && window.__lqHeld) window.__lqHeld.cancelled = null
    // An effect's page listens once it has settled after loading. A slow one hears it the next time.
    for (let look = 0; look === 0 || !isShown(); look++) {
      if (performance.now() - since > patienceMs) return null
      if (look % 40 === 0) window.postMessage({ type: 'sceneforge-cue', cue: JSON.parse(text) }, '*')
      await new Promise(resolve => setTimeout(resolve, look < 5 ? 4 : 50)) // most pages take it at once
    }
    const { fps, frames, width, height } = window.__lq!
    return { fps, frames, width, height }
  },

  /**
   * Brings a frame onto the page and answers once it is complete: true when it looks just as the one before. Effects
   * stand still for most of their time, and taking a picture costs far more than to compare the markup.
   */
  async bring(frame: number): Promise<boolean> {
    const player = window.__lq!.player.current!
    player.pause()
    scrolled = false
    player.seekTo(frame)
    const { elements, rules } = await settled()
    const cancelled = window.__lqHeld?.cancelled
    if (cancelled) throw new Error(cancelled)
    // The player keeps its frame empty when the effect's code throws.
    if (playerBox()?.childElementCount === 0 && failure) throw new Error(failure)
    failure = null
    const missing = missingPicture()
    if (missing) throw new Error(`${missing} missing`)
    const moves = scrolled || document.querySelector(ALIVE) !== null || document.getAnimations().length > 0
    const look = moves ? null : elements + rules
    const isSame = look !== null && look === lastLook
    lastLook = look
    return isSame
  },

  /** The fonts that the page brings along, and the installed ones that it points at. */
  declaredFonts: () => ({
    loaded: [...document.fonts].filter(face => face.status === 'loaded').map(face => face.family),
    locals: (window as { __lqLocals?: unknown }).__lqLocals ?? [],
  }),
}

if (new URLSearchParams(location.search).has('export')) {
  watchPage()
  watchPictures()
  addEventListener('scroll', () => (scrolled = true), true)
  addEventListener('error', ({ error }) => {
    if (error) failure = error.message || String(error)
  })
  window.__lqDrawn = drawnPage
}
