// Tells when a page looks as it would for somebody who waited. Effects set their state after they are drawn, measure
// their own letters, load files: none of that has happened yet when a frame is sought.

import type {} from '../../film/delayRender'
import { filesLoaded, type Markup, markup } from './pageFiles'

const PATIENCE_MS = 20_000
/** Some effects change for as long as one looks. */
const MOST_ROUNDS = 3

let posts = 0
let asked = new Map<number, FrameRequestCallback>()
let lastRequest = 0
let changes = 0
const observer = new MutationObserver(() => changes++)
const turns = new MessageChannel()
const frameOf = window.requestAnimationFrame.bind(window)

let isWatched = false

/**
 * React works through its messages, effects through animation frames. From here on the first are counted, and the
 * second come only with the frames that are drawn: an effect that never rests would take a whole processor.
 */
export function watchPage() {
  if (isWatched) return
  isWatched = true
  const { postMessage } = MessagePort.prototype
  MessagePort.prototype.postMessage = function (...message: unknown[]) {
    if (this !== turns.port2) posts++
    Reflect.apply(postMessage, this, message)
  }
  window.requestAnimationFrame = callback => {
    asked.set(++lastRequest, callback)
    return lastRequest
  }
  window.cancelAnimationFrame = request => void asked.delete(request)
  observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true })
}

/** Runs what the page asked to do before its next frame. */
export const nextFrame = () =>
  new Promise<void>(resolve => {
    frameOf(now => {
      const due = asked
      asked = new Map()
      for (const callback of due.values())
        try {
          callback(now)
        } catch (error) {
          reportError(error)
        }
      resolve()
    })
  })

const turn = () =>
  new Promise<void>(resolve => {
    turns.port1.onmessage = () => resolve()
    turns.port2.postMessage(null)
  })

async function quiet() {
  for (let before = -1; before !== posts; ) {
    before = posts
    await turn()
  }
}

const isHeld = () => (window.__lqHeld?.handles.size ?? 0) > 0

/** False when the effect gave up. */
async function released(): Promise<boolean> {
  for (const since = performance.now(); isHeld(); await quiet()) {
    const { handles, cancelled } = window.__lqHeld!
    if (cancelled !== null) return false
    const [label] = handles.values()
    if (performance.now() - since > PATIENCE_MS)
      throw new Error(`delayRender was not continued${label && `: ${label}`}`)
    await new Promise(resolve => setTimeout(resolve, 4))
  }
  return true
}

/**
 * Draws the page until it stays as it is. Answers the markup that it came to rest with, or null when it goes on
 * changing. `isKnown` may spare the drawing.
 */
export async function settled(
  draw: (shown: Markup) => Promise<unknown> = nextFrame,
  isKnown: (shown: Markup) => boolean = () => false,
): Promise<Markup | null> {
  for (let round = 1; ; round++) {
    await quiet()
    if (!(await released())) return null
    const shown = markup()
    await filesLoaded(shown)
    if (round === 1 && asked.size === 0 && isKnown(shown)) return shown
    observer.takeRecords()
    changes = 0
    await draw(shown)
    await quiet()
    if (isHeld()) continue
    if (changes === 0 && asked.size === 0) return shown
    if (round >= MOST_ROUNDS) return null
  }
}
