import { where } from './areas'
import { whereSet } from './halved'
import { spread } from './spread'

/** Colours a wide place from the source around it, as a smooth surface. Three floats a pixel, in place. */
export function pour(colors: Float32Array, mask: Uint8Array, source: Uint8Array, w: number, h: number) {
  const known = where(source, (on, at) => on > 0 && !mask[at])
  const surface = colors.slice()
  spread(surface, known, w, h, 3)
  for (let at = 0; at < mask.length; at++)
    if (mask[at]) for (let value = at * 3; value < at * 3 + 3; value++) colors[value] = surface[value]!
}

/** Lets the source's colours run so many pixels into the mask: a rim keeps nothing of what lies behind it. */
export function runInto(
  colors: Float32Array,
  mask: Uint8Array,
  source: Uint8Array,
  [w, h]: [w: number, h: number],
  steps: number,
) {
  const filled = source.slice()
  const isOpen = mask.slice()
  const reached: number[] = []
  const enter = (at: number) => {
    if (!isOpen[at]) return
    isOpen[at] = 0
    reached.push(at)
  }
  for (const at of whereSet(mask, 1)) {
    if (filled[at]) isOpen[at] = 0
    else if (touches(filled, at, w, h)) enter(at)
  }
  for (let step = 0; step < steps && reached.length > 0; step++) {
    const now = reached.splice(0)
    for (const at of now) {
      const x = at % w
      const y = (at - x) / w
      let [r, g, b, count] = [0, 0, 0, 0]
      for (let row = Math.max(0, y - 1); row <= Math.min(h - 1, y + 1); row++) {
        for (let next = row * w + Math.max(0, x - 1); next <= row * w + Math.min(w - 1, x + 1); next++) {
          if (!filled[next]) {
            enter(next)
            continue
          }
          r += colors[next * 3]!
          g += colors[next * 3 + 1]!
          b += colors[next * 3 + 2]!
          count++
        }
      }
      colors[at * 3] = r / count
      colors[at * 3 + 1] = g / count
      colors[at * 3 + 2] = b / count
    }
    for (const at of now) filled[at] = 1 // only now: all of one step look at those before it
  }
}

function touches(filled: Uint8Array, at: number, w: number, h: number): boolean {
  const x = at % w
  const y = (at - x) / w
  for (let row = Math.max(0, y - 1); row <= Math.min(h - 1, y + 1); row++) {
    for (let next = row * w + Math.max(0, x - 1); next <= row * w + Math.min(w - 1, x + 1); next++)
      if (filled[next]) return true
  }
  return false
}
