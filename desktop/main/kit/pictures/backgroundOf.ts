import type { RgbaImage } from '../../../shell/shell'
import { above, areaOf, type CutImage, eachCommon, notAbove, type SubjectMask, where } from './areas'
import { stepsFrom } from './distances'
import { fillHole, roughPieces } from './fillHole'
import { DENSE } from './shades'

/**
 * The picture with every cut-out painted over from what lies around it; null when nothing of it would be left. The
 * picture comes without shades, but where these were dense it is painted too.
 */
export function backgroundOf(
  picture: RgbaImage,
  cuts: readonly CutImage[],
  shades: readonly SubjectMask[] = [],
): RgbaImage | null {
  const { width: w, height: h } = picture
  const longer = Math.max(w, h)
  const taken = new Uint8Array(w * h)
  for (const cut of cuts) {
    eachCommon({ x: 0, y: 0, w, h }, areaOf(cut), (at, inCut) => {
      if (cut.data[inCut * 4 + 3]! > 12) taken[at] = 1
    })
  }
  for (const shade of shades) {
    eachCommon({ x: 0, y: 0, w, h }, areaOf(shade), (at, inShade) => {
      if (shade.data[inShade]! > DENSE * 255) taken[at] = 1
    })
  }
  // Soft rims and what JPEG made of them reach further than the cut-outs.
  const reach = Math.max(3, Math.round(0.005 * longer))
  const least = Math.max(3, Math.round(0.002 * longer))
  const beside = stepsFrom(taken, w, h)
  const toOpen = stepsFrom(above(beside, 2 * reach), w, h)
  // Between letters there is little but such rims, and yet that tells best what is behind them.
  const isBetween = (at: number) => beside[at]! > least && beside[at]! + toOpen[at]! > 2 * reach + 2
  const source = where(toOpen, (steps, at) => steps <= reach || isBetween(at))
  if (!source.includes(1)) return null
  const data = picture.data.slice()
  const size = { w, h }
  // Where the picture is rough nobody sees those, but everybody sees when it is not quite the same beside a cut-out.
  const rough = roughPieces(data, notAbove(source, 0), source, size)
  const toSource = stepsFrom(source, w, h)
  for (let at = 0; at < rough.length; at++) {
    if (!rough[at] || beside[at]! <= least || toSource[at]! > reach - least + 1) continue
    source[at] = 1
    rough[at] = 0
  }
  fillHole(data, notAbove(source, 0), source, size, { collar: Math.round(0.015 * longer), rough })
  for (let at = 3; at < data.length; at += 4) if (data[at]! > 8) return { width: w, height: h, data }
  return null
}
