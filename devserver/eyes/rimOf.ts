import type { Point } from './raster'

/** The rim around the pixels of a connected shape, without small steps. */
export function rimOf(shape: readonly number[], widthPx: number): Point[] {
  const own = new Set(shape)
  const next = new Map<number, number[]>()
  const corner = (x: number, y: number) => y * (widthPx + 1) + x
  const side = (from: number, to: number) => next.set(from, [...(next.get(from) ?? []), to])
  for (const pixel of shape) {
    const x = pixel % widthPx
    const y = Math.floor(pixel / widthPx)
    // Clockwise, so that each side of a pixel leads on to that of its neighbour.
    if (!own.has(pixel - widthPx)) side(corner(x, y), corner(x + 1, y))
    if (x === widthPx - 1 || !own.has(pixel + 1)) side(corner(x + 1, y), corner(x + 1, y + 1))
    if (!own.has(pixel + widthPx)) side(corner(x + 1, y + 1), corner(x, y + 1))
    if (x === 0 || !own.has(pixel - 1)) side(corner(x, y + 1), corner(x, y))
  }
  let longest: Point[] = []
  for (const start of next.keys()) {
    const loop: Point[] = []
    for (let at: number | undefined = start; at !== undefined; at = next.get(at)?.pop())
      loop.push([at % (widthPx + 1), Math.floor(at / (widthPx + 1))])
    if (loop.length > longest.length) longest = loop
  }
  const half = longest.length >> 1
  return [...straightened(longest.slice(0, half + 1)), ...straightened(longest.slice(half))]
}

/** The line without its last point, and without points that lie hardly beside the way between others. */
function straightened(line: Point[]): Point[] {
  const [first, last] = [line[0]!, line.at(-1)!]
  const [across, down] = [last[0] - first[0], last[1] - first[1]]
  const length = Math.hypot(across, down) || 1
  let [farthest, most] = [0, 1.1]
  for (const [at, [x, y]] of line.entries()) {
    const off = Math.abs((x - first[0]) * down - (y - first[1]) * across) / length
    if (off > most) [farthest, most] = [at, off]
  }
  if (farthest === 0) return [first]
  return [...straightened(line.slice(0, farthest + 1)), ...straightened(line.slice(farthest))]
}
