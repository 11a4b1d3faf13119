// The agent's view of a video on the member's computer: single places in full size, and the whole picture small for as
// many moments as it takes to follow something.

import type { JsonRecord } from '../../../shared/narrow'
import { type Raster, readRaster } from '../../eyes/raster'
import type { Hand } from '../runs'
import type { SmallFrame } from './motion/trackMotion'

export type Area = { x: number; y: number; w: number; h: number }
export type FilmFacts = { width: number; height: number; fps: number; duration: number }
export type Film = ReturnType<typeof createFilm>

const smallEdge = 480
const perCall = 16
const few = 4
const mostKeptBytes = 200e6
const largestPx = 10_000

type Wish = { frame: number; resolve: (picture: Raster) => void; reject: (error: unknown) => void }

export function createFilm(hand: Hand, project: string, facts: FilmFacts) {
  const { width, height, fps, duration } = facts
  const scale = Math.min(1, Math.max(0.1, smallEdge / Math.max(width, height)))
  const lastFrame = Math.max(0, Math.floor(duration * fps + 0.001) - 1)
  const known = new Map<number, Promise<SmallFrame>>()
  /** The middle of a frame's time names it whatever is rounded on the way. */
  const timeOf = (frame: number) => Math.round(((frame + 0.5) / fps) * 10_000) / 10_000
  const frameAt = (seconds: number) => Math.min(lastFrame, Math.max(0, Math.floor(seconds * fps + 0.001)))

  /** Several questions look at the same moments of a place, one after the other. The last place is the newest. */
  const places = new Map<string, { pictures: Map<number, Promise<Raster>>; pictureBytes: number }>()
  function placeAt(name: string, pictureBytes: number) {
    const place = places.get(name) ?? { pictures: new Map(), pictureBytes }
    places.delete(name)
    places.set(name, place)
    const bytes = () =>
      [...places.values()].reduce((sum, one) => sum + one.pictures.size * one.pictureBytes, 0)
    while (places.size > 1 && bytes() > mostKeptBytes) places.delete(places.keys().next().value!)
    return place
  }

  /** What is asked for at once comes in few answers: for each of them the video is read anew. */
  const wished = new Map<string, Wish[]>()
  function take(frame: number, place: JsonRecord): Promise<Raster> {
    const name = JSON.stringify(place)
    const wishes = wished.get(name) ?? []
    if (wishes.length === 0) {
      wished.set(name, wishes)
      setImmediate(() => {
        wished.delete(name)
        wishes.sort((a, b) => a.frame - b.frame)
        while (wishes.length > 0) void fulfil(wishes.splice(0, perCall), place)
      })
    }
    const picture = new Promise<Raster>((resolve, reject) => wishes.push({ frame, resolve, reject }))
    picture.catch(() => {}) // told to whoever waits for it
    return picture
  }
  async function fulfil(wishes: Wish[], place: JsonRecord) {
    try {
      const times = wishes.map(({ frame }) => timeOf(frame))
      const { images } = await hand.tool('frame', { project, times, ...place })
      const pictures = await Promise.all(images.map(({ data }) => readRaster(data, largestPx)))
      for (const [index, { resolve }] of wishes.entries()) resolve(pictures[index]!)
    } catch (error) {
      for (const { reject } of wishes) reject(error)
    }
  }

  /** Nearest first. */
  const around = (frames: readonly number[]) =>
    [1, 2, 3, 4, 5, 6]
      .flatMap(away => frames.flatMap(frame => [frame - away, frame + away]))
      .filter(frame => frame >= 0 && frame <= lastFrame)

  return {
    ...facts,
    /** Pixels of small frames for each pixel of the video. */
    scale,
    frameAt,
    stepSeconds: 1 / fps,

    small(frames: readonly number[]): Promise<SmallFrame[]> {
      for (const frame of frames) {
        if (known.has(frame)) continue
        const small = take(frame, { scale }).then(picture => ({ seconds: frame / fps, picture }))
        small.catch(() => {})
        known.set(frame, small)
      }
      return Promise.all(frames.map(frame => known.get(frame)!))
    },

    /** A place at several moments, in full size unless it would be too large to read. */
    close(seconds: readonly number[], area: Area, areaScale = 1): Promise<Raster[]> {
      const place = { ...area, scale: areaScale }
      const name = JSON.stringify(place)
      const { pictures } = placeAt(name, area.w * area.h * areaScale ** 2 * 3)
      const frames = seconds.map(frameAt)
      const isUnknown = (frame: number) => !pictures.has(frame)
      const missing = new Set(frames.filter(isUnknown))
      if (pictures.size > 0 && missing.size <= few) {
        // A few more looks at a place are on the way to the moment of a change. The next ones will be near.
        for (const frame of around([...missing]).filter(isUnknown))
          if (missing.size < perCall) missing.add(frame)
      }
      for (const frame of missing) pictures.set(frame, take(frame, place))
      return Promise.all(frames.map(frame => pictures.get(frame)!))
    },

    /** The area with room around it, in whole pixels and inside of the picture. */
    inside({ x, y, w, h }: Area, room: number): Area {
      const [left, top] = [Math.max(0, Math.floor(x - room)), Math.max(0, Math.floor(y - room))]
      return {
        x: left,
        y: top,
        w: Math.min(width, Math.ceil(x + w + room)) - left,
        h: Math.min(height, Math.ceil(y + h + room)) - top,
      }
    },
  }
}
