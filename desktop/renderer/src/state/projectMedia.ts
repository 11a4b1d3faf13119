// Where the pictures and films of a project are: addresses of the ry scheme, which `ryAddress` turns into what the page
// can load.
import type { Span } from '../../../../shared/server/finder'
import type { FoundSegments } from '../../../bridge/found'
import type { GetHubResult } from '../../../bridge/videoResult'

export const STRIP_FRAMES = 16

export const mediaUrl = (id: string) => `ry://media/${id}`

// The page keeps a picture for as long as its address stays, and the video may have become another: `bytes` tells.
export const posterUrl = (id: string, bytes: number | undefined) => `ry://poster/${id}?${bytes ?? 0}`
export const stripUrl = (id: string, bytes: number | undefined, index: number) =>
  `ry://strip/${id}/${index}?${bytes ?? 0}`

// Another run numbers other stills the same way. So the address of a still tells its moment too.
export const frameUrl = (id: string, index: number, times: GetHubResult['times']) =>
  `ry://frame/${id}/${index}?t=${times[index]}`
export const scanUrl = (id: string, index: number, { from, every }: Pick<FoundSegments, 'from' | 'every'>) =>
  `ry://scan/${id}/${index}?t=${Math.round((from + index * every) * 100) / 100}`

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
