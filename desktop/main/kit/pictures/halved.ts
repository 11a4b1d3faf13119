/** A map at half its size. A cell is known when one of its pixels is, and has their mean. */
export type HalvedMap = { values: Float32Array; known: Uint8Array; w: number; h: number }

/**
 * Averages each block of two by two pixels over its known ones alone; a cell without any keeps its
 * zeros and stays unknown. The flags must be 0 or 1, since they are added up to get the divisor.
 */
export function half(
  values: Float32Array,
  known: Uint8Array,
  w: number,
  h: number,
  channels: number,
): HalvedMap {
  // Rounded up, so that an odd last column has cells of its own: a width of 5 gives 3.
  const W = Math.max(1, Math.ceil(w / 2))
  const H = Math.max(1, Math.ceil(h / 2))
  const out = { values: new Float32Array(W * H * channels), known: new Uint8Array(W * H), w: W, h: H }
  for (let y = 0, cell = 0; y < H; y++) {
    const below = 2 * y + 1 < h ? w : 0
    for (let x = 0; x < W; x++, cell++) {
      const one = 2 * y * w + 2 * x
      // Without this, one + 1 in an odd last column would be the first pixel of the next row.
      const beside = 2 * x + 1 < w ? 1 : 0
      const hasOne = known[one]!
      const hasRight = beside && known[one + 1]!
      const hasLower = below && known[one + w]!
      const hasLast = beside && below && known[one + w + 1]!
      const count = hasOne + hasRight + hasLower + hasLast
      if (count === 0) continue
      out.known[cell] = 1
      for (let channel = 0; channel < channels; channel++) {
        const from = one * channels + channel
        let sum = hasOne ? values[from]! : 0
        if (hasRight) sum = Math.fround(sum + values[from + channels]!)
        if (hasLower) sum = Math.fround(sum + values[from + w * channels]!)
        if (hasLast) sum = Math.fround(sum + values[from + (w + 1) * channels]!)
        out.values[cell * channels + channel] = sum / count
      }
    }
  }
  return out
}

/** The places that hold the value, in rising order. */
export function whereSet(map: Uint8Array, value: number): Int32Array {
  let count = 0
  for (let at = 0; at < map.length; at++) if (map[at] === value) count++
  const found = new Int32Array(count)
  // Filled from the back, so that the count left is also the index, and the search ends at the
  // first match.
  for (let at = map.length - 1; count > 0; at--) if (map[at] === value) found[--count] = at
  return found
}
