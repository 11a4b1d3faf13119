import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { drawFrames } from './drawFrames'

vi.mock('node:os', async original => ({
  ...(await original<typeof import('node:os')>()),
  availableParallelism: () => 9,
}))

const film = { width: 4, height: 1, frames: 60 }

type Page = {
  drawn: number[]
  missingFonts: Set<string>
  draw: (frame: number) => Promise<Uint32Array>
  close: () => Promise<void>
}

/** Pages that draw one frame after the other, and take so long that more of them are worth opening. */
function slowPages({ failing = false } = {}) {
  const opened: Page[] = []
  const closed: Page[] = []
  function open(): Page {
    let line: Promise<unknown> = Promise.resolve()
    const page: Page = {
      drawn: [],
      missingFonts: new Set(['Gone.ttf']),
      async draw(frame) {
        page.drawn.push(frame)
        line = line.then(() => wait(60))
        await line
        if (frame === 40) throw new Error('no such letter')
        return Uint32Array.of(1, 2 * 1, frame)
      },
      close: async () => void closed.push(page),
    }
    opened.push(page)
    return page
  }
  const openAnother = async () => {
    if (failing) throw new Error('no room for a page')
    return open()
  }
  return { opened, closed, first: open(), openAnother }
}

test.each([{ failing: false }, { failing: true }])('frames leave in their order: %o', async ({ failing }) => {
  const { opened, closed, ...crew } = slowPages({ failing })
  const written: number[] = []
  const missingFonts = await drawFrames(
    { ...film, frames: 39 },
    crew,
    (frame, onPage) => onPage(page => page.draw(frame)),
    async frame => void written.push(frame[4]!),
    () => {},
  )
  expect(written).toEqual(Array.from({ length: 39 }, (_, frame) => frame))
  expect(missingFonts).toEqual(['Gone.ttf'])
  expect(opened.length > 1).toBe(!failing)
  await expect.poll(() => closed).toEqual(opened.slice(1)) // the first is its owner's
})

test('a frame that cannot be drawn ends the film in its place', async () => {
  const { opened, closed, ...crew } = slowPages()
  let written = 0
  const drawing = drawFrames(
    film,
    crew,
    (frame, onPage) => onPage(page => page.draw(frame)),
    async () => void written++,
    () => {},
  )
  await expect(drawing).rejects.toThrow('no such letter')
  expect(written).toBe(40)
  await expect.poll(() => closed).toEqual(opened.slice(1))
})
