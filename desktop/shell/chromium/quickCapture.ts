import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import { isRecord } from '../../../shared/narrow'
import type { PixelClip, RgbaImage } from '../shell'
import { type DevtoolsSession, evaluateIn } from './devtools'

// A screenshot is drawn, read back, packed as PNG, turned into text and all of that undone again. A page can also
// draw its element into a canvas and send just the pixels that are not empty, for about half the work. The browser
// calls that way experimental, so every page has to prove now and then that both give the same picture. A page keeps
// to one way: its pictures are compared with each other.

/** What is known of one address: whether it may draw itself, and when it has to prove it again. */
export type Proof = { failed: boolean; pictures: number; nextAt: number; first: Promise<unknown> | null }
export const newProof = (): Proof => ({ failed: false, pictures: 0, nextAt: 1, first: null })

type QuickCapture = {
  /** Null when this page has to be captured by screenshot. */
  capture(clip: PixelClip): Promise<RgbaImage | null>
  /** Gives the page its own shape back, before a screenshot. */
  release(): Promise<void>
  /** Another document is loaded. */
  begin(proof: Proof): void
}

export function createQuickCapture(options: {
  tab: DevtoolsSession
  /** Waits for the socket that the page opens under this name. */
  awaitSocket: (name: string) => Promise<WebSocket>
  screenshot: (clip: PixelClip) => Promise<RgbaImage>
}): QuickCapture {
  const { tab, awaitSocket, screenshot } = options
  let state: 'new' | 'quick' | 'slow' = 'new'
  let socket: WebSocket | null = null
  let sent: { resolve: (pixels: Buffer) => void; reject: (error: Error) => void } | null = null
  let proof = newProof()

  async function install() {
    const name = randomUUID()
    const connected = awaitSocket(name)
    const works = await evaluateIn(tab, `(${prepare})(${JSON.stringify(name)})`)
    if (works === true) {
      socket = await connected
      socket.on('message', (pixels: Buffer) => sent?.resolve(pixels))
      socket.on('close', () => sent?.reject(new Error('The page is gone')))
    }
    state = works === true ? 'quick' : 'slow'
  }

  async function release() {
    if (state === 'quick') await evaluateIn(tab, 'window[Symbol.for("lumaquill.capture")].release()')
  }

  async function draw({ x, y, width, height }: PixelClip): Promise<RgbaImage | null> {
    const pixels = new Promise<Buffer>((resolve, reject) => {
      sent = { resolve, reject }
    })
    pixels.catch(() => {}) // awaited only when the page says that it sends some
    const call = `window[Symbol.for("lumaquill.capture")].capture(${x}, ${y}, ${width}, ${height})`
    const box = await evaluateIn(tab, call).catch(() => null) // pictures from elsewhere may not be read back
    if (!isRecord(box)) return null
    const data = Buffer.alloc(width * height * 4)
    const { left, top, columns, rows } = box as Record<'left' | 'top' | 'columns' | 'rows', number>
    if (rows === 0) return { width, height, data }
    const ink = await pixels
    for (let row = 0; row < rows; row++)
      ink.copy(data, ((top + row) * width + left) * 4, row * columns * 4, (row + 1) * columns * 4)
    return { width, height, data }
  }

  async function prove(clip: PixelClip, picture: RgbaImage): Promise<RgbaImage> {
    await release()
    const reference = await screenshot(clip)
    if (looksSame(picture, reference)) return picture
    proof.failed = true
    state = 'slow'
    return reference
  }

  return {
    async capture(clip) {
      if (state === 'new' && !proof.failed) await install()
      if (state === 'quick' && proof.failed) {
        // Another page of this address found that the ways differ. Their pictures may be frames of one film.
        await release()
        state = 'slow'
      }
      if (state !== 'quick') return null
      const picture = await draw(clip)
      if (!picture) {
        await release()
        return null
      }
      if (++proof.pictures < proof.nextAt) {
        await proof.first // nothing leaves a page before it is known that it may
        return proof.failed ? this.capture(clip) : picture
      }
      proof.nextAt = proof.pictures * 4
      const proven = prove(clip, picture)
      proof.first ??= proven
      return proven
    },
    release,
    begin(next) {
      socket?.close()
      socket = null
      state = 'new'
      proof = next
    },
  }
}

const CELL = 8
const TOLERANCE = 6

/**
 * Equal but for the smoothing of edges, which the browser does a little differently where it draws in pieces: no cell
 * of 8 × 8 pixels may differ in its mean.
 */
export function looksSame(one: RgbaImage, other: RgbaImage): boolean {
  const { width, height } = one
  if (width !== other.width || height !== other.height) return false
  if (Buffer.compare(one.data, other.data) === 0) return true
  const sums = new Float64Array(Math.ceil(width / CELL) * 4)
  for (let y = 0; y < height; y++) {
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      const [oneAlpha, otherAlpha] = [one.data[at + 3]!, other.data[at + 3]!]
      if (oneAlpha === 0 && otherAlpha === 0) continue
      const cell = Math.floor(x / CELL) * 4
      for (let channel = 0; channel < 3; channel++)
        sums[cell + channel]! +=
          (one.data[at + channel]! * oneAlpha - other.data[at + channel]! * otherAlpha) / 255
      sums[cell + 3]! += oneAlpha - otherAlpha
    }
    if (y % CELL < CELL - 1 && y < height - 1) continue
    if (sums.some(sum => Math.abs(sum) > TOLERANCE * CELL * CELL)) return false
    sums.fill(0)
  }
  return true
}

