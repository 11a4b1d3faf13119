// Soft shadows and glows of words: the picture without them, and the words with them.

import { areaOf, type CutImage, clamp, eachCommon, meet, type Shade, type SubjectMask } from './areas'
import type { Wear } from './elementFolder'

/** Words that wear something come with that, and with what their letters cover without it. */
export type ElementCutOut = CutImage & { worn?: { wear: Wear; letters: Uint8Array; shade?: Shade } }

/** A shade that takes more than this leaves too little to see what is under it. */
export const DENSE = 0.45

/** One channel of a colour as it is under a shade. */
export function unshaded(seen: number, shade: number, share: number): number {
  const taken = Math.min(0.9, share)
  return clamp((seen - taken * shade) / (1 - taken), 0, 255)
}

/** Takes shades off a picture: what is under them can still be seen. */
export function withoutShades<Image extends CutImage>(image: Image, shades: readonly Shade[]): Image {
  const place = areaOf(image)
  const over = shades.filter(shade => meet(place, areaOf(shade)))
  if (over.length === 0) return image
  const data = image.data.slice()
  for (const shade of over) {
    eachCommon(place, areaOf(shade), (pixel, at) => {
      for (let channel = 0, to = pixel * 4; channel < 3; channel++, to++)
        data[to] = Math.round(unshaded(data[to]!, shade.rgb[channel]!, shade.data[at]! / 255))
    })
  }
  return { ...image, data }
}

/** The words over their shadow. */
export function withShade(cut: ElementCutOut): ElementCutOut {
  const { worn } = cut
  if (!worn?.shade) return cut
  const { shade, ...others } = worn
  const all = around(cut, shade)
  const data = new Uint8Array(all.width * all.height * 4)
  const letters = new Uint8Array(all.width * all.height)
  eachCommon(areaOf(all), areaOf(shade), (at, inShade) => {
    data.set(shade.rgb, at * 4)
    data[at * 4 + 3] = shade.data[inShade]!
  })
  eachCommon(areaOf(all), areaOf(cut), (at, inCut) => {
    letters[at] = worn.letters[inCut]!
    const own = cut.data[inCut * 4 + 3]! / 255
    const under = (1 - own) * (data[at * 4 + 3]! / 255)
    const alpha = own + under
    if (alpha === 0) return
    for (let channel = 0; channel < 3; channel++)
      data[at * 4 + channel] = Math.round(
        (cut.data[inCut * 4 + channel]! * own + shade.rgb[channel]! * under) / alpha,
      )
    data[at * 4 + 3] = Math.round(255 * alpha)
  })
  return { ...all, data, worn: { ...others, letters } }
}

type Place = Omit<SubjectMask, 'data'>

function around(a: Place, b: Place): Place {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  const width = Math.max(a.x + a.width, b.x + b.width) - x
  return { x, y, width, height: Math.max(a.y + a.height, b.y + b.height) - y }
}
