/*
 * Cuts one sticker out of the video where it rests and follows its movement, so that it ends as a
 * PNG, a place in film pixels and a list of times. The longest appearance is looked at closely;
 * the others add their times and no picture. The order matters: moments without the sticker are
 * chosen first, the cut compares against them, and the box of the cut then gives the mask within
 * which movement and times are measured.
 */
import { type Hand, RunFailure } from '../runs'
import type { SeenCue, SeenSticker } from '../writing/seenToFiles'
import { emptyMoments, type SeenStyle, settledIn } from './appearances'
import { cutSticker } from './cutSticker'
import type { Area, Film } from './film'
import type { PixelBox } from './letters/letterLook'
import { areaOf, smallMask } from './letters/letterMasks'
import { seeMotion, seeTimes } from './motion/seeMotion'
import { changedPixels } from './motion/trackMotion'

export type StickerSight = Omit<SeenSticker, 'name' | 'summary' | 'kind' | 'canvas'> & {
  png: Buffer
  /** When it was looked at closely. */
  settled: number
}

/** Cuts a sticker out where it rests, and watches it come and go. */
export async function seeSticker(hand: Hand, film: Film, style: SeenStyle): Promise<StickerSight> {
  const { appearances } = style
  const main = appearances.reduce((one, other) => (other.to - other.from > one.to - one.from ? other : one))
  const settled = settledIn(main)
  const { x, y, width, height } = main.box
  const seen = { x: x * film.width, y: y * film.height, w: width * film.width, h: height * film.height }
  const empties = await withoutIt(film, film.inside(seen, 0), settled, emptyMoments(film, main, style))
  // The finder looks at small stills, and may have seen a part of it only.
  let area = film.inside(seen, Math.max(seen.w, seen.h) * 0.3)
  let sticker = await cut()
  // Tries up to three larger areas, each with 35% of the longer side as room, while nothing is
  // found or the box touches an inner border.
  for (let tries = 0; tries < 3 && (!sticker || isCutOff(sticker.box)); tries++) {
    area = film.inside(area, Math.max(area.w, area.h) * 0.35)
    sticker = (await cut()) ?? sticker
  }
  async function cut() {
    const [picture, ...behind] = await film.close([settled, ...empties], area)
    return cutSticker(picture!, behind)
  }
  // A border counts only where the film goes on behind it: in an area 300 wide at x 100 of a film
  // 1920 wide, a right edge at 299 is cut off, but at the film's own edge it is not.
  function isCutOff(box: PixelBox) {
    return (
      (box.left < 2 && area.x > 0) ||
      (box.top < 2 && area.y > 0) ||
      (box.right > area.w - 2 && area.x + area.w < film.width) ||
      (box.bottom > area.h - 2 && area.y + area.h < film.height)
    )
  }
  if (!sticker) {
    throw new RunFailure('extract-unfinished', 'the sticker cannot be told from the video behind it')
  }
  hand.think(`${sticker.box.right - sticker.box.left} × ${sticker.box.bottom - sticker.box.top} px`)

  const place = areaOf(area, sticker.box)
  const within = smallMask(film, area, sticker.box)
  const motion = await seeMotion(film, {
    from: main.from,
    to: main.to,
    settled,
    empty: empties[0]!,
    within,
    maySway: true,
  })
  const cues: SeenCue[] = [{ start: motion.start, end: motion.end, lines: [] }]
  for (const one of appearances.filter(other => other !== main)) {
    // With no moment to compare against, the finder's times stand as they are.
    const nothing = emptyMoments(film, one, style)[0]
    const times =
      nothing === undefined
        ? { start: one.from, end: one.to }
        : await seeTimes(film, {
            from: one.from,
            to: one.to,
            settled: settledIn(one),
            empty: nothing,
            within,
          })
    cues.push({ ...times, lines: [] })
  }
  // The place is the middle of the cut box, moved by the offset that the motion has at rest.
  return {
    png: sticker.png,
    picture: {
      file: 'sticker.png',
      x: place.x + place.w / 2 + motion.rest.x,
      y: place.y + place.h / 2 + motion.rest.y,
      width: place.w,
      height: place.h,
      turn: motion.rest.turn,
    },
    enter: motion.enter,
    leave: motion.leave,
    idle: motion.idle,
    cues: cues.sort((a, b) => a.start - b.start),
    settled,
  }
}

/** The nearest moments at which the sticker is really not there: the finder may have seen it late. */
async function withoutIt(film: Film, area: Area, settled: number, moments: number[]): Promise<number[]> {
  const [picture, ...others] = await film.close([settled, ...moments], area)
  const changes = others.map(other => changedPixels(picture!, other).length)
  // With changes of 1000, 900 and 400 pixels the limit is 850, so the first two moments stay. If
  // nothing changed at all, none does, as 0 is not above 0.
  const most = Math.max(...changes)
  return moments.filter((_, index) => changes[index]! > most * 0.85).slice(0, 2)
}
