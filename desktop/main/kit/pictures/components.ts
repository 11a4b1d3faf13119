import { notAbove, where } from './areas'
import { distance } from './distances'

/** Pixels that are on and touch each other, by a corner too. Label 0 is for those that are off. */
export type Components = { label: Int32Array; sizes: number[] }

export function pieces(on: Uint8Array, w: number, h: number): Components {
  const label = new Int32Array(w * h)
  // Each run of a row joins those of the row above that it touches: the earlier number is the one that stays.
  const parents = [0]
  const rootOf = (number: number) => {
    let root = number
    while (parents[root] !== root) root = parents[root]!
    parents[number] = root
    return root
  }
  for (let y = 0; y < h; y++) {
    const row = y * w
    for (let x = 0; x < w; x++) {
      if (!on[row + x]) continue
      const start = x
      while (x < w && on[row + x]) x++
      let own = 0
      for (let above = Math.max(0, start - 1); y > 0 && above < Math.min(w, x + 1); above++) {
        const other = label[row - w + above]!
        if (other === 0 || other === own) continue
        const root = rootOf(other)
        if (own === 0) own = root
        else if (root < own) {
          parents[own] = root
          own = root
        } else parents[root] = own
      }
      if (own === 0) own = parents.push(parents.length) - 1
      label.fill(own, row + start, row + x)
    }
  }
  const numbers = new Int32Array(parents.length)
  const sizes = [0]
  for (let number = 1; number < parents.length; number++) {
    const root = rootOf(number)
    numbers[number] = root === number ? sizes.push(0) - 1 : numbers[root]!
  }
  for (let at = 0; at < label.length; at++) {
    if (label[at] === 0) continue
    label[at] = numbers[label[at]!]!
    sizes[label[at]!]!++
  }
  return { label, sizes }
}

/** The pixels that are off, from which no way leads to the border of the map. */
export function enclosed(on: Uint8Array, w: number, h: number): Uint8Array {
  const { label, sizes } = pieces(notAbove(on, 0), w, h)
  const isOutside = new Uint8Array(sizes.length)
  isOutside[0] = 1
  for (let x = 0; x < w; x++) isOutside[label[x]!] = isOutside[label[(h - 1) * w + x]!] = 1
  for (let y = 0; y < h; y++) isOutside[label[y * w]!] = isOutside[label[y * w + w - 1]!] = 1
  return where(on, (_, at) => !isOutside[label[at]!])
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
