// Small facts of a project: marks that outlive the page, and the addresses of its media and stills.
import { isNumber, isRecord } from '../../../../shared/narrow'
import { PICTURE_FILE } from '../../../../shared/pictureTypes'
import type { FoundSegments, Span } from '../../../bridge/found'
import type { Project } from '../../../bridge/projects'
import type { GetHubResult } from '../../../bridge/videoResult'
import { aiItemAttrs } from '../lib/aiItem'
import { dropKept, readKept, writeKept } from './kept'

export const STRIP_FRAMES = 16
/** How long one element of a picture plays. */
export const ELEMENT_SECONDS = 3

export const HOWTO_MOVES = {
  rise: { moving: 'E1', whole: true },
  roll: { moving: 'E6', whole: false },
}

export const isPicture = ({ fileName }: Pick<Project, 'fileName'>) => PICTURE_FILE.test(fileName ?? '')
export const isMade = ({ hasResult }: Pick<Project, 'hasResult'>) => hasResult

/** For the element that stands for the project's folder. */
export const projectItem = ({ name }: Pick<Project, 'name'>, dir?: string | null) =>
  dir ? aiItemAttrs({ path: `${dir}/`, label: name }) : {}

const ovenKey = (id: string) => `lumaquill.oven.${id}`
const partKey = (id: string) => `lumaquill.part.${id}`

/** Lit while effects are made for a member who asked for them here; their end is worth a cheer. */
export const lightOven = (id: string) => writeKept(ovenKey(id), 1)
export const putOutOven = (id: string) => dropKept(ovenKey(id))
export const ovenLit = (id: string) => readKept(ovenKey(id)) === 1

export type Part = Pick<Span, 'from' | 'to'>

/** The part of the video that the member chose: null is the whole video, undefined is never chosen. */
export function readPart(id: string): Part | null | undefined {
  const kept = readKeptText(partKey(id))
  if (kept === null) return undefined
  const part = readKept(partKey(id))
  const isPart = isRecord(part) && isNumber(part.from) && isNumber(part.to) && part.to > part.from
  return isPart ? { from: part.from as number, to: part.to as number } : null
}
export const keepPart = (id: string, part: Part | null) => writeKept(partKey(id), part)
export const dropPart = (id: string) => dropKept(partKey(id))

// The whole video is kept as null, which `readKept` cannot tell from nothing.
function readKeptText(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

// Addresses of the ry scheme; `ryAddress` turns them into what the page can load.
export const mediaUrl = (id: string) => `ry://media/${id}`
export const posterUrl = (id: string) => `ry://poster/${id}`
export const stripUrl = (id: string, index: number) => `ry://strip/${id}/${index}`

// Another run numbers other stills the same way, and the page keeps a picture for as long as its address stays. So the
// address of a still tells its moment too.
export const frameUrl = (id: string, index: number, times: GetHubResult['times']) =>
  `ry://frame/${id}/${index}?t=${times[index]}`
export const scanUrl = (id: string, index: number, { from, every }: Pick<FoundSegments, 'from' | 'every'>) =>
  `ry://scan/${id}/${index}?t=${(from + index * every).toFixed(2)}`

/** At most `most` stills of the first step, spread evenly over the spans. */
export function stillsOf(
  id: string,
  found: Pick<FoundSegments, 'from' | 'every' | 'count'>,
  spans: Span[],
  most = 8,
): string[] {
  const stills = spans.flatMap(({ from, to }) => {
    const first = Math.max(0, Math.ceil((from - found.from) / found.every))
    const last = Math.min(found.count - 1, Math.floor((to - found.from) / found.every))
    return Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => first + index)
  })
  const step = Math.max(1, stills.length / most)
  return Array.from({ length: Math.min(most, stills.length) }, (_, index) =>
    scanUrl(id, stills[Math.floor(index * step)]!, found),
  )
}
