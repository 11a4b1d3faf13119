// The clock of the film players with real videos in a real browser: how videos answer to seeks cannot be imitated.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { run } from '../desktop/main/media/ffmpeg'
import { repoDir } from '../tools/build'
import { type EffectPage, startEffectPages } from './effectPages'

let pages: Awaited<ReturnType<typeof startEffectPages>>
let page: EffectPage
let dir: string

/** Every frame is of one grey, brighter than the one before. */
const film = (name: string, seconds: number) =>
  run('ffmpeg', [
    ...['-v', 'error', '-f', 'lavfi', '-i', `color=s=64x64:r=25:d=${seconds}`],
    ...['-vf', "geq=lum='16+N*2.8':cb=128:cr=128", '-c:v', 'libvpx', '-b:v', '1M', '-g', '10'],
    join(dir, name),
  ])

// A blob can be read from anywhere; the server gives each film only as a whole.
const harness = `
import { FilmClock } from './clock'
const video = async (name, ranges) => {
  const element = document.body.appendChild(document.createElement('video'))
  element.muted = true
  element.src = ranges ? URL.createObjectURL(await (await fetch('/films/' + name)).blob()) : '/films/' + name
  await new Promise(resolve => element.addEventListener('canplay', resolve, { once: true }))
  return element
}
const canvas = Object.assign(document.createElement('canvas'), { width: 1, height: 1 }).getContext('2d', { willReadFrequently: true })
const until = async test => {
  const end = performance.now() + 60000
  while (!test()) {
    if (performance.now() > end) throw new Error('waited in vain for ' + test)
    await new Promise(requestAnimationFrame)
  }
}
Object.assign(window, {
  FilmClock, video, until,
  frameOf: element => {
    canvas.drawImage(element, 0, 0, 1, 1)
    return Math.round(((canvas.getImageData(0, 0, 1, 1).data[0] * 219) / 255) / 2.8)
  },
})`

beforeAll(async () => {
  dir = mkdtempSync(join(tmpdir(), 'film-clock-'))
  // The folder has to exist by now, as both films are written into it. The bundling and the two
  // encodings do not depend on each other and run side by side.
  const [{ outputFiles }] = await Promise.all([
    build({
      stdin: { contents: harness, resolveDir: join(repoDir, 'desktop/renderer/src/player') },
      bundle: true,
      write: false,
      format: 'iife',
      define: { 'process.env.NODE_ENV': '"production"' },
    }),
    film('long.webm', 3),
    film('short.webm', 1.5),
  ])
  pages = await startEffectPages()
  pages.serve('films', dir)
  pages.servePage('/clock', `<!doctype html><body><script>${outputFiles[0]!.text}</script>`)
  page = await pages.open('/clock', 400, 300)
})
// If the setup failed before the server was up, there are no pages to close, but the folder still
// has to go.
afterAll(async () => {
  await pages?.close()
  rmSync(dir, { recursive: true, force: true })
})

test('videos of different length scrub, start, stop and come back together', async () => {
  // The wrapped play() notes where both videos stand at the moment the long one is started. Two
  // seeks follow each other at once, and that start must find both at the second target, 0.9, not
  // at 0.62. Later the short film ends at 1.5 seconds while the long one runs on, and a seek back
  // to 0.5 must wake it. After a pause and a step of three frames, both must show the same grey.
  // Finally playback from 2.98 has to come round to the beginning.
  const seen = await page.evaluate(`(async () => {
    const clock = new FilmClock(25)
    const [long, short] = [await video('long.webm', true), await video('short.webm', true)]
    clock.attach(long, true)
    clock.attach(short, false)
    clock.play()
    await until(() => clock.time > 0.2)
    const starts = []
    const start = long.play.bind(long)
    long.play = () => {
      starts.push([long.currentTime, short.currentTime])
      return start()
    }
    clock.seek(0.62)
    clock.seek(0.9)
    await until(() => !long.paused)

    // A busy machine may miss a moment: then it plays once more.
    const untilPlaying = test => until(() => {
      if (!clock.playing) clock.play()
      return test()
    })
    await untilPlaying(() => short.ended && !long.ended)
    do {
      clock.play()
      clock.seek(0.5)
      await untilPlaying(() => !short.paused && short.currentTime > 0.55)
      clock.pause()
    } while (clock.time > 1.2)
    clock.step(3)
    await until(() => !long.seeking && !short.seeking && Math.abs(short.currentTime - clock.time) < 0.001)
    const frame = Math.floor(clock.time * 25)
    await until(() => frameOf(long) === frame && frameOf(short) === frame)
    clock.seek(2.98)
    clock.play()
    await untilPlaying(() => clock.time < 2.5 && !long.paused)
    return starts[0]
  })()`)
  // Three digits allow a difference of 0.0005 seconds, far less than a frame of 0.04.
  expect(seen).toEqual([expect.closeTo(0.9, 3), expect.closeTo(0.9, 3)])
})

test('a film that cannot be sought plays on after it was scrubbed', async () => {
  // Here the video comes straight from the server, which does not answer with parts of a file. The
  // page counts the seeks that the clock tries, then waits until its time has moved on by 0.3
  // seconds.
  const seen = await page.evaluate(`(async () => {
    const clock = new FilmClock(25)
    const clip = await video('long.webm', false)
    let seeks = 0
    clip.addEventListener('seeking', () => seeks++)
    clock.attach(clip, true)
    clock.play()
    clock.seek(2)
    await until(() => !clip.paused)
    const from = clock.time
    await until(() => clock.time > from + 0.3)
    return { seeks, playing: clock.playing || clip.ended }
  })()`)
  // One attempt is enough to learn that the film cannot be sought; a clock that kept trying would
  // never get it to play. A clip that has meanwhile reached its end counts as having played.
  expect(seen).toEqual({ seeks: 1, playing: true })
})
