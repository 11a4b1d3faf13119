/*
 * Runs real shells and ffmpeg to check how programs are started, fed, cancelled and reported on,
 * so `sh` and ffmpeg must be present. The videos are written to one temporary folder, removed
 * after the last test, and measured with `probe`. The tests that pipe frames share one set of
 * input arguments and one grey frame. Progress, seconds and a Windows path are checked as plain
 * text, without a process.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { ffmpegPath, filterPath, pipeToFfmpeg, progressOf, run, secondsText } from './ffmpeg'
import { probe } from './probe'

const dir = mkdtempSync(join(tmpdir(), 'ffmpeg-'))
afterAll(() => rmSync(dir, { recursive: true }))

/**
 * Signal 0 is not delivered; `kill` merely throws if there is no such process.
 */
const alive = (pid: number) => {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

test('a cancel ends the program with all that it started, before it is told', async () => {
  const stop = new AbortController()
  let pids: number[] = []
  // The shell prints its child's id first and its own second, so `pids[1]` is the shell. Aborting
  // from the output callback makes sure that both are running by then.
  const running = run('sh', ['-c', 'sleep 60 & echo $! $$; wait'], stop.signal, text => {
    pids = text.trim().split(' ').map(Number)
    stop.abort()
  })
  await expect(running).rejects.toThrow('cancelled')
  expect(pids).toHaveLength(2)
  // Its own process is gone at once; its child's end waits for whoever collects orphans.
  expect(alive(pids[1]!)).toBe(false)
  // A signal aborted beforehand must refuse the start, as this command would otherwise succeed.
  await expect(run('sh', ['-c', 'exit 0'], stop.signal)).rejects.toThrow('cancelled')
})

test('a failure tells the last three lines, or else the exit code', async () => {
  // The anchors matter: they prove that "a", the fourth line from the end, is left out.
  await expect(run('sh', ['-c', 'printf "a\\nb\\nc\\nd\\n" >&2; exit 3'])).rejects.toThrow(/^b c d$/)
  await expect(run('sh', ['-c', 'exit 3'])).rejects.toThrow(/^exit 3$/)
  await expect(run(join(dir, 'none'), [])).rejects.toThrow('ENOENT')
})

const rgbArgs = ['-y', '-v', 'error', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-s', '320x180', '-r', '10']
/**
 * Exactly one frame at three bytes a pixel, matching rgb24 and 320x180 above; another length would
 * shift every following frame.
 */
const frame = Buffer.alloc(320 * 180 * 3, 90)

test('frames written one by one become a video', async () => {
  const out = join(dir, 'out.mp4')
  await pipeToFfmpeg([...rgbArgs, '-i', '-', out], async write => {
    // 20 frames at 10 a second make the 2 seconds expected below.
    for (let n = 0; n < 20; n++) await write(frame)
  })
  expect((await probe(out)).duration).toBeCloseTo(2, 1)
})

test('ffmpeg may have enough before the last frame', async () => {
  const out = join(dir, 'short.mp4')
  // This loop ends only because `write` rejects once ffmpeg has its three frames, and that
  // rejection must not fail the call.
  await pipeToFfmpeg([...rgbArgs, '-i', '-', '-frames:v', '3', out], async write => {
    for (;;) await write(frame)
  })
  expect((await probe(out)).duration).toBeCloseTo(0.3, 1)
})

test('writing ends when ffmpeg fails, and ffmpeg when the drawing fails', async () => {
  const endless = async (write: (bytes: Uint8Array) => Promise<void>) => {
    for (;;) await write(frame)
  }
  const nowhere = join(dir, 'none', 'out.mp4')
  await expect(pipeToFfmpeg([...rgbArgs, '-i', '-', nowhere], endless)).rejects.toThrow('No such file')
  const args = [...rgbArgs, '-i', '-', join(dir, 'out2.mp4')]
  await expect(pipeToFfmpeg(args, () => Promise.reject(new Error('no page')))).rejects.toThrow('no page')
  // Unlike `run`, a cancelled pipe fails with what ffmpeg leaves behind, not with "cancelled".
  const stop = new AbortController()
  setTimeout(() => stop.abort(), 50)
  await expect(pipeToFfmpeg(args, endless, stop.signal)).rejects.toThrow('ffmpeg')
})

test('a file of any name can stand in a filter', async () => {
  const odd = join(dir, "it's [a], b;c:d%20d\\e=f")
  mkdirSync(odd)
  const text = join(odd, "it's [a], b;c:d.txt")
  writeFileSync(text, 'x')
  const filter = `drawtext=textfile=${filterPath(text)}:expansion=none`
  const source = ['-v', 'error', '-f', 'lavfi', '-i', 'color=s=64x36:d=0.1']
  // Nothing is compared here: a path that was quoted wrongly would make ffmpeg fail and `run`
  // reject.
  await run(ffmpegPath(), [...source, '-vf', filter, '-f', 'null', '-'])
  expect(filterPath('C:\\Clips\\a.mp4', true)).toBe("'C\\:/Clips/a.mp4'")
})

// Of several times in one output only the last is told: 2 of 4 seconds is 0.5. In the third case 9
// of 4 seconds is held at 0.99.
test.each([
  { output: 'out_time_us=N/A\nprogress=continue\n', told: [] }, // before the first frame
  { output: 'out_time_us=1000000\nx=1\nout_time_us=2000000\n', told: [0.5] },
  { output: 'out_time_us=9000000\n', told: [0.99] },
])('reads $output as $told', ({ output, told }) => {
  const fractions: number[] = []
  progressOf(4, fraction => fractions.push(fraction))(output)
  expect(fractions).toEqual(told)
})

// 0.0000001 prints as "1e-7", so it goes through nine decimals and loses its trailing zeros. 1e-12
// is too small for nine decimals and ends as "0".
test.each([
  [0.0000001, '0.0000001'],
  [1e-12, '0'],
  [12.5, '12.5'],
  [0.1 + 0.2, '0.30000000000000004'],
])('%s s', (seconds, text) => expect(secondsText(seconds)).toBe(text))
