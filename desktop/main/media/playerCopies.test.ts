/*
 * Makes player copies with the real ffmpeg from short generated films, and checks what the page is
 * answered, what it is told later and what lies in the work folder. `copiesOf` gives each set of
 * copies a work folder of its own and collects the messages in `told`. The making goes on after
 * `ask` has answered, so a test waits for `ended`, or polls, before it looks at the result.
 */
import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { PlayableVideo } from '../../bridge/projects'
import { ffmpegPath, run } from './ffmpeg'
import { createPlayerCopies, PLAYER_COPY } from './playerCopies'
import { probe } from './probe'
import { hideCodec } from './testSound'

const dir = mkdtempSync(join(tmpdir(), 'copies-'))
afterAll(() => rmSync(dir, { recursive: true }))

const make = async (name: string, ...args: string[]) => {
  const file = join(dir, name)
  await run(ffmpegPath(), ['-y', '-v', 'error', ...args, file])
  return file
}
const picture = (seconds = 2, size = '1600x900') => [
  '-f',
  'lavfi',
  '-i',
  `testsrc2=d=${seconds}:s=${size}:r=25`,
]

/** The copies of one project with this video, and what its page hears. */
function copiesOf(video: string | null, onTold = () => {}, isSearched = () => false) {
  const workDir = mkdtempSync(join(dir, 'work-'))
  const told: PlayableVideo[] = []
  const copies = createPlayerCopies({
    workDir: () => workDir,
    videoPathOf: () => video,
    isSearched,
    tell(_project, playable) {
      told.push(playable)
      onTold()
    },
  })
  const ask = (fails = false) => copies.playable('p1', { fails })
  // Progress messages say 'not-yet' and keep the wait going. A failed making ends it too, with
  // 'never', so the tests still check which of the two came.
  const ended = () => expect.poll(() => told.at(-1)?.plays).toMatch(/copy|never/)
  return { copies, ask, told, ended, copy: join(workDir, PLAYER_COPY) }
}

test('a video that the page cannot play gets one small copy', async () => {
  const sound = ['-f', 'lavfi', '-i', 'sine=d=2']
  const { ask, told, ended, copy } = copiesOf(await make('film.mov', ...picture(), ...sound, '-c:v', 'mjpeg'))
  // Answers describe the member's video and not the copy: the width stays 1600 even when the 1280
  // wide copy is what plays.
  const size = { duration: expect.closeTo(2, 1), width: 1600, height: 900, bytes: expect.any(Number) }
  expect(await ask()).toEqual({ plays: 'itself', progress: 0, ...size })
  // The second question finds the project in `making` and starts nothing, which is why only one
  // 'copy' message may follow.
  expect(await Promise.all([ask(true), ask(true)])).toMatchObject([
    { plays: 'not-yet' },
    { plays: 'not-yet' },
  ])
  await ended()
  expect(told.filter(({ plays }) => plays !== 'not-yet')).toEqual([{ plays: 'copy', progress: 1, ...size }])
  // The longest edge is brought down to 1280, a factor of 0.8, which makes 900 lines into 720.
  expect(await probe(copy)).toMatchObject({
    width: 1280,
    height: 720,
    picture: { codec: 'h264' },
    sounds: ['aac'],
  })
  expect(await ask()).toMatchObject({ plays: 'copy' })
})

test.each([
  { sounds: [null, 'aac'], copied: ['aac'] },
  { sounds: [null], copied: [] },
])('a sound that nobody can read is left out of the copy: $sounds', async ({ sounds, copied }) => {
  // The one sine tone is mapped once for each entry of `sounds`, so the film has one or two sound
  // tracks.
  const tones = ['-f', 'lavfi', '-i', 'sine=d=1', '-map', '0', ...sounds.flatMap(() => ['-map', '1'])]
  const video = await make(`sounds-${sounds.length}.mp4`, ...picture(1, '64x36'), ...tones)
  // From here the first track has no codec that `probe` can name. `copyArgs` takes the first track
  // with a name: index 1 in the first case, none in the second, whose copy is then silent.
  hideCodec(video, 'first')
  expect((await probe(video)).sounds).toEqual(sounds)
  const { ask, told, ended, copy } = copiesOf(video)
  await ask(true)
  await ended()
  expect(told.at(-1)?.plays).toBe('copy')
  expect((await probe(copy)).sounds).toEqual(copied)
})

