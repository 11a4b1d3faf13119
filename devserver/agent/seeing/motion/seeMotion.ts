// Watches how something comes, what it does while it is there, and how it goes.

import type { Raster } from '../../../eyes/raster'
import type { Film } from '../film'
import {
  type Entrance,
  fitDrift,
  fitEntrance,
  fitExit,
  fitIdle,
  type Idle,
  idlePoseAt,
  noMove,
  without,
} from './fitMotion'
import { type Arrival, comesAsOne, groupOrder, noPieces, type Order, type Pieces, typedOrder } from './pieces'
import type { Steady } from './seeSteady'
import {
  atRest,
  changedPixels,
  follow,
  likeness,
  type Moment,
  type Pose,
  type Thing,
  thingAt,
  visiblePart,
} from './trackMotion'

export type SeenMotion = {
  start: number
  end: number
  enter: Entrance['move']
  leave: Entrance['move']
  idle: Idle | null
  /** Where it really rests, against the moment at which it was looked at; in video pixels. */
  rest: Pose
  order: Order | null
}
export type Watched = {
  from: number
  to: number
  /** The moment at which it was looked at closely, and one without it. */
  settled: number
  empty: number
  /** Full for the small pixels that may belong to it. */
  within: Uint8Array
  /** When it rests, where that is known. */
  steady?: Steady | null
  /** The parts that may come one by one. */
  pieces?: (settled: Raster, empty: Raster) => Pieces
  /** How much of each letter is there at each moment. */
  arrivals?: (moments: readonly number[]) => Promise<Arrival[]>
  maySway: boolean
}

const margin = 0.45
/** So much of the time at rest shows where the movement ends. */
const restSeconds = 0.15
const lookEvery = 0.25
/** How far the finder's times may be wrong. */
const mostWrong = 2
const longestWay = 1
const longestEntrance = 1.3
const longestExit = 0.9
/** What sways does so within this time, or too slowly to be noticed. */
const idleSeconds = 3.2
const idleFrames = 26

/** All of it is looked at sooner or later when it is there for less than that. */
const shortSeconds = 4

/** Fast films are followed in every second frame. */
const strideIn = ({ fps }: Film) => Math.max(1, Math.round(fps / 32))

/** The finder told the ends by stills that lie so far apart. */
const toldWithin = 0.2

/** The frames in which it will most likely be seen to come and to go, and to sway in between. */
export function motionLooks(
  film: Film,
  { from, to, maySway }: { from: number; to: number; maySway: boolean },
): number[] {
  const stride = strideIn(film)
  const framesIn = (start: number, end: number) => {
    const first = film.frameAt(start - margin)
    const count = Math.ceil((film.frameAt(end + margin + toldWithin) - first) / stride)
    return Array.from({ length: count }, (_, index) => first + index * stride)
  }
  return maySway && to - from < shortSeconds
    ? framesIn(from, to)
    : [from, to].flatMap(end => framesIn(end, end))
}

