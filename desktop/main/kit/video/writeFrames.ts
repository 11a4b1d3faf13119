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
/** Pictures of one read: beyond that others had better be made beside them. */
const MOST_TOGETHER = 64

/** Frames that lie close together, as pictures of one kind for one folder. */
type Wish = {
  info: KitVideoInfo
  frames: readonly number[]
  filter: string
  folder: string
  done: () => void
  fail: (error: unknown) => void
}

const waiting: Wish[] = []

/** Writes PNGs into the folder and answers one for each frame. Beyond the end the last frame counts. */
export async function writeFrames(
  info: KitVideoInfo,
  frames: readonly number[],
  filter: string,
  folder: string,
): Promise<string[]> {
  const inside = frames.map(frame => Math.min(frame, info.frames - 1))
  const wishes = groupsOf(inside, CLOSE_FRAMES).map(
    group =>
      new Promise<void>((done, fail) => {
        waiting.push({ info, frames: group, filter, folder, done, fail })
      }),
  )
  for (const _ of wishes) void inSlot(fulfilNext)
  await Promise.all(wishes)
  return inside.map(frame => pictureOf(folder, frame))
}

const pictureOf = (folder: string, frame: number) => join(folder, `${frame}.png`)
const isThere = ({ folder, frames }: Wish) => existsSync(pictureOf(folder, frames[0]!))

/** Whatever else waits for the same part of the same video comes out of one read. */
async function fulfilNext() {
  const [first] = waiting
  if (!first) return
  const together: Wish[] = []
  let count = 0
  for (const wish of [...waiting]) {
    const isNear =
      wish.info.file === first.info.file &&
      wish.frames[0]! <= first.frames.at(-1)! + CLOSE_FRAMES &&
      wish.frames.at(-1)! >= first.frames[0]! - CLOSE_FRAMES
    if (!isNear || (count > 0 && count + wish.frames.length > MOST_TOGETHER)) continue
    count += wish.frames.length
    together.push(wish)
    waiting.splice(waiting.indexOf(wish), 1)
  }
  // What fails for one of them must not fail for the others.
  const isWritten =
    together.length > 1 &&
    (await write(together).then(
      () => true,
      () => false,
    ))
  for (const wish of together) {
    try {
      if (!isWritten || !isThere(wish)) await writeAlone(wish)
      wish.done()
    } catch (error) {
      wish.fail(error)
    }
  }
}

async function writeAlone(wish: Wish) {
  const first = wish.frames[0]!
  const earlier = Math.max(0, first - Math.round(DAMAGED_SECONDS * wish.info.fps))
  for (const from of [first, earlier, 0]) {
    await write([wish], from)
    if (isThere(wish)) return
  }
  throw new Error('no picture of this video can be read')
}

async function write(wishes: Wish[], from = Math.min(...wishes.map(({ frames }) => frames[0]!))) {
  const { info } = wishes[0]!
  const last = Math.max(...wishes.map(({ frames }) => frames.at(-1)!))
  const { input, filter: steady } = readingFrom(from, { ...info, file: resolve(info.file) })
  const standing = `tpad=stop=-1:stop_mode=clone,trim=end_frame=${last - from + 1}`
  const parts = wishes.map((_, index) => `[part${index}]`)
  const graph = [
    `[0:${info.stream}]${steady},${standing},split=${wishes.length}${parts.join('')}`,
    ...wishes.map(
      ({ frames, filter }, index) => `${parts[index]}${selected(frames, from)},${filter}[out${index}]`,
    ),
  ]
  const outputs = wishes.flatMap(({ frames, folder }, index) => [
    ...['-map', `[out${index}]`, '-frames:v', String(frames.length), '-fps_mode', 'passthrough'],
    ...['-compression_level', '1'],
    // Each is called after its time stamp, counted in frames. A "%20d" in the folder's name is no number.
    ...['-enc_time_base', info.rate.split('/').reverse().join(':'), '-frame_pts', '1'],
    join(folder.replaceAll('%', '%%'), '%d.png'),
  ])
  await run(ffmpegPath(), ['-y', '-v', 'error', ...input, '-filter_complex', graph.join(';'), ...outputs])
}
