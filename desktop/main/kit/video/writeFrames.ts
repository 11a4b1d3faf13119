import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { ffmpegPath, run } from '../../media/ffmpeg'
import { groupsOf } from './frameLists'
import { inSlot, readingFrom, selected } from './readFrames'
import type { KitVideoInfo } from './videoInfo'

/** A seek costs a process, and the way from the last key frame: up to here it is quicker to read on. */
const CLOSE_FRAMES = 120
/** Where a damaged film can no longer be read, the picture before that may have come so long ago. */
const DAMAGED_SECONDS = 10

/** Writes PNGs into the folder and answers one for each frame. Beyond the end the last frame counts. */
export async function writeFrames(
  info: KitVideoInfo,
  frames: readonly number[],
  filter: string,
  folder: string,
): Promise<string[]> {
  const inside = frames.map(frame => Math.min(frame, info.frames - 1))
  const fileOf = (frame: number) => join(folder, `${frame}.png`)

  async function write(group: number[]) {
    const first = group[0]!
    const earlier = Math.max(0, first - Math.round(DAMAGED_SECONDS * info.fps))
    for (const from of [first, earlier, 0]) {
      const { input, filter: steady } = readingFrom(from, { ...info, file: resolve(info.file) })
      const standing = 'tpad=stop=-1:stop_mode=clone'
      const output = [
        '-frames:v',
        String(group.length),
        '-fps_mode',
        'passthrough',
        '-compression_level',
        '1',
      ]
      // Each is called after its time stamp, counted in frames. Run in the folder: a "%20d" in its path would be
      // read as a pattern too.
      const names = ['-enc_time_base', info.rate.split('/').reverse().join(':'), '-frame_pts', '1', '%d.png']
      const chain = [steady, standing, selected(group, from), filter].join()
      await run(
        ffmpegPath(),
        ['-y', '-v', 'error', ...input, '-vf', chain, ...output, ...names],
        undefined,
        undefined,
        { cwd: folder },
      )
      if (existsSync(fileOf(first))) return
    }
    throw new Error('no picture of this video can be read')
  }
  await Promise.all(groupsOf(inside, CLOSE_FRAMES).map(group => inSlot(() => write(group))))
  return inside.map(fileOf)
}
