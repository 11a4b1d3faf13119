import { inRect, maskAt, type SubjectMask } from './areas'
import type { ElementShape } from './elementShapes'

/** Which of the subjects that the system found, in all of the picture and around single elements, belongs to whom. */
export function createSubjects(
  shapes: readonly ElementShape[],
  shapeAt: (index: number) => Uint8Array,
  whole: readonly SubjectMask[],
  around: Readonly<Record<string, readonly SubjectMask[]>>,
) {
  const subjects = new Map<number, SubjectMask | null>()

  /** The subject that lies on the element's shape and hardly elsewhere. */
  function maskOf(index: number, shape: Uint8Array): SubjectMask | null {
    const { element, area, isSolid } = shapes[index]!
    const masks = [...whole, ...(around[element.id] ?? [])]
    if (!isSolid || masks.length === 0) return null
    const step = Math.max(1, Math.floor(Math.sqrt((area.w * area.h) / 200_000)))
    let best: SubjectMask | null = null
    let most = element.outline ? 0.6 : 0.5
    for (const mask of masks) {
      let [total, size, both, beyond] = [0, 0, 0, 0]
      for (let y = 0; y < area.h; y += step) {
        for (let x = 0; x < area.w; x += step) {
          const isShape = shape[y * area.w + x]! > 0
          const isMask = maskAt(mask, area.x + x, area.y + y) >= 128
          total += Number(isShape)
          size += Number(isMask)
          both += Number(isShape && isMask)
        }
      }
      for (let y = 0; y < mask.height; y += step) {
        for (let x = 0; x < mask.width; x += step)
          if (mask.data[y * mask.width + x]! > 127 && !inRect(area, mask.x + x, mask.y + y)) beyond++
      }
      const score = both / Math.max(1, total + size + beyond - both)
      if (score <= most) continue
      most = score
      best = mask
    }
    return best
  }

  /** The element's mask if it is one of the whole picture. */
  function subjectOf(index: number): SubjectMask | null {
    if (whole.length === 0) return null
    if (!subjects.has(index)) {
      const mask = maskOf(index, shapeAt(index))
      subjects.set(index, mask && whole.includes(mask) ? mask : null)
    }
    return subjects.get(index)!
  }

  const isSubjectBehind = (mask: SubjectMask, index: number) =>
    shapes.some((_, other) => other < index && subjectOf(other) === mask)

  return { maskOf, subjectOf, isSubjectBehind }
}