export async function seeMotion(film: Film, watched: Watched): Promise<SeenMotion> {
  const { settled, within } = watched
  const { frameAt, stepSeconds, scale } = film
  const [settledFrame, emptyFrame] = [frameAt(settled), frameAt(watched.empty)]
  const [there, gone] = await film.small([settledFrame, emptyFrame])
  const empty = gone!.picture
  const thing = thingAt(there!.picture, empty, changedPixels(there!.picture, empty, within))
  const still: SeenMotion = {
    start: watched.from,
    end: watched.to,
    enter: noMove,
    leave: noMove,
    idle: null,
    rest: atRest,
    order: null,
  }
  if (!thing) return still

  const pieces = watched.pieces?.(there!.picture, empty) ?? noPieces
  const { steady } = watched
  const extent = steady
    ? { from: steady.start, to: steady.end }
    : await extentOf(film, watched, [thing, ...pieces.letters], empty)
  // On its way in or out it looks otherwise than at rest, and so does what sways.
  const from = Math.min(extent.from, Math.max(watched.from, extent.from - 3 * longestWay))
  const to = Math.max(extent.to, Math.min(watched.to, extent.to + longestWay))

  const stride = strideIn(film)
  const step = stride * stepSeconds
  const between = (first: number, last: number) => {
    const frames: number[] = []
    for (let frame = frameAt(first); frame <= frameAt(last); frame += stride) frames.push(frame)
    return frames
  }
  const enterFrames = between(from - margin, steady ? steady.start + restSeconds : await soonAtRest())
  const leaveFrames = between(
    steady ? steady.end - restSeconds : Math.max(settled, to - longestExit),
    to + margin,
  )
  async function soonAtRest() {
    const soon = Math.min(settled, from + longestEntrance)
    const [early] = await film.small([frameAt(soon)])
    const { sure, opacity } = likeness(thing!, early!.picture, empty, atRest)
    // Long texts are typed for longer than anything else takes to come.
    return sure * opacity > 0.85 ? soon : settled
  }
  const [entering, leaving] = await Promise.all([film.small(enterFrames), film.small(leaveFrames)])

  // From the moment of rest backwards to the beginning, and forwards to the end.
  const before = follow(thing, entering.toReversed(), empty).reverse()
  const after = follow(thing, leaving, empty)
  // What goes on for all the time must be known first: everything else is measured against it.
  const drift = steady ? null : fitDrift([...before, ...after], thing.size)
  let idle: ReturnType<typeof fitIdle> = null
  if (watched.maySway && !drift) {
    const last = Math.min(to - 0.5, Math.max(settled + 0.2, from + 0.75 + idleSeconds))
    const first = Math.max(from + 0.75, last - idleSeconds)
    const every = Math.max(1, Math.ceil(between(first, last).length / idleFrames))
    const frames = between(first, last).filter((_, index) => index % every === 0)
    const calm = frames.length > 11 ? await film.small(frames) : []
    const later = follow(
      thing,
      calm.filter(({ seconds }) => seconds >= there!.seconds),
      empty,
    )
    const earlier = follow(thing, calm.filter(({ seconds }) => seconds < there!.seconds).reverse(), empty)
    idle = fitIdle([...earlier.reverse(), ...later], thing.size, from)
  }

  const always = drift ?? (idle && idlePoseAt(idle.idle, from))
  const [cameBack, wentOn] = [before, after].map(moments =>
    always ? without(moments, always) : moments,
  ) as [Moment[], Moment[]]
  const fitting = {
    sizePx: thing.size,
    stepSeconds: step,
    visible: (pose: Pose) => visiblePart(thing, empty, pose),
  }
  const entrance = fitEntrance(cameBack, fitting)
  const exit = fitExit(wentOn, fitting)
  const order = isWhole(thing, cameBack, empty) ? null : await orderOf()
  async function orderOf() {
    const moments = entering.map(({ seconds }) => seconds)
    const letters = (await watched.arrivals?.(moments)) ?? []
    if (letters.length > 1 && comesAsOne(letters)) return null
    return typedOrder(letters, moments, step) ?? groupOrder(pieces, entering, empty, step)
  }
  const coming = cameBack
    .filter(({ seconds }) => steady && seconds < steady.start - stepSeconds / 2)
    .reverse()
  const going = wentOn.filter(({ seconds }) => steady && seconds > steady.end - stepSeconds / 2)
  const comes =
    steady?.comesAtOnce && !isOnItsWay(coming) ? { startSeconds: steady.start, move: noMove } : entrance
  const goes = steady?.goesAtOnce && !isOnItsWay(going) ? { startSeconds: steady.end, move: noMove } : exit
  const enter = order?.enter ?? comes?.move ?? noMove
  const start = order?.startSeconds ?? comes?.startSeconds ?? from
  const end = goes?.startSeconds ?? to
  const inVideo = <P extends Pose>(pose: P): P => ({ ...pose, x: pose.x / scale, y: pose.y / scale })
  // What moves all the time and does nothing else comes for as long as it is there.
  const isAlways = drift && !order && enter.seconds === 0 && !goes?.move.seconds
  const [first, last] = isAlways ? [drift(start), drift(end)] : [atRest, atRest]
  const slow = isAlways && {
    x: first.x - last.x,
    y: first.y - last.y,
    scale: first.scale / last.scale,
    turn: first.turn - last.turn,
    seconds: end - start,
    ease: 'linear' as const,
  }
  const snapped = (seconds: number) => Math.round(seconds / stepSeconds) * stepSeconds
  return {
    start: Math.max(0, snapped(start)),
    end: Math.max(snapped(start) + 2 * stepSeconds, snapped(end)),
    enter: inVideo({ ...enter, ...slow }),
    leave: goes ? inVideo(goes.move) : noMove,
    // It was measured from the beginning that the finder told.
    idle: idle && {
      ...inVideo(idle.idle),
      begin: (((idle.idle.begin + (start - from) / idle.idle.seconds) % 1) + 1) % 1,
    },
    rest: inVideo(idle?.rest ?? last),
    order,
  }
}

