// The page that frames an effect leads it by the clock of its video, and asks what lies under a click. Without a word
// from there nothing happens.

import { isPicking, type PickJob, queuePick } from './partPicker'
import './playerPage'

let wantedSeconds: number | null = null

// Effects that play side by side can write to each other. What they say is kept from all listeners of this page, also
// of those that were built before anybody thought of it.
const keepOut = (event: MessageEvent) => {
  if (event.source !== parent && event.source !== window) event.stopImmediatePropagation()
}
addEventListener('message', keepOut, true)

addEventListener('message', ({ source, data }) => {
  if (source !== parent) return
  if (data?.type === 'lumaquill-time' && Number.isFinite(data.time)) wantedSeconds = data.time
  if (data?.type === 'lumaquill-pick') queuePick(data as PickJob)
})

function follow() {
  requestAnimationFrame(follow)
  const player = window.__lq?.player.current
  if (!player || wantedSeconds === null || isPicking()) return
  const { fps, frames } = window.__lq!
  if (player.isPlaying()) player.pause()
  // A video's frame times are multiples of its frame length, which floating numbers just miss from below.
  const frame = Math.min(frames - 1, Math.max(0, Math.floor(wantedSeconds * fps + 1e-6)))
  if (player.getCurrentFrame() !== frame) player.seekTo(frame)
}
// Whoever draws the page to pictures steps the frames itself, and waits until the page asks for nothing more.
if (!new URLSearchParams(location.search).has('export')) requestAnimationFrame(follow)
