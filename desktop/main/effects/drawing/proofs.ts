// A page that draws itself is quick, and the browser promises little about it. So whatever an effect is drawn with has
// to be seen once drawn both ways, before the first frame with it leaves.

export type Proof = ReturnType<typeof createProof>

/** More than browsers have. A page that makes up new ones with every frame would fill the core's memory. */
const MOST_FEATURES = 2000

/** What was seen of one effect's page. */
export function createProof() {
  const seen = new Map<string, Promise<boolean>>()
  const wrong = new Set<string>()
  return {
    /** Features that are drawn otherwise than they are shown. */
    wrong: (): string[] => [...wrong],

    /** Whether a frame with these features may leave. `compare` is asked when some of them are new. */
    async holds(features: readonly string[], compare: () => Promise<boolean>): Promise<boolean> {
      const fresh = features.filter(feature => !seen.has(feature))
      if (seen.size + fresh.length > MOST_FEATURES) return false
      if (fresh.length > 0) {
        const compared = compare()
        for (const feature of fresh) seen.set(feature, compared)
        try {
          if (!(await compared)) for (const feature of fresh) wrong.add(feature)
        } catch (error) {
          for (const feature of fresh) seen.delete(feature)
          throw error
        }
      }
      const answers = await Promise.all(features.map(feature => seen.get(feature)))
      return !answers.includes(false)
    },
  }
}

const CELL = 8
const TOLERANCE = 6

/**
 * Equal but for the smoothing of edges, which the browser does a little differently where it draws in pieces: no cell
 * of 8 × 8 pixels may differ in its mean.
 */
export function looksSame(width: number, one: Uint8Array, other: Uint8Array): boolean {
  if (one.length !== other.length) return false
  if (Buffer.compare(one, other) === 0) return true
  const height = one.length / width / 4
  const sums = new Float64Array(Math.ceil(width / CELL) * 4)
  for (let y = 0; y < height; y++) {
    for (let x = 0, at = y * width * 4; x < width; x++, at += 4) {
      const [oneAlpha, otherAlpha] = [one[at + 3]!, other[at + 3]!]
      if (oneAlpha === 0 && otherAlpha === 0) continue
      const cell = Math.floor(x / CELL) * 4
      for (let channel = 0; channel < 3; channel++)
        sums[cell + channel]! += (one[at + channel]! * oneAlpha - other[at + channel]! * otherAlpha) / 255
      sums[cell + 3]! += oneAlpha - otherAlpha
    }
    if (y % CELL < CELL - 1 && y < height - 1) continue
    if (sums.some(sum => Math.abs(sum) > TOLERANCE * CELL * CELL)) return false
    sums.fill(0)
  }
  return true
}
