import { between } from './behind'
import { half, whereSet } from './halved'

/** Colours are pulled this far beyond the mean of their neighbours: they settle much sooner. */
const PULL = 1.6

/** Lays a smooth surface through all pixels that are not known, in place, beginning at half the size. */
export function spread(values: Float32Array, known: Uint8Array, w: number, h: number, channels: number) {
  const open = whereSet(known, 0)
  if (open.length === 0 || open.length === known.length) return
  if (w > 2 || h > 2) {
    const small = half(values, known, w, h, channels)
    spread(small.values, small.known, small.w, small.h, channels)
    enlarge(small.values, [small.w, small.h], values, [w, h], open, channels)
  }
  const rounds = open.length > 1_000_000 ? 8 : open.length > 200_000 ? 20 : 40
  const sweeps = [everyOther(known, w, 0), everyOther(known, w, 1)]
  for (let round = 0; round < rounds; round++)
    for (const sweep of sweeps) relax(values, sweep, w, h, channels)
}

/** Of the open pixels those of one colour of a chessboard: none of them is another's neighbour. */
function everyOther(known: Uint8Array, w: number, first: 0 | 1): Int32Array {
  const found = new Int32Array(known.length)
  let count = 0
  for (let row = 0, y = 0; row < known.length; row += w, y++)
    for (let at = row + ((y + first) & 1); at < row + w; at += 2) if (!known[at]) found[count++] = at
  return found.slice(0, count)
}

function enlarge(
  small: Float32Array,
  [W, H]: [number, number],
  values: Float32Array,
  [w, h]: [number, number],
  open: Int32Array,
  channels: number,
) {
  const u = between(w, 2, W)
  const v = between(h, 2, H)
  for (const at of open) {
    const x = at % w
    const y = (at - x) / w
    const across = u.part[x]!
    const down = v.part[y]!
    const upperLeft = (v.low[y]! * W + u.low[x]!) * channels
    const upperRight = (v.low[y]! * W + u.high[x]!) * channels
    const lowerLeft = (v.high[y]! * W + u.low[x]!) * channels
    const lowerRight = (v.high[y]! * W + u.high[x]!) * channels
    for (let channel = 0; channel < channels; channel++) {
      const above = small[upperLeft + channel]! * (1 - across) + small[upperRight + channel]! * across
      const below = small[lowerLeft + channel]! * (1 - across) + small[lowerRight + channel]! * across
      values[at * channels + channel] = above * (1 - down) + below * down
    }
  }
}

function relax(values: Float32Array, open: Int32Array, w: number, h: number, channels: number) {
  const row = w * channels
  for (let i = 0; i < open.length; i++) {
    const at = open[i]!
    const x = at % w
    const left = x > 0 ? channels : 0
    const right = x < w - 1 ? channels : 0
    const upper = at >= w ? row : 0
    const lower = at < w * (h - 1) ? row : 0
    const missing = Number(!left) + Number(!right) + Number(!upper) + Number(!lower)
    const pull = PULL / (4 - missing)
    const end = (at + 1) * channels
    for (let value = at * channels; value < end; value++) {
      const own = values[value]!
      // Beyond the border stands the pixel itself, which pulls nowhere.
      const sum =
        values[value - left]! + values[value + right]! + values[value - upper]! + values[value + lower]!
      const next = own + (sum - 4 * own) * pull
      values[value] = next < 0 ? 0 : Math.min(next, 255)
    }
  }
}
