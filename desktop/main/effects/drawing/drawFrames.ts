import { availableParallelism } from 'node:os'
import { report } from '../../base/report'
import type { WriteFrame } from '../../media/ffmpeg'
import type { Size } from '../library/effectTexts'
import { shut } from './effectStage'
import { createCanvas, type Ink, isSameInk } from './ink'

/** Drawing a frame is as much waiting as work. More pages than these only take the processors from the encoder. */
export const PAGES = Math.min(4, Math.ceil(availableParallelism() / 3))
/** A page brings the next frames while the pixels of others are on their way. */
const AHEAD = 4
/** Until a further page is of use. */
const OPENING_MS = 700
const FRAMES_TO_JUDGE_BY = 8

type OnPage<Page> = <T>(work: (page: Page) => Promise<T>) => Promise<T>

type FilmPage = { missingFonts: ReadonlySet<string>; close(): Promise<void> }

/**
 * Draws the frames of a film and writes them in their order, a few of them ahead. One page is often faster than the
 * encoder. Where it is not, others join in. Answers the fonts that no page could load.
 */
export async function drawFrames<Page extends FilmPage>(
  { width, height, frames }: Size & { frames: number },
  { first, openAnother }: { first: Page; openAnother: () => Promise<Page> },
  draw: (frame: number, onPage: OnPage<Page>) => Promise<Ink>,
  write: WriteFrame,
  onWritten: (frame: number) => void,
): Promise<string[]> {
  const free: Page[] = []
  const waiting: ((page: Page) => void)[] = []
  const crew: Page[] = []
  let asked = 1
  let ended = false

  function give(page: Page) {
    const next = waiting.shift()
    if (next) next(page)
    else free.push(page)
  }
  const join = (page: Page) => {
    crew.push(page)
    for (let place = 0; place < AHEAD; place++) give(page)
  }
  const onPage: OnPage<Page> = async work => {
    const page = free.shift() ?? (await new Promise<Page>(resolve => waiting.push(resolve)))
    try {
      return await work(page)
    } finally {
      give(page)
    }
  }
  async function openOther() {
    asked++
    try {
      const page = await openAnother()
      if (ended) await shut(page)
      else join(page)
    } catch (error) {
      if (!ended) report('One more page to draw on could not be opened', error) // the others go on without it
    }
  }

  join(first)
  const paint = createCanvas(width, height)
  const ahead: Promise<Ink>[] = []
  let started = 0
  let before: Ink | null = null
  let waits: number[] = []
  try {
    for (let index = 0; index < frames; index++) {
      for (; started < Math.min(frames, index + AHEAD * asked); started++) {
        const drawn = draw(started, onPage)
        drawn.catch(() => {}) // told when its turn comes
        ahead.push(drawn)
      }
      const since = performance.now()
      const ink = await ahead.shift()!
      waits.push(performance.now() - since)
      await write(paint(ink), before !== null && isSameInk(ink, before))
      before = ink
      onWritten(index)

      if (waits.length < FRAMES_TO_JUDGE_BY || asked === PAGES) continue
      const usualMs = waits.sort((a, b) => a - b)[FRAMES_TO_JUDGE_BY / 2]!
      waits = []
      if (usualMs * (frames - index) > 2 * OPENING_MS) void openOther()
    }
    return [...new Set(crew.flatMap(({ missingFonts }) => [...missingFonts]))]
  } finally {
    ended = true
    for (const other of crew.slice(1)) void shut(other) // the film's end waits for none of them
  }
}
