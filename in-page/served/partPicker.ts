// Answers which places of an effect (styles of its template's parts, values of its cue) paint what lies under a
// point. The asking page has given every place a colour of its own; the effect is drawn once in those colours, and
// what was found in them says what is where.

import { type DrawnElement, drawnElements, type PlaceNames, placeReader } from './drawnPlaces'
import { clearOutline, outline } from './pickOutline'
import { playerBox } from './playerPage'
import { type Box, distanceTo, SKIPPED, visibilityOf } from './visibleBox'

export type PickJob = PlaceNames & {
  id: number
  /** The asking page's clock in seconds. */
  now: number
  original: object
  /** The same cue in place colours. */
  cue?: object
  styles: { part: string; property: string; value: unknown }[]
  x?: number
  y?: number
  /** Picks to find again in place of looking at a point. */
  keep?: string[][]
  /** The places to outline; without it those of the first pick. */
  show?: string[]
}
type Pick = { places: string[]; boxes: { x: number; y: number; w: number; h: number }[] }

const MOST_PICKS = 12
const MOST_BOXES = 24
const BOX_GAP = 0.005

let waiting: PickJob | null = null
let picking = false

export const isPicking = () => picking

/** Of several questions that come while one is worked on, only the newest is answered. */
export async function queuePick(job: PickJob) {
  waiting = job
  if (picking) return
  picking = true
  while (waiting) {
    const next: PickJob = waiting
    waiting = null
    const picks = await pick(next).catch(() => [])
    if (picks) parent.postMessage({ type: 'lumaquill-picked', id: next.id, picks }, '*')
  }
  picking = false
}

/** Null when a newer question overtook this one. */
async function pick(job: PickJob): Promise<Pick[] | null> {
  clearOutline()
  const box = await playerReady()
  if (!box) return []
  const restore = dye(job.styles)
  const hittable = document.createElement('style')
  hittable.textContent = '*{pointer-events:auto!important}'
  let found: { picks: Pick[]; targets: Element[] }
  try {
    show(job.cue ?? job.original, job.now)
    await settled(box)
    if (waiting) return null
    document.head.append(hittable)
    found = look(box, job)
  } finally {
    hittable.remove()
    restore()
    show(job.original, job.now)
    await settled(box)
  }
  outline(box, found.targets)
  return found.picks
}

async function playerReady(): Promise<HTMLElement | null> {
  for (let tries = 0; tries < 200; tries++) {
    const box = playerBox()
    if (box && window.__lq?.player.current) return box
    await new Promise(resolve => setTimeout(resolve, 50))
  }
  return null
}

/** Paints template values in place colours; answers the way back. */
function dye(styles: PickJob['styles']): () => void {
  const undo: (() => void)[] = []
  for (const { part, property, value } of styles) {
    const own = window.__lqTemplate?.parts?.[part]?.styles
    if (!own || !Object.hasOwn(own, property)) continue
    const before = own[property]
    own[property] = value
    undo.unshift(() => {
      own[property] = before
    })
  }
  return () => {
    for (const step of undo) step()
  }
}

function show(cue: object, nowSeconds: number) {
  // As if the framing page had sent it, since pages may listen to that one alone.
  const data = { type: 'sceneforge-cue', cue: structuredClone(cue) }
  dispatchEvent(new MessageEvent('message', { data, source: parent }))
  const { fps, frames, player } = window.__lq!
  player.current?.seekTo(Math.max(0, Math.min(Math.max(1, frames) - 1, Math.round(nowSeconds * fps))))
}

/** Resolves once nothing in the drawing changes any more. */
async function settled(box: HTMLElement) {
  let changed = false
  const observer = new MutationObserver(() => {
    changed = true
  })
  observer.observe(box, { subtree: true, childList: true, attributes: true, characterData: true })
  const { port1, port2 } = new MessageChannel()
  for (let ticks = 1; ticks <= 50; ticks++) {
    changed = false
    await new Promise<void>(resolve => {
      port1.onmessage = () => resolve()
      port2.postMessage(null)
    })
    if (!changed && ticks >= 2) break
  }
  port1.close()
  observer.disconnect()
}

function look(box: HTMLElement, job: PickJob): { picks: Pick[]; targets: Element[] } {
  const placesOf = placeReader(box, job)
  const drawn = drawnElements(box, placesOf)
  const frame = box.getBoundingClientRect()
  const kept = job.keep ?? placesAt(box, frame, drawn, placesOf, job.x ?? 0, job.y ?? 0).slice(0, MOST_PICKS)
  const picks = kept.map(places => ({ places, boxes: boxesOf(frame, within(drawn, places)) }))
  const shown = job.show ?? picks[0]?.places ?? []
  return { picks, targets: within(drawn, shown).map(({ element }) => element) }
}

const within = (drawn: DrawnElement[], places: string[]) =>
  drawn.filter(element => element.places.every(place => places.includes(place)))

function placesAt(
  box: HTMLElement,
  frame: DOMRect,
  drawn: DrawnElement[],
  placesOf: (element: Element) => string[],
  shareX: number,
  shareY: number,
): string[][] {
  const x = frame.left + shareX * frame.width
  const y = frame.top + shareY * frame.height
  const hit = document.elementsFromPoint(x, y).filter(element => {
    if (element === box || !box.contains(element) || element.closest(SKIPPED)) return false
    const { visible, box: own } = visibilityOf(element, box)
    return visible >= 0.05 && distanceTo(own, x, y) <= 1
  })
  const lists = distinct(hit.map(placesOf))
  if (lists.length > 0) return lists
  // Small things are hard to hit: what lies beside the click counts as well.
  const area = ({ width, height }: Box) => width * height
  const near = drawn
    .filter(({ box: own }) => area(own) <= 0.1 * area(frame))
    .filter(({ box: own }) => distanceTo(own, x, y) <= Math.max(4, 0.012 * frame.width))
    .sort((a, b) => area(a.box) - area(b.box))
  return distinct(near.map(({ places }) => places))
}

const distinct = (lists: string[][]): string[][] => [
  ...new Map(lists.filter(list => list.length > 0).map(list => [list.join('\n'), list])).values(),
]

function boxesOf(frame: DOMRect, drawn: DrawnElement[]): Pick['boxes'] {
  const merged: { left: number; top: number; right: number; bottom: number }[] = []
  for (const { box } of drawn) {
    let next = {
      left: Math.max(0, (box.x - frame.x) / frame.width),
      top: Math.max(0, (box.y - frame.y) / frame.height),
      right: Math.min(1, (box.x + box.width - frame.x) / frame.width),
      bottom: Math.min(1, (box.y + box.height - frame.y) / frame.height),
    }
    if (next.right - next.left <= 0.001 || next.bottom - next.top <= 0.001) continue
    // A box that grew may touch others than before.
    for (;;) {
      const touching = merged.findIndex(
        other =>
          other.left <= next.right + BOX_GAP &&
          next.left <= other.right + BOX_GAP &&
          other.top <= next.bottom + BOX_GAP &&
          next.top <= other.bottom + BOX_GAP,
      )
      if (touching === -1) break
      const [other] = merged.splice(touching, 1)
      next = {
        left: Math.min(next.left, other!.left),
        top: Math.min(next.top, other!.top),
        right: Math.max(next.right, other!.right),
        bottom: Math.max(next.bottom, other!.bottom),
      }
    }
    merged.push(next)
  }
  return merged
    .slice(0, MOST_BOXES)
    .map(({ left, top, right, bottom }) => ({ x: left, y: top, w: right - left, h: bottom - top }))
}
