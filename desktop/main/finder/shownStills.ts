import { mkdir, readdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { VideoStill } from '../media/stills'

export type Keeping = {
  /** The page shows these from now on. */
  shows: (stills: VideoStill[]) => void
  /** It may come to show these: the server has not answered yet. */
  mayShow: (stills: VideoStill[]) => void
}

/**
 * For a run that takes stills into a folder where others stand. The page goes on showing those until the run has
 * another answer; only then they are cleared away, and after a run without one the new ones are.
 */
export async function keepingStills<T>(folder: string, run: (keeping: Keeping) => Promise<T>): Promise<T> {
  await mkdir(folder, { recursive: true })
  let shown = new Set(await readdir(folder))
  const namesOf = (stills: VideoStill[]) => stills.map(({ file }) => basename(file))
  try {
    return await run({
      shows(stills) {
        shown = new Set(namesOf(stills))
      },
      mayShow(stills) {
        shown = new Set([...shown, ...namesOf(stills)])
      },
    })
  } finally {
    for (const name of await readdir(folder))
      if (!shown.has(name)) await rm(join(folder, name), { recursive: true, force: true })
  }
}
