import { distance } from './distances'

/** Pixels that are on and touch each other, by a corner too. Label 0 is for those that are off. */
export type Components = { label: Int32Array; sizes: number[] }

export function pieces(on: Uint8Array, w: number, h: number): Components {
  const label = new Int32Array(w * h)
  const sizes = [0]
  const stack = new Int32Array(w * h)
  for (let start = 0; start < label.length; start++) {
    if (!on[start] || label[start]) continue
    const number = sizes.length
    let size = 0
    let open = 0
    stack[open++] = start
    label[start] = number
    while (open > 0) {
      const at = stack[--open]!
      size++
      const x = at % w
      const y = (at - x) / w
      for (let row = Math.max(0, y - 1); row <= Math.min(h - 1, y + 1); row++) {
        for (let next = row * w + Math.max(0, x - 1); next <= row * w + Math.min(w - 1, x + 1); next++) {
          if (!on[next] || label[next]) continue
          label[next] = number
          stack[open++] = next
        }
      }
    }
    sizes.push(size)
  }
  return { label, sizes }
}

/** Clears what lies further than two pixels from every piece that is large enough. */
export function dropSpecks(
  alpha: Float32Array,
  { label, sizes }: Components,
  isLarge: (size: number) => boolean,
  [w, h]: [w: number, h: number],
) {
  const large = sizes.map((size, number) => number > 0 && isLarge(size))
  const kept = new Uint8Array(alpha.length)
  for (let at = 0; at < kept.length; at++) if (large[label[at]!]) kept[at] = 1
  const beside = distance(kept, w, h)
  for (let at = 0; at < alpha.length; at++) if (beside[at]! > 2) alpha[at] = 0
}
