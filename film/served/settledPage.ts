// Tells when a page looks as it would for somebody who waited. Effects set their state after they are drawn, measure
// their own letters, load files: none of that has happened yet when a frame is sought.

import type {} from '../delayRender'
import { filesLoaded, markup } from './pageFiles'

const PATIENCE_MS = 20_000
/** Some effects change for as long as one looks. */
const MOST_ROUNDS = 3

let posts = 0
let asked = 0
const changes = new MutationObserver(() => {})
const turns = new MessageChannel()
const frameOf = window.requestAnimationFrame.bind(window)

/** React works through its messages, effects through animation frames. From here on both are counted. */
export function watchPage() {
  const { postMessage } = MessagePort.prototype
  MessagePort.prototype.postMessage = function (...message: unknown[]) {
    if (this !== turns.port2) posts++
    Reflect.apply(postMessage, this, message)
  }
  window.requestAnimationFrame = callback => {
    asked++
    return frameOf(callback)
  }
  changes.observe(document, { subtree: true, childList: true, attributes: true, characterData: true })
}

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

async function released() {
  const { handles } = window.__lqHeld ?? {}
  for (const since = performance.now(); handles?.size; await quiet()) {
    const [label] = handles.values()
    if (window.__lqHeld!.cancelled !== null) return
    if (performance.now() - since > PATIENCE_MS)
      throw new Error(`delayRender was not continued${label && `: ${label}`}`)
    await new Promise(resolve => setTimeout(resolve, 4))
  }
}

/** Answers the markup that the page came to rest with. */
export async function settled(): Promise<ReturnType<typeof markup>> {
  for (let round = 1; ; round++) {
    await quiet()
    await released()
    const shown = markup()
    await filesLoaded(shown)
    changes.takeRecords()
    asked = 0
    await new Promise(frameOf)
    await quiet()
    const isStill = changes.takeRecords().length === 0 && asked === 0 && !window.__lqHeld?.handles.size
    if (isStill || (round >= MOST_ROUNDS && !window.__lqHeld?.handles.size)) return shown
  }
}
