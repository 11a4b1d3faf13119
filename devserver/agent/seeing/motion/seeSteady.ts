// Captions mostly appear at once, stand still and go at once. That can be told from their own pixels alone, to the
// frame, whatever moves behind them.

import { pixelGap, type Raster } from '../../../eyes/raster'
import type { Area, Film } from '../film'

/** From when to when something rests. It may come before and go after that. */
export type Steady = {
  start: number
  end: number
  /** There from one frame to the next, and gone from one to the next. */
  comesAtOnce: boolean
  goesAtOnce: boolean
  /** It does nothing in between. */
  isCalm: boolean
}

/** Both ways and the moment at rest come in one answer. */
const perLook = 7
const sameGap = 46
/** How far the finder's times may be wrong. */
const mostWrong = 4

/** How many frames apart it looks at first, on the way from the moment at rest to where the finder saw an end. */
const strideOf = (toldFrames: number, fps: number) =>
  Math.max(1, Math.ceil((toldFrames + fps * 0.3) / perLook))

/** What it will look at, as far as that can be told: all frames near the ends that the finder saw. */
export function steadyLooks(film: Film, asked: { settled: number; from: number; to: number }): number[][] {
  const { frameAt, fps, duration } = film
  const [settled, last] = [frameAt(asked.settled), frameAt(duration)]
  const ends = [asked.from, asked.to].map(frameAt)
  const inside = (frames: number[]) =>
    frames.filter(frame => frame >= 0 && frame <= last).map(frame => (frame + 0.5) / fps)
  const onTheWay = ends.flatMap(end => {
    const stride = strideOf(Math.abs(end - settled), fps)
    return Array.from(
      { length: perLook },
      (_, index) => settled + Math.sign(end - settled) * stride * (index + 1),
    )
  })
  return [onTheWay, ...ends.map(end => Array.from({ length: 13 }, (_, index) => end + index - 6))].map(inside)
}

export async function seeSteady(
  film: Film,
  asked: {
    area: Area
    /** A moment at which everything is there. */
    settled: number
    /** The pixels of each word, with some of what surrounds it wherever it is. */
    words: readonly (readonly number[])[]
    from: number
    to: number
  },
): Promise<Steady | null> {
  const { area, words } = asked
  if (words.length === 0 || words.some(pixels => pixels.length < 12)) return null
  const { frameAt, fps } = film
  const [settled, lastFrame] = [frameAt(asked.settled), frameAt(film.duration)]

  /** For each frame the part of each word that looks as it does at rest, and how far it is from that in all. */
  const known = new Map<number, { shares: number[]; gap: number }>()
  const all = words.flat()
  let picture: Raster | undefined
  async function look(frames: readonly number[]) {
    const missing = frames.filter(frame => !known.has(frame))
    if (missing.length === 0) return
    const taken = picture ? missing : [settled, ...missing]
    const pictures = await film.close(
      taken.map(frame => (frame + 0.5) / fps),
      area,
    )
    const atRest = picture ?? pictures[0]!
    picture = atRest
    for (const [index, other] of pictures.entries()) {
      const shares = words.map(
        pixels => pixels.filter(pixel => isSame(atRest, other, pixel)).length / pixels.length,
      )
      known.set(taken[index]!, { shares, gap: meanGap(atRest, other, all) })
    }
  }
  const isThere = (frame: number) => Math.min(...known.get(frame)!.shares) > 0.72
  /** Something that fades is half there in between. */
  const isCut = (gone: number, before: number) => {
    const [near, far] = [known.get(gone), known.get(before)]
    return !near || !far || (Math.max(...near.shares) < 0.66 && near.gap > far.gap * 0.8)
  }

  const ways = ([-1, 1] as const).map(way => {
    const told = Math.abs(frameAt(way < 0 ? asked.from : asked.to) - settled)
    const stride = strideOf(told, fps)
    const after = (frame: number) => [
      ...new Set(
        Array.from({ length: perLook }, (_, index) =>
          Math.min(lastFrame, Math.max(0, frame + way * stride * (index + 1))),
        ),
      ),
    ]
    return { way, told, after }
  })

  /** The last frame on the way in which it is there; null when there is no end to it. */
  async function lastThere({ way, told, after }: (typeof ways)[number]): Promise<number | null> {
    const edge = way > 0 ? lastFrame : 0
    let there = settled
    let gone: number | undefined
    while (gone === undefined) {
      if (there === edge) return edge
      if (Math.abs(there - settled) > told + mostWrong * fps) return null
      const inside = after(there)
      await look(inside)
      const missed = inside.findIndex(frame => !isThere(frame))
      there = inside[missed < 0 ? inside.length - 1 : missed - 1] ?? there
      gone = inside[missed]
    }
    while (Math.abs(gone - there) > 1) {
      const step = Math.max(1, Math.ceil(Math.abs(gone - there) / (perLook + 1)))
      const frames: number[] = []
      for (let frame = there + way * step; (gone - frame) * way > 0; frame += way * step) frames.push(frame)
      await look(frames)
      const missed = frames.findIndex(frame => !isThere(frame))
      there = frames[missed < 0 ? frames.length - 1 : missed - 1] ?? there
      gone = frames[missed] ?? gone
    }
    return there
  }

  await look(ways.flatMap(({ after }) => after(settled)))
  const [first, last] = (await Promise.all(ways.map(lastThere))) as [number | null, number | null]
  if (first === null || last === null) return null
  const beyond = [first - 1, first - 5, last + 1, last + 5]
  await look(beyond.filter(frame => frame >= 0 && frame <= lastFrame))
  const isCalm = [...known].every(
    ([frame, { shares }]) => frame < first || frame > last || Math.min(...shares) > 0.82,
  )
  // What sways is away from its place again and again. What is typed comes to rest late, but then stays.
  const comesBack = [...known.keys()].some(frame => (frame < first || frame > last) && isThere(frame))
  // Told to be there from the video's first frame to its last, it may show for any part of that.
  const isTold = asked.from > 0 || asked.to < film.duration - 0.1
  const isLate = isTold && first / fps > asked.from + 0.6
  const isShort = isTold && last / fps < asked.to - 0.6
  if (comesBack || isShort || ((isLate || !isTold) && !isCalm)) return null
  return {
    start: first / fps,
    end: (last + 1) / fps,
    comesAtOnce: isCut(first - 1, first - 5),
    goesAtOnce: isCut(last + 1, last + 5),
    isCalm,
  }
}

const meanGap = ({ rgb }: Raster, other: Raster, pixels: readonly number[]) =>
  pixels.reduce((sum, pixel) => sum + Math.abs(rgb[pixel * 3 + 1]! - other.rgb[pixel * 3 + 1]!), 0) /
  pixels.length

const isSame = ({ rgb }: Raster, other: Raster, pixel: number) =>
  pixelGap(rgb, pixel * 3, other.rgb) < sameGap
