// Cuts out the elements of a picture, many at the same time.

import { existsSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { fileURLToPath } from 'node:url'
import { areaAround, rectOf } from './areas'
import type { CutterInput } from './covers'
import { createCutter } from './cutter'
import type { Outline } from './elementFolder'
import type { ElementCover } from './paintCover'
import type { ElementCutOut } from './shades'
import { startThreads } from './threads'

/** What a thread is told or asked. Cut-outs need the covers of what lies in front of them, so these come first. */
export type CutterAsk =
  { cover: number } | { covers: readonly ElementCover[] } | { cut: string; missing: Outline[] }

/** Built beside whatever holds this module. Where nothing was built, one thread does it all. */
const THREAD = fileURLToPath(new URL('cutterThread.js', import.meta.url))
const MOST_THREADS = 4

/** Answers in the order of the elements. `missing` are polygons of what lies hidden, in pixels of the picture. */
export async function cutTogether(
  input: CutterInput,
  missing: Readonly<Record<string, Outline[]>>,
): Promise<(ElementCutOut | null)[]> {
  const { picture, elements } = input
  // Others use this computer, too.
  const count = Math.min(elements.length, MOST_THREADS, Math.floor(availableParallelism() / 2))
  if (count < 2 || !existsSync(THREAD)) {
    const { cut } = createCutter(input)
    return elements.map(({ id }) => cut(id, missing[id]))
  }
  const data = new Uint8Array(new SharedArrayBuffer(picture.data.length))
  data.set(picture.data)
  const threads = startThreads(THREAD, count, {
    ...input,
    picture: { ...picture, data },
  } satisfies CutterInput)
  try {
    const sizes = elements.map(({ box }) => {
      const { w, h } = areaAround(rectOf(box, picture), picture)
      return w * h
    })
    const askEach = <Answer>(asks: CutterAsk[]) => threads.askEach<Answer>(asks, sizes)
    const covers = await askEach<ElementCover>(elements.map((_, cover) => ({ cover })))
    threads.tellAll({ covers } satisfies CutterAsk)
    return await askEach(elements.map(({ id }) => ({ cut: id, missing: missing[id] ?? [] })))
  } finally {
    await threads.end()
  }
}
