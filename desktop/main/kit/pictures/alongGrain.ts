// Behind a thing that lies on wood or boards, all lines go on from one side to the other. Patches from elsewhere would
// lose them: no joint between two boards would meet its other end.

import { clamp, eachCommon } from './areas'
import { pieces } from './components'
import { type GrainLines, type GrainView, type Grainy, grainAround } from './grain'

/** Paints the pieces of the hole around which the picture has a clear grain, and takes them out of the hole. */
export function alongGrain(picture: Grainy) {
  const { hole, w, h } = picture
  const { label, sizes } = pieces(hole, w, h)
  const boxes = sizes.map(() => ({ left: w, top: h, right: -1, bottom: -1 }))
  for (let y = 0, at = 0; y < h; y++) {
    for (let x = 0; x < w; x++, at++) {
      if (label[at] === 0) continue
      const box = boxes[label[at]!]!
      if (x < box.left) box.left = x
      if (x > box.right) box.right = x
      if (y < box.top) box.top = y
      box.bottom = y
    }
  }
  for (let piece = 1; piece < sizes.length; piece++) {
    const { left, top, right, bottom } = boxes[piece]!
    const box = { x: left, y: top, w: right - left + 1, h: bottom - top + 1 }
    const grain = grainAround(picture, box)
    if (!grain) continue
    drawLines(grain.view, grain.lines, at => label[at] === piece)
    eachCommon({ x: 0, y: 0, w, h }, box, at => {
      if (label[at] === piece) hole[at] = 0
    })
  }
}

/** Where a line leaves the picture for a while. Beyond an end that lies off the picture there is nothing to take. */
type Gap = {
  ends: [before: number, after: number]
  /** How far the picture reaches from there without another gap. */
  reaches: [number, number]
  /** How much brighter it is after the gap. */
  change: Float32Array
}

/** Continues each line from both of its ends, mirrored there, so that nobody sees where it leaves the picture. */
function drawLines(view: GrainView, { middle, slope, turn }: GrainLines, isPiece: (at: number) => boolean) {
  const { rgb, source, us, vs, stepU, stepV, box } = view
  const heightAt = (line: number, u: number) => clamp(line + (slope + turn * line) * (u - middle), 0, vs - 1)
  const lineAt = (u: number, v: number) => (v - slope * (u - middle)) / (1 + turn * (u - middle))
  const corners = [box.u, box.u + box.us].flatMap(u => [box.v, box.v + box.vs].map(v => lineAt(u, v)))
  const first = Math.floor(Math.min(...corners))
  const count = Math.ceil(Math.max(...corners)) - first + 1
  const gaps: Gap[] = []
  const gapAt = new Int32Array(count * box.us).fill(-1)
  for (let line = 0; line < count; line++) noteGaps(line)
  const light = [0, 1, 2].map(channel => {
    const bridged = gaps.filter(({ reaches }) => reaches[0] > 0 && reaches[1] > 0)
    const steps = bridged.reduce((sum, { ends: [before, after] }) => sum + after - before, 0)
    return bridged.reduce((sum, { change }) => sum + change[channel]!, 0) / Math.max(1, steps)
  })

  const painted = new Float32Array(3)
  for (let v = box.v; v < box.v + box.vs; v++) {
    for (let u = box.u; u < box.u + box.us; u++) {
      const at = u * stepU + v * stepV
      if (!isPiece(at)) continue
      const line = lineAt(u, v)
      const place = clamp(Math.round(line) - first, 0, count - 1) * box.us + u - box.u
      const gap = gaps[gapAt[place]!]
      if (!gap || gap.reaches[0] + gap.reaches[1] === 0) continue
      const { ends, reaches } = gap
      const passed = (u - ends[0]) / (ends[1] - ends[0])
      const part = reaches[0] === 0 ? 1 : reaches[1] === 0 ? 0 : clamp((passed - 0.4) / 0.2, 0, 1)
      painted.fill(0)
      if (part < 1) add(gap, 0, u, line, 1 - part, passed)
      if (part > 0) add(gap, 1, u, line, part, passed - 1)
      rgb.set(painted, at * 3)
    }
  }

  function noteGaps(line: number) {
    const isSource = (u: number) => {
      const v = Math.round(heightAt(first + line, u))
      const at = u * stepU + v * stepV
      return v > 0 && v < vs - 1 && source[at - stepV]! + source[at]! + source[at + stepV]! === 3
    }
    let [u, reach] = [0, 0]
    while (u < us) {
      if (isSource(u)) {
        reach++
        u++
        continue
      }
      const start = u
      while (u < us && !isSource(u)) u++
      let end = u
      while (end < us && isSource(end)) end++
      const [from, to] = [Math.max(start, box.u), Math.min(u, box.u + box.us)]
      if (from < to) {
        const ends: Gap['ends'] = [start - 1, u]
        const reaches: Gap['reaches'] = [reach, end - u]
        const change = reach > 0 && end > u ? changeOf(first + line, ends) : new Float32Array(3)
        gapAt.fill(
          gaps.push({ ends, reaches, change }) - 1,
          line * box.us + from - box.u,
          line * box.us + to - box.u,
        )
      }
      reach = end - u
      u = end
    }
  }

  /** Looks at a few lines together: what only one of them has is grain. */
  function changeOf(line: number, [before, after]: Gap['ends']): Float32Array {
    const change = new Float32Array(3)
    for (const [side, end] of [before, after].entries()) {
      const sum = [0, 0, 0]
      let seen = 0
      for (let away = 0; away < 16; away += 2) {
        const u = side === 0 ? end - away : end + away
        if (u < 0 || u >= us) break
        for (let beside = -8; beside <= 8; beside += 2) {
          const at = u * stepU + Math.round(heightAt(line + beside, u)) * stepV
          if (!source[at]) continue
          seen++
          for (let channel = 0; channel < 3; channel++) sum[channel]! += rgb[at * 3 + channel]!
        }
      }
      for (let channel = 0; channel < 3; channel++)
        change[channel]! += ((side === 0 ? -1 : 1) * sum[channel]!) / Math.max(1, seen)
    }
    return change
  }

  function add(
    { ends, reaches, change }: Gap,
    side: 0 | 1,
    u: number,
    line: number,
    weight: number,
    passed: number,
  ) {
    const end = ends[side]
    const away = mirrored(Math.abs(u - end) - 1, reaches[side])
    const from = side === 0 ? end - away : end + away
    const v = heightAt(line, from)
    const upper = Math.floor(v)
    const down = v - upper
    const at = (from * stepU + upper * stepV) * 3
    const below = down > 0 ? at + stepV * 3 : at
    for (let channel = 0; channel < 3; channel++) {
      const value = rgb[at + channel]! * (1 - down) + rgb[below + channel]! * down
      painted[channel]! += (value + light[channel]! * (end - from) + change[channel]! * passed) * weight
    }
  }
}

/** Goes to and fro. */
function mirrored(step: number, length: number): number {
  const place = step % (2 * length)
  return place < length ? place : 2 * length - 1 - place
}
