/** A map at half its size. A cell is known when one of its pixels is, and has their mean. */
export type HalvedMap = { values: Float32Array; known: Uint8Array; w: number; h: number }

export function half(
  values: Float32Array,
  known: Uint8Array,
  w: number,
  h: number,
  channels: number,
): HalvedMap {
  const W = Math.max(1, Math.ceil(w / 2))
  const H = Math.max(1, Math.ceil(h / 2))
  const out = { values: new Float32Array(W * H * channels), known: new Uint8Array(W * H), w: W, h: H }
  for (let y = 0, cell = 0; y < H; y++) {
    for (let x = 0; x < W; x++, cell++) {
      let count = 0
      for (let row = 2 * y; row < Math.min(h, 2 * y + 2); row++) {
        for (let at = row * w + 2 * x; at < row * w + Math.min(w, 2 * x + 2); at++) {
          if (!known[at]) continue
          count++
          for (let channel = 0; channel < channels; channel++)
            out.values[cell * channels + channel]! += values[at * channels + channel]!
        }
      }
      if (count === 0) continue
      out.known[cell] = 1
      for (let at = cell * channels; at < (cell + 1) * channels; at++) out.values[at]! /= count
    }
  }
  return out
}

/** The places that hold the value, in rising order. */
export function whereSet(map: Uint8Array, value: number): Int32Array {
  let count = 0
  for (let at = 0; at < map.length; at++) if (map[at] === value) count++
  const found = new Int32Array(count)
  for (let at = map.length - 1; count > 0; at--) if (map[at] === value) found[--count] = at
  return found
}