/** Beyond the time at rest, scenery is sometimes taken for the thing. The moments begin beside that time. */
function isOnItsWay(moments: readonly Moment[]): boolean {
  const seen = moments.slice(0, 3).filter(({ sure }) => sure > 0)
  return seen.length > 1 && seen.every(({ sure }) => sure > 0.78)
}

/** Followed as one thing all the way, it does not come piece by piece. */
function isWhole(thing: Thing, moments: readonly Moment[], picture: Raster): boolean {
  const coming = moments.filter(
    moment =>
      moment.sure > 0 &&
      visiblePart(thing, picture, moment) > 0.98 &&
      (moment.opacity < 0.9 || Math.hypot(moment.x, moment.y) > 1 || Math.abs(moment.scale - 1) > 0.03),
  )
  const sures = coming.map(({ sure }) => sure).sort((a, b) => a - b)
  return sures.length === 0 || sures[sures.length >> 1]! > 0.84
}

/** From when to when it is there, give or take a quarter of a second: the finder only looked at single stills. */
async function extentOf(
  film: Film,
  { from, to, settled }: Pick<Watched, 'from' | 'to' | 'settled'>,
  [thing, ...parts]: Thing[],
  empty: Raster,
): Promise<{ from: number; to: number }> {
  const walk = async (limit: number, way: 1 | -1) => {
    const count = Math.floor(Math.abs(limit - settled) / lookEvery)
    const times = Array.from({ length: count }, (_, index) => settled + way * (index + 1) * lookEvery)
    let last = settled
    for (let index = 0; index < times.length; index += 8) {
      const some = times.slice(index, index + 8)
      const frames = await film.small(some.map(film.frameAt))
      for (const [place, { picture }] of frames.entries()) {
        if (isSeen(picture)) last = some[place]!
        // One frame may be lost to a flash.
        else if (Math.abs(some[place]! - last) > lookEvery * 1.5) return last
      }
    }
    return last
  }
  function isSeen(picture: Raster): boolean {
    const fits = (part: Thing) => {
      const { sure, opacity } = likeness(part, picture, empty, atRest)
      return sure > 0.6 && opacity > 0.5
    }
    // One letter may look like something behind it.
    return fits(thing!) || parts.filter(fits).length > Math.max(1, parts.length * 0.2)
  }
  const [first, last] = await Promise.all([
    walk(Math.max(0, from - mostWrong), -1),
    walk(Math.min(film.duration, to + mostWrong), 1),
  ])
  return { from: first, to: last }
}

/** The first and the last moment of a further appearance of something that is known already. */
export async function seeTimes(
  film: Film,
  watched: Pick<Watched, 'from' | 'to' | 'settled' | 'empty' | 'within'>,
): Promise<{ start: number; end: number }> {
  const { frameAt, stepSeconds } = film
  const [there, gone] = await film.small([watched.settled, watched.empty].map(frameAt))
  const empty = gone!.picture
  const thing = thingAt(there!.picture, empty, changedPixels(there!.picture, empty, watched.within))
  if (!thing) return { start: watched.from, end: watched.to }
  const { from, to } = await extentOf(film, watched, [thing], empty)
  const count = Math.ceil(lookEvery * 1.2 * film.fps)
  const near = (seconds: number, way: 1 | -1) =>
    film.small(
      Array.from({ length: count }, (_, index) =>
        frameAt(seconds + way * index * stepSeconds + stepSeconds / 2),
      ),
    )
  const lastSeen = (frames: Awaited<ReturnType<Film['small']>>) => {
    const missed = frames.findIndex(({ picture }) => {
      const { sure, opacity } = likeness(thing, picture, empty, atRest)
      return !(sure > 0.35 && opacity >= 0.5)
    })
    return frames[missed > 0 ? missed - 1 : missed === 0 ? 0 : frames.length - 1]!.seconds
  }
  const [before, after] = await Promise.all([near(from, -1), near(to, 1)])
  return { start: lastSeen(before), end: lastSeen(after) + stepSeconds }
}
