// Pictures by screenshot are drawn, read back, packed, turned into text, and all of that undone again. A page can also
// record its elements into a canvas that lies around them, for a small part of the work. The browser calls that way
// experimental.

import { drawInk, type InkAnswer, type InkJob, type InkStart } from './inkWorker'
import { layersOf } from './layers'
import type { Markup } from './pageFiles'

type RecordingCanvas = HTMLCanvasElement & {
  captureElementImage(element: Element): Transferable & { close(): void }
  requestPaint(): void
  onpaint: (() => void) | null
}
export type Recording = ReturnType<RecordingCanvas['captureElementImage']>

const canvas = document.createElement('canvas') as RecordingCanvas
const waiting = new Map<number, { resolve: () => void; reject: (error: Error) => void }>()
let worker: Worker | null = null

/** Other browsers, and older ones, have only a part of this or nothing. */
const canRecord =
  'captureElementImage' in canvas &&
  'moveBefore' in document.body &&
  'drawElementImage' in OffscreenCanvasRenderingContext2D.prototype

export const isRecordable = (shown: Markup) =>
  canRecord && layersOf(shown).isRecordable && ![...document.body.children].some(isBesideRoot)

const isBesideRoot = (element: Element) =>
  element !== canvas && element.id !== 'root' && element.getClientRects().length > 0

/** The names of all elements, properties and functions that the page is drawn with. */
export function featuresOf({ elements, rules }: Markup): string[] {
  const text = elements.replace(/>[^<]*/g, '>') + rules
  return [...new Set(text.replace(/url\([^)]*\)/g, '').match(/<[a-z]+|[a-z-]+(?=[:(])/gi))].sort()
}

const rootOf = () => document.getElementById('root')!

function open(socket: string): Worker {
  canvas.setAttribute('layoutsubtree', '')
  // Unset, not initial: the element within goes on inheriting what it did.
  canvas.style.cssText =
    'all: unset; display: block; position: fixed; left: 0; top: 0; width: 100vw; height: 100vh'
  const drawer = new Worker(URL.createObjectURL(new Blob([`(${drawInk})()`])))
  drawer.onmessage = ({ data }: MessageEvent<InkAnswer>) => {
    const job = waiting.get(data.number)
    waiting.delete(data.number)
    if (data.error === null) job?.resolve()
    else job?.reject(new Error(data.error))
  }
  drawer.onerror = ({ message }) => {
    for (const { reject } of waiting.values()) reject(new Error(message))
    waiting.clear()
  }
  const offscreen = canvas.transferControlToOffscreen()
  const address = new URL(socket, location.href.replace(/^http/, 'ws')).href
  drawer.postMessage({ canvas: offscreen, socket: address } satisfies InkStart, [offscreen])
  return drawer
}

/** Records the page in its next frame. */
export function record(socket: string): Promise<Recording> {
  worker ??= open(socket)
  const root = rootOf()
  if (root.parentNode !== canvas) {
    document.body.append(canvas)
    canvas.moveBefore(root, null)
  }
  return new Promise((resolve, reject) => {
    canvas.onpaint = () => {
      canvas.onpaint = null // or every later change of the page would be recorded, for nobody
      try {
        resolve(canvas.captureElementImage(root))
      } catch (error) {
        reject(error)
      }
    }
    canvas.requestPaint()
  })
}

/** Gives the page its own shape back, before a screenshot. False when it had that already. */
export function release(): boolean {
  if (!canvas.isConnected) return false
  document.body.moveBefore(rootOf(), canvas)
  canvas.remove()
  return true
}

/** Draws the recording and sends its pixels. */
export function sendInk(job: InkJob): Promise<void> {
  const sent = new Promise<void>((resolve, reject) => waiting.set(job.number, { resolve, reject }))
  worker!.postMessage(job, [job.image])
  return sent
}
