/** The whole numbers from first to last. */
export const span = (first: number, last: number): number[] =>
  Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => first + index)

/** At most so many items, spread evenly; the first and the last are always among them. */
export function evenly<Item>(list: readonly Item[], count: number): Item[] {
  if (list.length <= count) return [...list]
  const places = span(0, count - 1).map(k => Math.round((k * (list.length - 1)) / (count - 1)))
  return [...new Set(places)].map(place => list[place]!)
}

/**
 * Where to look at a stretch that one change fills for the most part: behind a title on a film something may move in
 * every frame, and no rest tells where the title has its place.
 */
export function withinChange(change: { from: number; to: number }, first: number, last: number): number[] {
  const inside = span(Math.max(change.from, first), Math.min(change.to, last))
  return inside.length > (last - first) / 2 ? evenly(inside, 5).slice(1, -1) : []
}

export const ascending = (frames: Iterable<number>): number[] => [...new Set(frames)].sort((a, b) => a - b)

/** A frame's seconds as reports write them: 2.5, 3, 0.033. */
export const time = (frame: number, fps: number): string => String(Math.round((frame / fps) * 1000) / 1000)

const CLOSE_FRAMES = 48
/** ffmpeg cannot choose frames by more than 99 terms. */
const MOST_RUNS = 90

/** Frames that lie close together come out of one decode. */
export function groupsOf(frames: readonly number[], mostGap = CLOSE_FRAMES): number[][] {
  const groups: number[][] = []
  let runs = 0
  for (const frame of ascending(frames)) {
    const group = groups.at(-1)
    const gap = group ? frame - group.at(-1)! : Number.POSITIVE_INFINITY
    if (gap > 1) runs++
    if (gap <= mostGap && runs <= MOST_RUNS) group!.push(frame)
    else {
      groups.push([frame])
      runs = 1
    }
  }
  return groups
}

/** The first and the last frame of each run without a gap. */
export function runsIn(frames: readonly number[]): [first: number, last: number][] {
  const runs: [number, number][] = []
  for (const frame of frames) {
    const run = runs.at(-1)
    if (run && frame === run[1] + 1) run[1] = frame
    else runs.push([frame, frame])
  }
  return runs
}
