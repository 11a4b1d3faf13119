// Long sound is recognised in pieces, each cut at a quiet moment so that no word is torn.

export const SAMPLE_RATE = 16_000
const LONGEST = 25 * SAMPLE_RATE
const EARLIEST = 15 * SAMPLE_RATE
const WINDOW = SAMPLE_RATE / 20

/** Answers so many samples from that one on. */
export type ReadSamples = (start: number, count: number) => ArrayLike<number>

/** Where the pieces begin, and the end of the last one. */
export function cutPoints(sampleCount: number, read: ReadSamples): number[] {
  const cuts = [0]
  let start = 0
  while (sampleCount - start > LONGEST) {
    const samples = read(start + EARLIEST, LONGEST - EARLIEST)
    start += quietestMoment(samples) ?? LONGEST
    cuts.push(start)
  }
  return [...cuts, sampleCount]
}

function quietestMoment(samples: ArrayLike<number>): number | null {
  let least = Number.POSITIVE_INFINITY
  let quietest: number | null = null
  for (let from = 0; from + WINDOW < samples.length; from += WINDOW) {
    let energy = 0
    for (let index = from; index < from + WINDOW; index++) energy += samples[index]! ** 2
    if (energy < least) {
      least = energy
      quietest = EARLIEST + from + WINDOW / 2
    }
  }
  return quietest
}
