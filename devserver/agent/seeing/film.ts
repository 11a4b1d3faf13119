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
const callsAtOnce = 4
const largestPx = 10_000

export function createFilm(hand: Hand, project: string, facts: FilmFacts) {
  const { width, height, fps, duration } = facts
  const scale = Math.min(1, Math.max(0.1, smallEdge / Math.max(width, height)))
  const lastFrame = Math.max(0, Math.floor(duration * fps + 0.001) - 1)
  const known = new Map<number, Promise<SmallFrame>>()
  /** The middle of a frame's time names it whatever is rounded on the way. */
  const timeOf = (frame: number) => Math.round(((frame + 0.5) / fps) * 10_000) / 10_000
  const frameAt = (seconds: number) => Math.min(lastFrame, Math.max(0, Math.floor(seconds * fps + 0.001)))

  /** Several questions look at the same moments of a place, one after the other. */
  let lastPlace = { name: '', pictures: new Map<number, Promise<Raster>>() }

  const take = async (frames: number[], more: JsonRecord): Promise<Raster[]> => {
    const { images } = await hand.tool('frame', { project, times: frames.map(timeOf), ...more })
    return Promise.all(images.map(({ data }) => readRaster(data, largestPx)))
  }

  return {
    ...facts,
    /** Pixels of small frames for each pixel of the video. */
    scale,
    frameAt,
    stepSeconds: 1 / fps,

    async small(frames: readonly number[]): Promise<SmallFrame[]> {
      const missing = [...new Set(frames)].filter(frame => !known.has(frame))
      const groups = Array.from({ length: Math.ceil(missing.length / perCall) }, (_, index) =>
        missing.slice(index * perCall, (index + 1) * perCall),
      )
      const waiting = groups.values()
      const load = async () => {
        for (const group of waiting) {
          const taken = take(group, { scale })
          taken.catch(() => {})
          for (const [index, frame] of group.entries()) {
            const small = taken.then(pictures => ({ seconds: frame / fps, picture: pictures[index]! }))
            small.catch(() => {})
            known.set(frame, small)
          }
          await taken
        }
      }
      await Promise.all(Array.from({ length: callsAtOnce }, load))
      return Promise.all(frames.map(frame => known.get(frame)!))
    },

    /** A place at several moments, in full size unless it would be too large to read. */
    close(seconds: readonly number[], area: Area, areaScale = 1): Promise<Raster[]> {
      const place = { ...area, scale: areaScale }
      const name = JSON.stringify(place)
      if (lastPlace.name !== name) lastPlace = { name, pictures: new Map() }
      const { pictures } = lastPlace
      const frames = seconds.map(frameAt)
      const missing = [...new Set(frames)].filter(frame => !pictures.has(frame))
      if (missing.length > 0) {
        const taken = take(missing, place)
        for (const [index, frame] of missing.entries()) {
          const picture = taken.then(all => all[index]!)
          picture.catch(() => {}) // told to whoever waits for it
          pictures.set(frame, picture)
        }
      }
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
