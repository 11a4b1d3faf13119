// Watches how something comes, what it does while it is there, and how it goes.

import type { Raster } from '../eyes/raster'
import type { Film } from './film'
import { type Entrance, fitEntrance, fitExit, fitIdle, type Idle, noMove, withoutIdle } from './fitMotion'
import { type Order, orderOf, type Piece } from './pieces'
import {
  atRest,
  changedPixels,
  follow,
  likeness,
  type Moment,
  type Pose,
  type Thing,
  thingAt,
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
  /** The parts that may come one by one. */
  pieces?: (settled: Raster, empty: Raster) => Piece[]
  maySway: boolean
}

const before = 0.45
const longestEntrance = 1.3
const longestExit = 0.9
const idleFrames = 44

export async function seeMotion(film: Film, watched: Watched): Promise<SeenMotion> {
  const { from, to, settled, within } = watched
  const { frameAt, stepSeconds, scale } = film
  const [settledFrame, emptyFrame] = [frameAt(settled), frameAt(watched.empty)]
  const [there, gone] = await film.small([settledFrame, emptyFrame])
  const empty = gone!.picture
  const thing = thingAt(there!.picture, empty, changedPixels(there!.picture, empty, within))
  const still: SeenMotion = {
    start: from,
    end: to,
    enter: noMove,
    leave: noMove,
    idle: null,
    rest: atRest,
    order: null,
  }
  if (!thing) return still

  // Fast films are followed in every second frame.
  const stride = Math.max(1, Math.round(film.fps / 32))
  const step = stride * stepSeconds
  const between = (first: number, last: number) => {
    const frames: number[] = []
    for (let frame = frameAt(first); frame <= frameAt(last); frame += stride) frames.push(frame)
    return frames
  }
  const enterFrames = between(from - before, Math.min(settled, from + longestEntrance))
  const leaveFrames = between(Math.max(settled, to - longestExit), to + before)
  const [entering, leaving] = await Promise.all([film.small(enterFrames), film.small(leaveFrames)])

  // What sways must be known first: everything else is measured against it.
  let idle: ReturnType<typeof fitIdle> = null
  if (watched.maySway) {
    const [first, last] = [from + 0.75, to - 0.5]
    const every = Math.max(stride, Math.ceil((frameAt(last) - frameAt(first)) / idleFrames))
    const frames = between(first, last).filter((_, index) => (index * stride) % every < stride)
    const calm = frames.length > 11 ? await film.small(frames) : []
    const later = follow(
      thing,
      calm.filter(({ seconds }) => seconds >= there!.seconds),
      empty,
    )
    const earlier = follow(thing, calm.filter(({ seconds }) => seconds < there!.seconds).reverse(), empty)
    idle = fitIdle([...earlier.reverse(), ...later], thing.size, from)
  }

  // From the moment of rest backwards to the beginning, and forwards to the end.
  const swayed = (moments: Moment[]) => (idle ? withoutIdle(moments, idle.idle, from) : moments)
  const cameBack = swayed(follow(thing, entering.toReversed(), empty)).reverse()
  const wentOn = swayed(follow(thing, leaving, empty))
  const entrance = fitEntrance(cameBack, thing.size, step)
  const exit = fitExit(wentOn, thing.size, step)
  const order = orderIn(watched, { thing, settled: there!.picture, empty, frames: entering, step })

  const start = order?.startSeconds ?? entrance?.startSeconds ?? from
  const end = exit?.startSeconds ?? to
  const inVideo = <P extends Pose>(pose: P): P => ({ ...pose, x: pose.x / scale, y: pose.y / scale })
  const snapped = (seconds: number) => Math.round(seconds / stepSeconds) * stepSeconds
  return {
    start: Math.max(0, snapped(start)),
    end: Math.max(snapped(start) + 2 * stepSeconds, snapped(end)),
    enter: order ? { ...noMove, fadeSeconds: order.fadeSeconds } : entrance ? inVideo(entrance.move) : noMove,
    leave: exit ? inVideo(exit.move) : noMove,
    // It was measured from the beginning that the finder told.
    idle: idle && {
      ...inVideo(idle.idle),
      begin: (((idle.idle.begin + (start - from) / idle.idle.seconds) % 1) + 1) % 1,
    },
    rest: idle ? inVideo(idle.rest) : atRest,
    order,
  }
}

function orderIn(
  { pieces }: Watched,
  seen: {
    thing: Thing
    settled: Raster
    empty: Raster
    frames: Awaited<ReturnType<Film['small']>>
    step: number
  },
): Order | null {
  const { settled, empty, frames, step } = seen
  const all = pieces?.(settled, empty) ?? []
  return all.length > 1 ? orderOf(all, frames, empty, step) : null
}

/** The first and the last moment of a further appearance of something that is known already. */
export async function seeTimes(
  film: Film,
  watched: Pick<Watched, 'from' | 'to' | 'settled' | 'empty' | 'within'>,
): Promise<{ start: number; end: number }> {
  const { from, to } = watched
  const { frameAt, stepSeconds } = film
  const [there, gone] = await film.small([watched.settled, watched.empty].map(frameAt))
  const empty = gone!.picture
  const thing = thingAt(there!.picture, empty, changedPixels(there!.picture, empty, watched.within))
  if (!thing) return { start: from, end: to }
  const around = (seconds: number) => Array.from({ length: 16 }, (_, index) => frameAt(seconds) - 8 + index)
  const isThere = async (seconds: number) => {
    const frames = await film.small(
      around(seconds).map(frame => frameAt(frame * stepSeconds + stepSeconds / 2)),
    )
    return frames.map(({ seconds: at, picture }) => {
      const { sure, opacity } = likeness(thing, picture, empty, atRest)
      return { at, isThere: sure > 0.35 && opacity >= 0.5 }
    })
  }
  const [begin, finish] = await Promise.all([isThere(from), isThere(to)])
  const lastAway = begin.findLast(frame => !frame.isThere)
  const lastThere = finish.findLast(frame => frame.isThere)
  return {
    start: lastAway && lastAway !== begin.at(-1) ? lastAway.at + stepSeconds : from,
    end: lastThere && lastThere !== finish.at(-1) ? lastThere.at + stepSeconds : to,
  }
}
