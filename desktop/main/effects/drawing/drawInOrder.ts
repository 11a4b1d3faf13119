import { availableParallelism } from 'node:os'
import { orReport } from '../../base/report'
import { shut } from './effectStage'

/** Drawing a frame is as much waiting as work. More pages than this only take the processors from the encoder. */
export const PAGES = Math.min(4, Math.ceil(availableParallelism() / 3))
/** A page and its first frame take as long as about so many frames. */
const FRAMES_WORTH_A_PAGE = 12

type OnPage<Page> = <T>(work: (page: Page) => Promise<T>) => Promise<T>

/**
 * Draws the frames of a film on several pages side by side, and writes them in their order. The first page begins at
 * once, the others join when they are ready. Only a few frames more than there are pages are in memory.
 */
export async function drawInOrder<Page extends { close(): Promise<void> }>(
  frameCount: number,
  { first, openAnother }: { first: Page; openAnother: () => Promise<Page> },
  draw: (frame: number, onPage: OnPage<Page>) => Promise<Uint8Array>,
  write: (picture: Uint8Array, frame: number) => Promise<void>,
) {
  const free = [first]
  const waiting: ((page: Page) => void)[] = []
  let ended = false

  function give(page: Page) {
    const next = waiting.shift()
    if (next) next(page)
    else free.push(page)
  }
  const onPage: OnPage<Page> = async work => {
    const page = free.shift() ?? (await new Promise<Page>(resolve => waiting.push(resolve)))
    try {
      return await work(page)
    } finally {
      give(page)
    }
  }

  const pages = Math.max(1, Math.min(PAGES, Math.floor(frameCount / FRAMES_WORTH_A_PAGE)))
  const others = Array.from({ length: pages - 1 }, async () => {
    const page = await openAnother().catch(orReport('Opening one more page to draw on', null)) // the others go on
    if (page && !ended) give(page)
    return page
  })
  try {
    const ahead: Promise<Uint8Array>[] = []
    for (let started = 0, index = 0; index < frameCount; index++) {
      for (; started < Math.min(frameCount, index + 2 * pages); started++) {
        const drawn = draw(started, onPage)
        drawn.catch(() => {}) // told when its turn comes
        ahead.push(drawn)
      }
      await write(await ahead.shift()!, index)
    }
  } finally {
    ended = true
    await Promise.all(others.map(async other => shut(await other)))
  }
}
