// Which frame a time means. Reports, tools and stored cues tell times in thousandths of a second, and the start of a
// frame, so told, may lie before that frame. Whoever looks for a frame by its time asks here, with the exact rate.

/** Half a thousandth, and what floating numbers lose. */
const ROUNDED = 0.00051

export const frameAt = (seconds: number, fps: number): number =>
  Math.max(0, Math.floor((seconds + ROUNDED) * fps))

/** The start of a frame as it was before it was told; any other time stays as it is. */
export function exactTime(seconds: number, fps: number): number {
  const start = Math.round(seconds * fps) / fps
  return Math.abs(start - seconds) < ROUNDED ? start : seconds
}
