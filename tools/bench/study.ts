// How long an agent waits until an effect is measured, and what that takes of the computer.

import { execFile } from 'node:child_process'
import { appendFileSync, copyFileSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { openPage } from '../../desktop/main/kit/link'
import { study } from '../../desktop/main/kit/study/study'
import { readText } from '../../desktop/main/kit/text/readText'
import { videoInfo } from '../../desktop/main/kit/video/videoInfo'
import { ffmpegPath, run } from '../../desktop/main/media/ffmpeg'
import type { BenchRows } from '../benchRow'
import { repoDir } from '../build'
import { openKit } from '../openKit'

const FONTS = 300
const LINES = 10
/**
 * Begins half a second before the plate appears and ends half a second after it is gone.
 */
const SPANS = [{ from: 0.5, to: 11.5 }]

async function seconds(work: () => Promise<unknown>): Promise<number> {
  const since = performance.now()
  await work()
  return (performance.now() - since) / 1000
}

/** Twelve seconds in which a plate slides in and out. */
async function drawVideo(dir: string, size: string): Promise<string> {
  const video = join(dir, `${size}.mp4`)
  // The size has to be written as width, "x" and height, as in "1920x1080"; it also names the
  // file.
  const [width, height] = size.split('x').map(Number) as [number, number]
  const scene = ['-f', 'lavfi', '-i', 'gradients=s=480x270:d=12:r=30:speed=0.01']
  const plate = ['-f', 'lavfi', '-i', `color=yellow:s=${width / 2}x${height / 6}:d=12:r=30`]
  // At 1920 wide the plate shows up at 1 s with its left edge at 240, reaches 480 at 2 s, since a
  // quarter of the width is the limit, and stands there until it vanishes at 11 s.
  const moving = `[0]scale=${width}:${height}[scene];[scene][1]overlay=x='min(W/4,t*W/8)':y=H/3:enable='between(t,1,11)'`
  const code = ['-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', video]
  await run(ffmpegPath(), ['-y', '-v', 'error', ...scene, ...plate, '-filter_complex', moving, ...code])
  return video
}

/**
 * Decodes each frame and throws it away, the least that anything looking at the whole video must
 * do.
 */
const decode = (video: string) => run(ffmpegPath(), ['-v', 'error', '-i', video, '-f', 'null', '-'])

/** The most memory that this process and those it started take meanwhile, beyond what they take before. */
async function peakMegabytes(work: () => Promise<unknown>): Promise<number> {
  const taken = async () => {
    // The equals signs leave out the headings, so each line is three numbers: process, parent, and
    // resident memory in kilobytes.
    const { stdout } = await promisify(execFile)('ps', ['-A', '-o', 'pid=,ppid=,rss='])
    const all = stdout
      .trim()
      .split('\n')
      .map(line => line.trim().split(/\s+/).map(Number) as [number, number, number])
    const own = new Set([process.pid])
    // A program's number is mostly higher than that of its parent, but numbers begin anew.
    for (let before = 0; before < own.size; ) {
      // Goes over the list until a pass adds nobody. If 500 is ours, 40000 its child and 12 the
      // child of that, a list sorted by number yields 40000 in the first pass, 12 in the second,
      // and the third ends it.
      before = own.size
      for (const [pid, parent] of all) if (own.has(parent)) own.add(pid)
    }
    return all.filter(([pid]) => own.has(pid)).reduce((sum, [, , kilobytes]) => sum + kilobytes, 0) / 1024
  }
  // The peak starts at this value, so the result cannot be negative. The ps process is a child too
  // and is counted both here and in the samples.
  const before = await taken()
  let peak = before
  const watch = setInterval(async () => {
    peak = Math.max(peak, await taken())
  }, 100)
  // The timer is stopped even when the work fails, or it would keep the bench running.
  await work().finally(() => clearInterval(watch))
  return peak - before
}

const temporary = () => mkdtempSync(join(tmpdir(), 'bench-study-'))

export const rows: BenchRows = [
  async () => {
    const dir = temporary()
    const video = await drawVideo(dir, '1920x1080')
    return {
      name: 'study of 12 s at 1080p without words',
      unit: 's',
      ours: () => seconds(() => study(video, join(dir, 'out'), { spans: SPANS })),
      against: { name: 'decoding it once', measure: () => seconds(() => decode(video)) },
      rounds: 3,
      close: () => rmSync(dir, { recursive: true }),
    }
  },
  async () => {
    const dir = temporary()
    const fonts = readdirSync(join(repoDir, 'shared/fonts')).filter(name => name.endsWith('.ttf'))
    for (let index = 0; index < FONTS; index++) {
      const file = join(dir, `${index}.ttf`)
      // Goes round the repository's fonts until there are enough copies.
      copyFileSync(join(repoDir, 'shared/fonts', fonts[index % fonts.length]!), file)
      appendFileSync(file, String(index)) // another font to whoever compares the bytes
    }
    const kit = await openKit({ fontDirs: [dir] })
    kit.linkHere()
    const lines = Array.from({ length: LINES }, (_, index) => `The quick brown fox ${index}`)
    const page = await openPage({
      html: `<!doctype html><style>@font-face{font-family:a;src:url(/a)} body{margin:0;background:#204060;color:#fff;font:80px/100px a}</style>${lines.join('<br>')}`,
      files: { '/a': join(dir, '0.ttf') },
    })
    await page.size(1920, 1080)
    // Without this wait the picture could be taken while the text still stands in a fallback font.
    // The zero gives the call a plain value to return.
    await page.evaluate('document.fonts.ready.then(() => 0)')
    const { data } = await page.shot(1920, 1080)
    // Drops the fourth byte of each pixel, leaving three. Position 7, the green of the third
    // pixel, comes from 2 * 4 + 1 = 9.
    const buf = Uint8Array.from(
      { length: 1920 * 1080 * 3 },
      (_, at) => data[Math.floor(at / 3) * 4 + (at % 3)]!,
    )
    // The first child of the body is the text of the first line. Its width serves for all lines,
    // which differ only in their last digit.
    const width = Number(
      await page.evaluate(
        `{ const range = document.createRange(); range.selectNode(document.body.firstChild); range.getBoundingClientRect().width }`,
      ),
    )
    // Places are fractions of the picture. Lines are 100 pixels apart and each box is 84 high with
    // 8 above it, so the line with index 3 begins at 308 of 1080.
    const seen = lines.map((text, index) => ({
      text,
      confidence: 1,
      x: 0.004,
      y: (index * 100 + 8) / 1080,
      w: width / 1920,
      h: 84 / 1080,
    }))
    const video = await drawVideo(dir, '1920x1080')
    // One still frame holds the drawn words, while the info beside it comes from the plate's
    // video, which has none.
    const reading = { frames: [{ frame: 0, file: '', buf, calm: true }], before: null, region: null }
    const info = await videoInfo(video)
    const files = Object.fromEntries(
      Array.from({ length: FONTS }, (_, at) => [`/${at}`, join(dir, `${at}.ttf`)]),
    )
    // A page of its own for the comparison, with every font copy under its number, from /0 to
    // /299.
    const loading = await openPage({ html: '<!doctype html>', files })
    return {
      name: `the fonts of ${LINES} lines among ${FONTS}`,
      unit: 's',
      ours: () =>
        seconds(async () => {
          // The callback hands over the lines prepared above, so no time goes into recognising
          // text and the figure is about the fonts.
          const read = await readText({ ...reading, info }, async () => [seen])
          // Covers both no result and an empty list; a search that found nothing must not pass for
          // a fast one.
          if (!read?.fonts.length) throw new Error('no font was found')
        }),
      against: {
        name: 'loading them',
        // All fonts are requested at once, and a single one that fails to load fails the
        // measurement.
        measure: () =>
          seconds(() =>
            loading.evaluate(
              `Promise.all(Array.from({ length: ${FONTS} }, (_, at) => new FontFace('f', 'url(/' + at + ')').load())).then(() => 0)`,
            ),
          ),
      },
      rounds: 3,
      async close() {
        await kit.close()
        rmSync(dir, { recursive: true })
      },
    }
  },
  async () => {
    const dir = temporary()
    const video = await drawVideo(dir, '3840x2160')
    return {
      name: 'memory of a study of 12 s at 4K',
      unit: 'MB',
      // The drawing of the video is over by now, so its ffmpeg does not count towards the memory.
      ours: () => peakMegabytes(() => study(video, join(dir, 'out'), { spans: SPANS })),
      against: { name: 'decoding it once', measure: () => peakMegabytes(() => decode(video)) },
      rounds: 1,
      close: () => rmSync(dir, { recursive: true }),
    }
  },
]