// Runs in the page. The element that fills it moves into a canvas, which draws it anew for every picture.
const prepare = `async name => {
  const unseen = ['SCRIPT', 'STYLE', 'LINK', 'TEMPLATE', 'NOSCRIPT']
  const shown = [...document.body.children].filter(
    child => !unseen.includes(child.tagName) && child.getClientRects().length > 0)
  const [root] = shown
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d', { willReadFrequently: true })
  const { left, top } = root?.getBoundingClientRect() ?? {}
  if (shown.length !== 1 || left !== 0 || top !== 0 || !context.drawElementImage || !document.body.moveBefore)
    return false

  const [, room] = location.pathname.split('/') // an effect's address opens nothing outside of its first part
  const socket = new WebSocket('ws://' + location.host + '/' + room + '/-/pixels/' + name)
  const opened = await new Promise(resolve => {
    socket.onopen = () => resolve(true)
    socket.onerror = () => resolve(false)
  })
  if (!opened) return false

  // The browser reckons how far an element reaches without the corners of stroked letters, and the canvas draws no
  // further. An outline that nobody sees reaches beyond them.
  const reach = document.createElement('style')
  reach.textContent = ':where(canvas[layoutsubtree] :not(canvas, img, svg, svg *)) { outline: max(40px, 0.5em) solid rgb(0 0 0 / 0.001) }'
  document.head.append(reach)

  // All that layers of their own draw otherwise than a canvas does.
  const layered = /preserve-3d|perspective|will-change|backface|position: ?(fixed|sticky)|3d\\(|translateZ|rotate[XY]|<(canvas|iframe|video|object|embed)/
  const sheets = () => [...document.styleSheets].flatMap(sheet => {
    if (sheet.ownerNode?.id === 'lumaquill-stage') return []
    try { return [...sheet.cssRules].map(rule => rule.cssText) } catch { return [] }
  })

  canvas.setAttribute('layoutsubtree', '')
  // Unset, not initial: the element goes on inheriting what it did.
  canvas.style.cssText = 'all: unset; display: block; position: fixed; left: 0; top: 0; width: 100vw; height: 100vh'
  let next = null
  // Kept from picture to picture: fresh memory costs more than everything done to the pixels.
  let pixels = new Uint32Array(0)
  let ink = new Uint32Array(0)

  function hold() {
    if (root.parentNode === canvas) return
    next = root.nextSibling
    document.body.append(canvas)
    canvas.moveBefore(root, null)
  }

  // What lies between the first and the last pixel that is not empty, in both directions.
  function inkBox(width, height) {
    let first = 0
    let last = width * height - 1
    while (first <= last && pixels[first] === 0) first++
    if (first > last) return { left: 0, top: 0, columns: 0, rows: 0 }
    while (pixels[last] === 0) last--
    const top = Math.floor(first / width)
    const bottom = Math.floor(last / width)
    let left = width - 1
    let right = 0
    for (let y = top; y <= bottom; y++) {
      const row = y * width
      for (let x = 0; x < left; x++) if (pixels[row + x] !== 0) left = x
      for (let x = width - 1; x > right; x--) if (pixels[row + x] !== 0) right = x
    }
    left = Math.min(left, right)
    return { left, top, columns: right - left + 1, rows: bottom - top + 1 }
  }

  // The browser keeps blue, green, red, alpha, the colours multiplied by alpha.
  function takeInk(width, { left, top, columns, rows }) {
    let to = 0
    for (let y = top; y < top + rows; y++) {
      for (let from = y * width + left, end = from + columns; from < end; from++, to++) {
        const pixel = pixels[from]
        const alpha = pixel >>> 24
        if (alpha === 0) ink[to] = 0
        else if (alpha === 255) ink[to] = (pixel & 0xff00ff00) | ((pixel & 255) << 16) | ((pixel >>> 16) & 255)
        else {
          const red = (((pixel >>> 16) & 255) * 255 + alpha / 2) / alpha
          const green = (((pixel >>> 8) & 255) * 255 + alpha / 2) / alpha
          const blue = ((pixel & 255) * 255 + alpha / 2) / alpha
          ink[to] = (alpha << 24) | (blue << 16) | (green << 8) | red
        }
      }
    }
    return ink.subarray(0, to)
  }

  window[Symbol.for('lumaquill.capture')] = {
    release() {
      if (root.parentNode !== canvas) return
      document.body.moveBefore(root, next?.parentNode === document.body ? next : null)
      canvas.remove()
    },
    async capture(x, y, width, height) {
      if (!root.isConnected || layered.test(root.innerHTML + sheets().join())) return null
      hold()
      const [wide, high] = [innerWidth * devicePixelRatio, innerHeight * devicePixelRatio].map(Math.round)
      if (canvas.width !== wide || canvas.height !== high) Object.assign(canvas, { width: wide, height: high })
      const frame = await new Promise((resolve, reject) => {
        canvas.onpaint = () => {
          canvas.onpaint = null // or every later change of the page would be drawn once more, for nobody
          try {
            context.clearRect(0, 0, wide, high)
            context.drawElementImage(root, 0, 0)
            resolve(new VideoFrame(canvas, { timestamp: 0, alpha: 'keep' }))
          } catch (error) {
            reject(error)
          }
        }
        canvas.requestPaint()
      })
      if (pixels.length < width * height) {
        pixels = new Uint32Array(width * height)
        ink = new Uint32Array(width * height)
      }
      const { format } = frame
      await frame.copyTo(pixels, { rect: { x, y, width, height } })
      frame.close()
      if (format !== 'BGRA') return null
      const box = inkBox(width, height)
      if (box.rows > 0) socket.send(takeInk(width, box))
      return box
    },
  }
  return true
}`
