// How the colours of an effect move while it changes.

import { type Area, type ColorBox, colorBox, colorRows, near } from '../video/colorAreas'
import { span } from '../video/frameLists'
import type { MotionChange } from '../video/motion'
import { partOfFrame, readFrames } from '../video/readFrames'
import type { StudyWindow } from '../video/studyWindows'
import type { KitVideoInfo } from '../video/videoInfo'
import { easingOf } from './easingOf'
import { type PaletteColor, TOLERANCE } from './palette'

const MOST_FRAMES = 48
const LEAST_SHARE = 0.001
const LEAST_WAY = 12

type Measured = { info: KitVideoInfo; colors: readonly PaletteColor[]; area: Area }

/** The lines of the report about those changes. */
export async function movingEdges(
  { info, colors, area }: Measured,
  changes: readonly { change: MotionChange; window: StudyWindow }[],
): Promise<string[]> {
  // Up to four frames of rest on either side show where a value starts and settles. The cap counts
  // from the first frame, so a long change loses its end: one from 100 to 200 in a wide window
  // gives 96 to 143.
  const stretches = changes.map(({ change, window }) => {
    const first = Math.max(window.first, change.from - 4)
    return span(first, Math.min(window.last, change.to + 4, first + MOST_FRAMES - 1))
  })
  const tests = colors.map(({ rgb }) => near(rgb, TOLERANCE))
  // By frame, then by colour.
  const measured = new Map<number, (ColorBox | null)[]>()
  await readFrames(info, stretches.flat(), partOfFrame(area), (frame, picture) => {
    // The picture holds only the area, so rows are counted from 0, 0; `inFrame` then moves the
    // boxes back to their place in the frame.
    const rows = colorRows(picture, area.w, tests, { ...area, x: 0, y: 0 })
    measured.set(
      frame,
      rows.map(row => inFrame(colorBox(row), area)),
    )
  })
  const least = LEAST_SHARE * area.w * area.h
  return changes.flatMap(({ change }, index) => {
    // Places in `frames` and in the boxes must match, so a frame that was not measured is dropped
    // before both are built.
    const frames = stretches[index]!.filter(frame => measured.has(frame))
    const found = colors.flatMap(({ hex }, place) =>
      movementOf(
        hex,
        frames,
        frames.map(frame => measured.get(frame)![place]!),
        least,
      ),
    )
    const none = '- 没有哪种平涂色在动（可能是切镜头，或动的是视频画面本身）'
    const title = `### f${frames[0]}–f${frames.at(-1)}（${change.text}）`
    return [title, ...(found.length > 0 ? found : [none]), '']
  })
}

const inFrame = (box: ColorBox | null, { x, y }: Area): ColorBox | null =>
  box && { ...box, x0: box.x0 + x, x1: box.x1 + x, y0: box.y0 + y, y1: box.y1 + y }

const EDGES = [
  { name: '左边', side: 'x0' },
  { name: '右边', side: 'x1' },
  { name: '上边', side: 'y0' },
  { name: '下边', side: 'y1' },
] as const

function movementOf(
  hex: string,
  frames: number[],
  boxes: (ColorBox | null)[],
  leastPixels: number,
): string[] {
  // Exactly half of the frames is enough: 5 of 10 pass.
  if (boxes.filter(box => box && box.count > leastPixels).length < boxes.length / 2) return []
  const edges = EDGES.map(({ name, side }) => {
    const known = boxes.flatMap(box => box?.[side] ?? [])
    return { name, side, way: Math.max(...known) - Math.min(...known) }
  })
  const most = edges.reduce((best, edge) => (edge.way > best.way ? edge : best))
  // Without frames the way is -Infinity, so this also returns before a box is looked for in an
  // empty list.
  if (!(most.way >= LEAST_WAY)) return []
  // Before it appears and after it is gone a colour is where it is first and last seen.
  let known = boxes.find(box => box)![most.side]
  // Gaps keep the last known place, so that they don't look like jumps: none, 10, none, 40 becomes
  // 10, 10, 10, 40.
  const places = boxes.map(box => {
    known = box?.[most.side] ?? known
    return known
  })
  // Only the first and last places decide here. An edge that goes out and comes back has moved
  // enough to be listed, but gets no easing.
  const easing = easingOf(places)
  const how = easing
    ? `：f${frames[easing.start]}–f${frames[easing.end]} 在动，动到一半时走了 ${Math.round(easing.progress * 100)}%，${easing.kind}`
    : ''
  // The boxes as measured, not the filled places: a dash marks frames in which the colour was not
  // found.
  const all = span(0, frames.length - 1).map(index => {
    const box = boxes[index]
    return `f${frames[index]} ${box ? `x${box.x0}-${box.x1} y${box.y0}-${box.y1}` : '—'}`
  })
  return [`- ${hex}，变得最多的是${most.name}${how}`, `  ${all.join(' | ')}`]
}
