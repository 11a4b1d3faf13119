// The server's AI names the elements of a picture. Its answer decides about file names and titles by which styles are
// found again, so that nothing of it is kept unseen.

import { ELEMENT_KINDS } from '../../../shared/effectFormat'
import { firstFree } from '../../../shared/firstFree'
import { asList, asString, isNumber, isRecord } from '../../../shared/narrow'
import type { Box, PictureElement } from '../../../shared/server/finder'
import type { HiddenElement, Outline, Pieces } from '../kit/pictures/elementFolder'

/** E0 is the background's. */
const ELEMENT_ID = /^E[1-9]\d{0,2}$/
/** Every later step cuts titles to this: one that fits comes through whole. */
const MOST_CHARS = 60

export function elementsOf(answer: unknown[]): PictureElement[] {
  const elements: PictureElement[] = []
  for (const raw of answer) {
    if (!isRecord(raw) || typeof raw.id !== 'string' || !ELEMENT_ID.test(raw.id)) continue
    const { id } = raw
    const [box, outline] = [boxIn(raw.box), outlineIn(raw.outline)]
    if (!box || !outline || elements.some(element => element.id === id)) continue
    const ideas = asList(raw.ideas).filter(idea => typeof idea === 'string')
    elements.push({
      id,
      kind: ELEMENT_KINDS.find(kind => kind === raw.kind) ?? 'other',
      title: titleFor(asString(raw.title).trim() || asString(raw.text).trim() || id, elements),
      text: asString(raw.text).trim() ? asString(raw.text) : null,
      solid: raw.solid === true,
      box,
      outline,
      ...(ideas.length > 0 && { ideas }),
    })
  }
  return elements
}

function titleFor(wanted: string, elements: PictureElement[]): string {
  const isTaken = (name: string) => elements.some(({ title }) => title === name)
  const free = firstFree(cut(wanted, MOST_CHARS), isTaken)
  return free.length > MOST_CHARS ? firstFree(cut(wanted, MOST_CHARS - 4), isTaken) : free
}

/** Never in the middle of a character. */
const cut = (text: string, chars: number) =>
  text
    .slice(0, chars)
    .replace(/[\ud800-\udbff]$/, '')
    .trim()

function boxIn(raw: unknown): Box | null {
  if (!isRecord(raw)) return null
  const { x, y, width, height } = raw
  return isNumber(x) && isNumber(y) && isNumber(width) && isNumber(height) ? { x, y, width, height } : null
}

function outlineIn(raw: unknown): Outline | null {
  const points = asList(raw)
  const isPoint = (point: unknown): point is Outline[number] =>
    Array.isArray(point) && point.length === 2 && point.every(isNumber)
  return points.length > 2 && points.every(isPoint) ? points : null
}

/** What the server drew of covered elements, moved from the pictures it was sent onto the whole picture. */
export function piecesOf(answer: unknown, covered: readonly HiddenElement[]): Pieces | null {
  if (!isRecord(answer)) return null
  const pathsOf = (element: HiddenElement) =>
    asList(answer[element.id]).flatMap(path => (typeof path === 'string' ? placedPath(path, element) : []))
  return Object.fromEntries(covered.map(element => [element.id, pathsOf(element)]))
}

export function placedPath(
  path: string,
  { at, width, height }: Pick<HiddenElement, 'at' | 'width' | 'height'>,
): string {
  let isX = false
  return path.replace(/[+-]?\d+(\.\d+)?/g, number => {
    isX = !isX
    const place = isX
      ? at.x + (Number(number) / width) * at.width
      : at.y + (Number(number) / height) * at.height
    return ` ${Math.round(place * 1_000_000) / 100}`
  })
}
