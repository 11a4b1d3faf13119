import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { drawInOrder } from './drawInOrder'

vi.mock('node:os', async original => ({
  ...(await original<typeof import('node:os')>()),
  availableParallelism: () => 9,
}))

type Page = { drawn: number[]; draw: (frame: number) => Promise<Uint8Array>; close: () => Promise<void> }

function pages({ failing = false } = {}) {
  const opened: Page[] = []
  const closed: Page[] = []
  function open(): Page {
    const page: Page = {
      drawn: [],
      async draw(frame) {
        page.drawn.push(frame)
        await wait(frame % 3)
        if (frame === 40) throw new Error('no such letter')
        return Uint8Array.of(frame)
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
  const { opened, closed, ...crew } = pages({ failing })
  const written: number[] = []
  let begun = 0
  const draw: Parameters<typeof drawInOrder<Page>>[2] = (frame, onPage) => {
    begun = frame + 1
    return onPage(page => page.draw(frame))
  }
  await drawInOrder(38, crew, draw, async ([frame]) => {
    expect(begun - written.length).toBeLessThanOrEqual(6) // what is in memory
    written.push(frame!)
  })
  expect(written).toEqual(Array.from({ length: 38 }, (_, frame) => frame))
  expect(opened.map(({ drawn }) => drawn.length > 0)).toEqual(failing ? [true] : [true, true, true])
  expect(closed).toEqual(opened.slice(1)) // the first is its owner's
})

test('a frame that cannot be drawn ends the film in its place', async () => {
  const { closed, ...crew } = pages()
  let written = 0
  const drawing = drawInOrder(
    60,
    crew,
    (frame, onPage) => onPage(page => page.draw(frame)),
    async () => void written++,
  )
  await expect(drawing).rejects.toThrow('no such letter')
  expect([written, closed.length]).toEqual([40, 2])
})
