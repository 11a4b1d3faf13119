import { type Area, distance, type Rgb } from '../video/colorAreas'
import { eachPixel, type FlatColor, flatColors } from '../video/flatColors'
import type { RgbFrame } from '../video/readFrames'

export type PaletteColor = {
  hex: string
  rgb: Rgb
  /** Its part of the area in each frame that shows it. */
  frames: [frame: number, share: number][]
  /** It belongs to the video, not to the effect. */
  video: boolean
}

/** How much red, green and blue of one colour may differ. */
export const TOLERANCE = 24
export const SAME = 40

export type StudyFrames = {
  width: number
  area: Area
  pictures: ReadonlyMap<number, RgbFrame>
  keyFrames: readonly number[]
  before: number | null
  after: number | null
}

/** The colours of the key frames, the largest first. */
export function paletteOf(study: StudyFrames): PaletteColor[] {
  const { width, area, pictures, keyFrames } = study
  const found = keyFrames.map(frame => ({ frame, colors: flatColors(pictures.get(frame)!, width, area) }))
  return merged(found).map(color => ({ ...color, video: isOfVideo(color, study) }))
}

/** Each colour once, though it is a little another in every frame. */
export function merged(found: readonly { frame: number; colors: readonly FlatColor[] }[]) {
  const palette: (Omit<PaletteColor, 'video'> & { most: number })[] = []
  for (const { frame, colors } of found) {
    for (const { hex, rgb, share } of colors) {
      let color = palette.find(known => distance(known.rgb, rgb) < SAME)
      if (!color) {
        color = { hex, rgb, frames: [], most: 0 }
        palette.push(color)
      }
      color.frames.push([frame, share])
      // It looks like where there is most of it.
      if (share > color.most) Object.assign(color, { hex, rgb, most: share })
    }
  }
  return palette.sort((a, b) => b.most - a.most).map(({ most: _, ...color }) => color)
}

/** Whether most of the colour lies where it lay without the effect. */
function isOfVideo(color: Omit<PaletteColor, 'video'>, study: StudyFrames): boolean {
  const { before, after } = study
  if (before === null || !color.frames.some(([frame]) => frame === before)) return false
  return [before, after].every(frame => frame === null || overlapWith(frame, color, study) > 0.5)
}

function overlapWith(
  other: number,
  { rgb, frames }: Omit<PaletteColor, 'video'>,
  study: StudyFrames,
): number {
  const { width, area, pictures, before } = study
  const [red, green, blue] = rgb
  const isColor = (picture: RgbFrame, at: number) =>
    Math.abs(picture[at]! - red) <= TOLERANCE &&
    Math.abs(picture[at + 1]! - green) <= TOLERANCE &&
    Math.abs(picture[at + 2]! - blue) <= TOLERANCE
  const without = pictures.get(other)!
  const shares = frames
    .filter(([frame]) => frame !== before)
    .map(([frame]) => {
      const picture = pictures.get(frame)!
      let [all, same] = [0, 0]
      const look = (at: number) => {
        if (!isColor(picture, at)) return
        all++
        if (isColor(without, at)) same++
      }
      eachPixel(width, area, look, 2)
      return all > 0 ? same / all : 0
    })
  return shares.length > 0 ? Math.max(...shares) : 1
}
