import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { onVideo } from '../base/onVideo'
import { report } from '../base/report'
import { slots } from '../base/turns'

const FRAMES_AT_ONCE = 4

export type FrameSource = {
  workDir: (projectId: string) => string
  videoPathOf: (projectId: string) => string | null
  videoSeconds: (video: string) => Promise<number>
  /** Clears away what was kept of another video than the project has now. */
  dropOutdated: (projectId: string) => Promise<void>
  /** Writes the file whole or not at all: half a picture would count as the kept one for ever. */
  takeFrame: (video: string, atSeconds: number, heightPx: number, outFile: string) => Promise<unknown>
}
export type KeptFrame = ReturnType<typeof createKeptFrames>

/** Frames of a project's video, each taken when first asked for and kept in the project's work folder. */
export function createKeptFrames(source: FrameSource) {
  const { workDir, videoPathOf, videoSeconds, dropOutdated, takeFrame } = source
  const inTurn = slots(FRAMES_AT_ONCE)
  const underWay = new Map<string, Promise<void>>()

  return async function keptFrame(
    projectId: string,
    name: string,
    at: (videoSeconds: number) => number,
    heightPx: number,
  ): Promise<string | null> {
    await dropOutdated(projectId)
    const file = join(workDir(projectId), name)
    if (!underWay.has(file)) {
      if (existsSync(file)) return file
      const video = () => videoPathOf(projectId)
      if (!video()) return null
      const job = inTurn(async () => {
        await onVideo(video, async path => takeFrame(path, at(await videoSeconds(path)), heightPx, file))
      })
      underWay.set(
        file,
        job.catch(error => report('Taking a frame of a video', error)).finally(() => underWay.delete(file)), // the next request tries again
      )
    }
    await underWay.get(file)
    return existsSync(file) ? file : null
  }
}
