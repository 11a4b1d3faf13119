// Draws recorded pages and sends their pixels, while the page itself goes on to its next frame.

/** Pictures are sent under their number. */
export type InkJob = {
  number: number
  image: Transferable
  width: number
  height: number
  /** The picture looks the same when it is drawn in pieces. */
  isCuttable: boolean
}
export type InkStart = { canvas: OffscreenCanvas; socket: string }
export type InkAnswer = { number: number; error: string | null }

/** Runs in a worker, as text: it may use nothing from outside of itself. */
export function drawInk() {
  type Drawing = OffscreenCanvasRenderingContext2D & {
    drawElementImage(image: Transferable, x: number, y: number): void
  }
  const SHORTEST_RUN = 4
  /** The browser draws through a picture of its own, for which it asks the system anew when it is larger. */
  const MOST_KEPT_BYTES = 900_000
  let context: Drawing
  let socket: WebSocket
  let line: Promise<unknown> = Promise.resolve()
  // Kept from picture to picture: fresh memory costs more than everything done to the pixels.
  let pixels = new Uint32Array(0)
  let ink = new Uint32Array(0)

  addEventListener('message', ({ data }: MessageEvent<InkJob | InkStart>) => {
    if ('canvas' in data) {
      context = data.canvas.getContext('2d', { willReadFrequently: true }) as Drawing
      socket = new WebSocket(data.socket)
      line = new Promise(resolve => {
        socket.onopen = socket.onerror = resolve
      })
      return
    }
    const { number } = data
    line = line
      .then(() => draw(data))
      .then(
        () => postMessage({ number, error: null }),
        error => postMessage({ number, error: String(error) }),
      )
  })

  async function draw({ number, image, width, height, isCuttable }: InkJob) {
    const { canvas } = context
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
    else context.clearRect(0, 0, width, height)
    const rows = isCuttable ? Math.ceil(MOST_KEPT_BYTES / (4 * width)) : height
    for (let top = 0; top < height; top += rows) {
      context.save()
      context.beginPath()
      context.rect(0, top, width, rows)
      context.clip()
      context.drawElementImage(image, 0, 0)
      context.restore()
    }
    if (pixels.length !== width * height) {
      pixels = new Uint32Array(width * height)
      ink = new Uint32Array(pixels.length * 2 + 4)
    }
    const frame = new VideoFrame(canvas, { timestamp: 0, alpha: 'keep' })
    const { format } = frame
    await frame.copyTo(pixels)
    frame.close()
    if (format !== 'BGRA' && format !== 'RGBA') throw new Error(`pixels come as ${format}`)
    if (socket.readyState !== socket.OPEN) throw new Error('nobody takes the pixels')
    ink[0] = number
    socket.send(ink.subarray(0, writeRuns(format === 'BGRA')))
  }

  /** Answers how many words of `ink` are in use. */
  function writeRuns(isBlueFirst: boolean): number {
    let from = 0
    let last = pixels.length - 1
    while (from <= last && pixels[from] === 0) from++
    while (last > from && pixels[last] === 0) last--
    ink[1] = from
    let to = 2
    let single = 0 // where the number of pixels that stand one by one is kept, if any do
    while (from <= last) {
      const pixel = pixels[from]!
      let end = from + 1
      while (end <= last && pixels[end] === pixel) end++
      const shown = straight(pixel, isBlueFirst)
      if (end - from >= SHORTEST_RUN) {
        ink[to++] = (end - from) * 2 + 1
        ink[to++] = shown
        single = 0
      } else {
        if (single === 0) {
          single = to++
          ink[single] = 0
        }
        ink[single]! += 2 * (end - from)
        for (let same = from; same < end; same++) ink[to++] = shown
      }
      from = end
    }
    return to
  }

  /** The browser keeps colours multiplied by their alpha, and in most places blue before red. */
  function straight(pixel: number, isBlueFirst: boolean): number {
    const alpha = pixel >>> 24
    if (alpha === 0) return 0
    let red = isBlueFirst ? (pixel >>> 16) & 255 : pixel & 255
    let green = (pixel >>> 8) & 255
    let blue = isBlueFirst ? pixel & 255 : (pixel >>> 16) & 255
    if (alpha !== 255) {
      red = (red * 255 + alpha / 2) / alpha
      green = (green * 255 + alpha / 2) / alpha
      blue = (blue * 255 + alpha / 2) / alpha
    }
    return (alpha << 24) | (blue << 16) | (green << 8) | red
  }
}
