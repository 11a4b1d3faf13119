/** A number in [0, 1), always the same for one seed; null asks for a new one each time. */
export function random(seed: number | string | null): number {
  if (seed === null) return Math.random()
  let hash = 2166136261
  for (const character of String(seed)) {
    hash = Math.imul(hash ^ character.codePointAt(0)!, 16777619)
  }
  // Neighbouring seeds differ in few bits: mix them well, or a row of them looks like a ramp.
  hash = Math.imul(hash ^ (hash >>> 16), 0x85ebca6b)
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35)
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32
}
