/*
 * Turns the noted appearances of a sticker into a cut-out picture with its place, movement and
 * times. The longest appearance is the main one: the picture is cut from its resting moment, and
 * `seeMotion` measures how it comes, sways and goes inside the mask of that cut. Further
 * appearances reuse this mask and get only a start and an end.
 */
import type { SeenStyle } from './appearances'
import { cutSticker } from './cutSticker'
import type { SeenCue, SeenSticker } from './effectFiles'
import type { Film } from './film'
import { type Hand, RunFailure } from './runs'
import { areaOf, type Check, emptyMoments, settledIn, smallMask } from './seeLetters'
import { seeMotion, seeTimes } from './seeMotion'

export type StickerSight = Omit<SeenSticker, 'name' | 'summary' | 'kind' | 'canvas'> & {
  png: Buffer
  check: Check
}

/** Cuts a sticker out where it rests, and watches it come and go. */
export async function seeSticker(hand: Hand, film: Film, { appearances }: SeenStyle): Promise<StickerSight> {
  // Strictly longer, so the first of equal ones stays.
  const main = appearances.reduce((one, other) => (other.to - other.from > one.to - one.from ? other : one))
  const settled = settledIn(main)
  const { x, y, width, height } = main.box
  // From fractions of the picture to video pixels.
  const seen = { x: x * film.width, y: y * film.height, w: width * film.width, h: height * film.height }
  const empties = emptyMoments(film, main, appearances)
  // The finder looks at small stills, and what sways needs room.
  const area = film.inside(seen, Math.max(seen.w, seen.h) * 0.3)
  const [picture, ...behind] = await film.close([settled, ...empties], area)
  const sticker = await cutSticker(picture!, behind)
  if (!sticker) {
    throw new RunFailure('agent-failed', 'the sticker cannot be told from the video behind it')
  }
  hand.think(`${sticker.box.right - sticker.box.left} × ${sticker.box.bottom - sticker.box.top} px`)

  const place = areaOf(area, sticker.box)
  // The cut-out box, not the finder's rougher one, decides which small pixels are followed.
  const within = smallMask(film, area, sticker.box)
  const motion = await seeMotion(film, {
    ...{ from: main.from, to: main.to, settled, empty: empties[0]! },
    within,
    maySway: true,
  })
  const cues: SeenCue[] = [{ start: motion.start, end: motion.end, lines: [] }]
  for (const one of appearances.filter(other => other !== main)) {
    const nothing = emptyMoments(film, one, appearances)[0]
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
  // `x` and `y` are the middle of the picture, moved by `rest`, because at the settled moment it
  // may have been swayed away from where it really rests.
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
    check: { seconds: settled, box: place },
  }
}
