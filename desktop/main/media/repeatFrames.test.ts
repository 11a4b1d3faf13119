/*
 * Compares movies whose frames were repeated by repeatFrames with movies in which ffmpeg encoded
 * every repetition. A short film is piped to ffmpeg with each picture once and then changed in
 * place; its stream figures and the checksums of its packets must equal those of the film encoded
 * at full length. A second test stretches one frame to 200,000, to see that tables and times hold
 * at such a length.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { pipeToFfmpeg, rawFrames } from './ffmpeg'
import { PRORES_4444 } from './prores'
import { repeatFrames } from './repeatFrames'

// The last case sums to its own length, so repeatFrames leaves that file as it is.
test.each([
  { times: [1, 1, 3, 1, 30, 2], fps: 30 },
  { times: [12], fps: 29.97 },
  { times: [1, 1, 1], fps: 10 },
])('$times: a movie is as if every frame had been encoded', async ({ times, fps }) => {
  const dir = mkdtempSync(join(tmpdir(), 'repeat-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  const film = { width: 64, height: 48, fps }
  async function encode(name: string, counts: number[]) {
    const path = join(dir, name)
    const args = ['-v', 'error', ...rawFrames(film), ...PRORES_4444, '-f', 'mov', path]
    await pipeToFfmpeg(args, async write => {
      // The pattern repeats after 5 bytes in frame 0 and after 12 in frame 1, so a frame in the
      // wrong place changes the checksums.
      for (const [frame, count] of counts.entries())
        for (let time = 0; time < count; time++)
          await write(Uint8Array.from({ length: 64 * 48 * 4 }, (_, at) => at % (frame * 7 + 5)))
    })
    return path
  }
  const wanted =
    'stream=nb_frames,duration_ts,time_base,start_time,r_frame_rate,avg_frame_rate:format=duration'
  const seen = (path: string) => [
    execFileSync('ffprobe', ['-v', 'error', '-show_entries', wanted, path], { encoding: 'utf8' }),
    execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-c', 'copy', '-f', 'framemd5', '-'], {
      encoding: 'utf8',
    }),
  ]
  const short = await encode(
    'short.mov',
    times.map(() => 1),
  )
  await repeatFrames(short, fps, times)
  expect(seen(short)).toEqual(seen(await encode('whole.mov', times)))
})

test('hours of film have room', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'repeat-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  const path = join(dir, 'long.mov')
  const input = rawFrames({ width: 16, height: 16, fps: 30 })
  await pipeToFfmpeg(['-v', 'error', ...input, ...PRORES_4444, path], write =>
    write(Buffer.alloc(16 * 16 * 4)),
  )
  await repeatFrames(path, 30, [200_000])
  const asked = ['-v', 'error', '-show_entries', 'stream=nb_frames:format=duration', '-of', 'csv=p=0', path]
  const told = execFileSync('ffprobe', asked, { encoding: 'utf8' })
  expect(told.trim().split('\n').map(Number)).toEqual([200_000, expect.closeTo(200_000 / 30, 1)])
})