test('a video whose time begins late plays from 0, as everything counts it', async () => {
  const whole = await make('whole.mp4', ...picture(2, '64x36'), '-pix_fmt', 'yuv420p')
  // Only the time stamps move, by 9 seconds. That alone makes `playable` start a copy and answer
  // 'not-yet', without the page having failed.
  const { ask, ended, copy } = copiesOf(
    await make('late.mkv', '-i', whole, '-c', 'copy', '-output_ts_offset', '9'),
  )
  expect(await ask()).toMatchObject({ plays: 'not-yet', duration: expect.closeTo(2, 1) })
  await ended()
  expect(await probe(copy)).toMatchObject({ startSeconds: 0, duration: expect.closeTo(2, 1), width: 64 })
})

test('another video in the place of the old one is not taken for it', async () => {
  const video = await make('cut.mov', ...picture(1, '64x36'), '-c:v', 'mjpeg')
  const { ask, ended, copy } = copiesOf(video)
  const first = await ask(true)
  await ended()
  const poster = join(dirname(copy), 'poster.jpg')
  // Stands in for a still of the old video. It has to outlive a question about the same video and
  // go with the first one about another.
  writeFileSync(poster, 'of the old one')
  expect(await ask()).toMatchObject({ plays: 'copy', bytes: first?.bytes })
  expect(existsSync(poster)).toBe(true)

  // The path stays the same, so the change shows only in the number of bytes, which `dropOutdated`
  // compares with its note.
  renameSync(await make('newer.mov', ...picture(2, '64x36'), '-c:v', 'mjpeg'), video)
  const second = await ask()
  expect(second).toMatchObject({ plays: 'itself', duration: expect.closeTo(2, 1) })
  expect(second?.bytes).not.toBe(first?.bytes)
  expect(existsSync(poster)).toBe(false)
})

test('a video that grows gets its copy anew, and a search on it keeps its stills', async () => {
  // Twenty large seconds keep ffmpeg busy long enough for the video to be replaced while its copy
  // is being made.
  const video = await make('growing.mov', ...picture(20), '-c:v', 'mjpeg')
  const longer = await make('longer.mov', ...picture(21, '64x36'), '-c:v', 'mjpeg')
  const { ask, told, ended, copy } = copiesOf(video, undefined, () => true)
  await ask(true)
  const scan = join(dirname(copy), 'scan')
  mkdirSync(scan)
  // The part file shows that ffmpeg is writing. It is looked for every 5 ms so that the swap falls
  // within the making.
  await expect.poll(() => existsSync(`${copy}.part`), { interval: 5 }).toBe(true)
  renameSync(longer, video)
  // This aborts the running making, waits for its end, drops the old files and starts again. An
  // aborted making tells the page nothing, so `ended` waits for the new one.
  await ask(true)
  await ended()
  expect(told.at(-1)).toMatchObject({ plays: 'copy', duration: expect.closeTo(21, 1) })
  expect(await probe(copy)).toMatchObject({ duration: expect.closeTo(21, 1) })
  // `isSearched` answers true here, so `keptIn` leaves the search's folders off the list of what
  // is removed.
  expect(existsSync(scan)).toBe(true)
})

test('what cannot be read is said to be so, and a forgotten project gets no copy', async () => {
  expect(await copiesOf(null).ask()).toBe(null)
  const text = await make('sound.mp4', '-f', 'lavfi', '-i', 'sine=d=1')
  expect(await copiesOf(text).ask()).toMatchObject({ plays: 'never' })

  const long = await make('long.mov', ...picture(20), '-c:v', 'mjpeg')
  // The first progress message stops the project, so the abort comes while ffmpeg is at work.
  const { copies, ask, told, copy } = copiesOf(long, () => copies.stop('p1'))
  await ask(true)
  await expect.poll(() => told.length).toBeGreaterThan(0)
  // The abort takes effect a little later, so the removal of the part file is polled for. Only
  // then does a missing copy prove anything.
  await expect.poll(() => existsSync(`${copy}.part`)).toBe(false)
  expect(existsSync(copy)).toBe(false)
})
