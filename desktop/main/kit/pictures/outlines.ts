// Shapes as polygons, as pixels, and from one to the other. A polygon's last point joins its first.

import type { Area } from '../video/colorAreas'
import type { CutImage } from './areas'
import type { Outline } from './elementFolder'

const CURVE_POINTS = 24
const POINTS_READ = { M: 1, L: 1, Q: 2, C: 3 } as const

/** The polygons of an SVG path. Only M, L, C, Q and Z in capitals are understood. */
export function pointsOf(path: string): Outline[] {
  const tokens = path.match(/[MLCQZ]|[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?/gi) ?? []
  const polygons: Outline[] = []
  let points: Outline = []
  let command: string | null = null
  const close = () => {
    if (points.length > 2) polygons.push(points)
    points = []
  }
  for (let at = 0; at < tokens.length; ) {
    const isCommand = /^[MLCQZ]$/.test(tokens[at]!)
    if (isCommand) command = tokens[at++]!
    if (command === null || command === 'Z') {
      close()
      if (!isCommand) at++
      command = null
      continue
    }
    const count = POINTS_READ[command as keyof typeof POINTS_READ]
    const numbers = Array.from({ length: count * 2 }, (_, index) => Number(tokens[at + index]))
    if (!numbers.every(Number.isFinite)) break
    at += numbers.length
    const read = Array.from({ length: count }, (_, i): Outline[0] => [numbers[i * 2]!, numbers[i * 2 + 1]!])
    if (command === 'M') {
      close()
      command = 'L' // further pairs are lines
    }
    const from = points.at(-1)
    if (read.length === 1 || !from) points.push(read.at(-1)!)
    else for (let i = 1; i <= CURVE_POINTS; i++) points.push(onCurve([from, ...read], i / CURVE_POINTS))
  }
  close()
  return polygons
}

/** By halving the ways between neighbours until one point is left. */
function onCurve(points: Outline, t: number): Outline[0] {
  if (points.length === 1) return points[0]!
  const next = points.slice(1).map(([x, y], index): Outline[0] => {
    const [left, top] = points[index]!
    return [left + (x - left) * t, top + (y - top) * t]
  })
  return onCurve(next, t)
}

/** Where the polygon crosses a horizontal line, from left to right. */
function crossings(points: Outline, line: number): number[] {
  const found: number[] = []
  let [fromX, fromY] = points.at(-1)!
  for (const [x, y] of points) {
    if (fromY > line !== y > line) found.push(fromX + ((line - fromY) / (y - fromY)) * (x - fromX))
    ;[fromX, fromY] = [x, y]
  }
  return found.sort((a, b) => a - b)
}

/** The pixels of the area whose middle lies inside an outline, which is in fractions of the picture. */
export function inside(outline: Outline, picture: { width: number; height: number }, area: Area): Uint8Array {
  const mask = new Uint8Array(area.w * area.h)
  const points = outline.map(([x, y]): Outline[0] => [
    x * picture.width - area.x,
    y * picture.height - area.y,
  ])
  for (let y = 0; y < area.h; y++) {
    const found = crossings(points, y + 0.5)
    for (let i = 0; i + 1 < found.length; i += 2) {
      const start = Math.max(0, Math.ceil(found[i]! - 0.5))
      const end = Math.min(area.w, Math.ceil(found[i + 1]! - 0.5))
      if (end > start) mask.fill(1, y * area.w + start, y * area.w + end)
    }
  }
  return mask
}

const SUB_ROWS = 4

/** How much of each pixel the polygons cover; where they overlap, the one that covers most. */
export function filled(polygons: Outline[], area: Area): Float32Array {
  const most = new Float32Array(area.w * area.h)
  const row = new Float32Array(area.w)
  for (const polygon of polygons) {
    for (let y = 0; y < area.h; y++) {
      row.fill(0)
      for (let sub = 0; sub < SUB_ROWS; sub++) {
        const found = crossings(polygon, area.y + y + (sub + 0.5) / SUB_ROWS)
        for (let i = 0; i + 1 < found.length; i += 2) {
          const from = Math.max(0, found[i]! - area.x)
          const to = Math.min(area.w, found[i + 1]! - area.x)
          for (let x = Math.floor(from); x < to; x++)
            row[x]! += (Math.min(to, x + 1) - Math.max(from, x)) / SUB_ROWS
        }
      }
      for (let x = 0, at = y * area.w; x < area.w; x++, at++)
        most[at] = Math.max(most[at]!, Math.min(1, row[x]!))
    }
  }
  return most
}

/** The line without the points that lie no further off it than the tolerance. */
export function simpler(line: Outline, tolerance: number): Outline {
  const kept = new Uint8Array(line.length)
  const open: [first: number, last: number][] = [[0, line.length - 1]]
  while (open.length > 0) {
    const [first, last] = open.pop()!
    kept[first] = kept[last] = 1
    const [x0, y0] = line[first]!
    const [dx, dy] = [line[last]![0] - x0, line[last]![1] - y0]
    const long = Math.hypot(dx, dy)
    let furthest = -1
    let most = tolerance
    for (let at = first + 1; at < last; at++) {
      const [x, y] = [line[at]![0] - x0, line[at]![1] - y0]
      const off = long < 1e-6 ? Math.hypot(x, y) : Math.abs(x * dy - y * dx) / long
      if (off <= most) continue
      most = off
      furthest = at
    }
    if (furthest >= 0) open.push([first, furthest], [furthest, last])
  }
  return line.filter((_, index) => kept[index])
}

const MOST_POINTS = 160
const MOST_CORNERS = 60_000

/** A polygon round what a cut-out shows, in pixels of the picture: along its rim, or around it without dents. */
export function frameOf(cut: CutImage, { alongRim }: { alongRim: boolean }): Outline {
  const spans = spanCorners(cut)
  const { width: w, height: h } = cut
  const box: Outline = [
    [0, 0],
    [w, 0],
    [w, h],
    [0, h],
  ]
  const rim = alongRim && spans.length > 0 ? rimOf(cut, spans[0]!) : []
  const frame = spans.length === 0 ? box : rim.length > 2 ? rim : hullOf(spans, Math.min(w, h))
  return frame.map(([x, y]) => [x + cut.x, y + cut.y])
}

const isOn = ({ width, height, data }: CutImage, x: number, y: number) =>
  x >= 0 && y >= 0 && x < width && y < height && data[(y * width + x) * 4 + 3]! > 100

function spanCorners(cut: CutImage): Outline {
  const corners: Outline = []
  for (let y = 0; y < cut.height; y++) {
    let first = 0
    while (first < cut.width && !isOn(cut, first, y)) first++
    if (first === cut.width) continue
    let end = cut.width
    while (!isOn(cut, end - 1, y)) end--
    corners.push([first, y], [first, y + 1], [end, y], [end, y + 1])
  }
  return corners
}

/** Walks clockwise along the rim of the region that begins there. Empty when that does not tell the shape. */
function rimOf(cut: CutImage, start: Outline[0]): Outline {
  const { width: w, height: h } = cut
  const walk: Outline = []
  let [x, y] = start
  let [dx, dy] = [1, 0]
  do {
    walk.push([x, y])
    if (walk.length > MOST_CORNERS) return []
    if (isOn(cut, x + (dx + dy - 1) / 2, y + (dy - dx - 1) / 2)) [dx, dy] = [dy, -dx]
    else if (!isOn(cut, x + (dx - dy - 1) / 2, y + (dy + dx - 1) / 2)) [dx, dy] = [-dy, dx]
    x += dx
    y += dy
  } while (x !== start[0] || y !== start[1])

  const spanOf = (axis: 0 | 1) => {
    let [low, high] = [walk[0]![axis], walk[0]![axis]]
    for (const point of walk) [low, high] = [Math.min(low, point[axis]), Math.max(high, point[axis])]
    return high - low
  }
  if (spanOf(0) < 0.9 * w || spanOf(1) < 0.9 * h) return []
  const half = Math.floor(walk.length / 2)
  const tolerance = Math.max(1, 0.012 * Math.min(w, h))
  const halves = [walk.slice(0, half + 1), [...walk.slice(half), walk[0]!]]
  const rim = halves.flatMap(line => simpler(line, tolerance).slice(0, -1))
  return rim.length > MOST_POINTS ? [] : rim
}

function hullOf(corners: Outline, shorterSide: number): Outline {
  const sorted = [...corners].sort((a, b) => a[0] - b[0] || a[1] - b[1])
  const hull = [...chainOf(sorted), ...chainOf(sorted.reverse())]
  return simpler([...hull, hull[0]!], Math.max(1, 0.01 * shorterSide)).slice(0, -1)
}

function chainOf(points: Outline): Outline {
  const chain: Outline = []
  for (const point of points) {
    while (chain.length > 1 && turn(chain.at(-2)!, chain.at(-1)!, point) <= 0) chain.pop()
    chain.push(point)
  }
  return chain.slice(0, -1)
}
const turn = (a: Outline[0], b: Outline[0], p: Outline[0]) =>
  (b[0] - a[0]) * (p[1] - a[1]) - (b[1] - a[1]) * (p[0] - a[0])
