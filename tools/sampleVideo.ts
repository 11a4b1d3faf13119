// Draws a short video with what people put on theirs: a title that springs in, a caption for each spoken sentence, a
// sticker. So nobody needs a video of their own to see what Lumaquill does.

import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { ffmpegPath, pipeToFfmpeg } from '../desktop/main/media/ffmpeg'
import { interpolate } from '../film/interpolate'
import { spring } from '../film/spring'

const WIDTH = 720
const HEIGHT = 1280
const FPS = 30
/** The camera drifts this far over the scene. */
const DRIFT = 40
/**
 * Limits how many raw frames are held at a time: each takes 720 * 1280 * 3 = 2,764,800 bytes.
 */
const FRAMES_AT_ONCE = 6
/**
 * Raw samples carry no header, so the same options are given when a sentence is written and again
 * when it is read.
 */
const SOUND = ['-f', 's16le', '-ar', '22050', '-ac', '1']
/**
 * A sample of 16 bits takes two bytes, so 44100 bytes last one second.
 */
const SOUND_BYTES_PER_SECOND = 2 * 22050
/**
 * Has no end of its own; the -t in drawVideo stops it.
 */
const SILENCE = ['-f', 'lavfi', '-i', 'anullsrc=r=44100:cl=mono']

/**
 * These go unescaped into a quoted ffmpeg filter and into SVG: an apostrophe would end the quote,
 * and < or & would break the markup.
 */
const SENTENCES = [
  'Good morning, and welcome to my kitchen.',
  'Today we make pancakes in five minutes.',
  'All you need is flour, milk and two eggs.',
  'See you at the table!',
]

/** A price, a question, a wish: lines that ask for more than a plain caption. */
const TALK = [
  'Hello, and welcome back to my kitchen.',
  'How much is one good breakfast?',
  'Mine costs 2 dollars, and it takes 5 minutes.',
  'First the flour, then the milk.',
  'It is the best breakfast in the world!',
  'Follow me for the next one.',
]

/**
 * Both times are in seconds from the start of the video.
 */
type Spoken = { text: string; from: number; to: number }

export async function drawSampleVideo(file: string) {
  const dir = mkdtempSync(join(tmpdir(), 'sample-video-'))
  try {
    const { spoken, sound } = speak(dir, SENTENCES)
    // Drawn once for each sentence and reused in all its frames, because captionOf has to render
    // the text to measure it.
    const captions = await Promise.all(
      spoken.map(async ({ text, from, to }) => ({ from, to, drawn: await captionOf(text) })),
    )
    const layersAt = (seconds: number) => {
      // The end is exclusive, so a caption is gone at the very moment its sentence ends.
      const shown = captions.filter(({ from, to }) => seconds >= from && seconds < to)
      return [title(seconds), sticker(seconds), ...shown.map(({ drawn }) => drawn)].join('')
    }
    // Awaited inside the try: ffmpeg reads the sound files while it encodes, and the folder must
    // not be removed before that is done.
    await drawVideo(file, spoken.at(-1)!.to + 0.9, sound, layersAt)
  } finally {
    rmSync(dir, { recursive: true, force: true })
  }
}

/** Somebody talks, and nothing is written on the picture yet. */
export async function drawTalkVideo(file: string) {
  const dir = mkdtempSync(join(tmpdir(), 'talk-video-'))
  try {
    const { spoken, sound } = speak(dir, TALK)
    // Without layers drawVideo composites nothing, and the bare scene is left.
    await drawVideo(file, spoken.at(-1)!.to + 0.9, sound, () => '')
  } finally {
    rmSync(dir, { recursive: true, force: true })
  }
}

/** The same scene with nothing on it. In a video that is less upright the middle of it shows. */
export function drawPlainVideo(file: string, seconds: number, size: { width: number; height: number }) {
  // Only the proportion of `size` counts, and nothing more upright than the scene itself is made.
  // For 1920 × 1080 the ratio is 1.78, and 720 / 1.78 = 405 is cut to the even 404, as yuv420p
  // needs even sides. Of the 876 rows that go, 74 percent are taken from above.
  const ratio = Math.max(WIDTH / HEIGHT, size.width / size.height)
  const height = `trunc(iw/${ratio}/2)*2`
  const shape = ['-vf', `crop=iw:${height}:0:(ih-oh)*0.74,scale=-2:${ratio > 1 ? 720 : HEIGHT}`]
  return drawVideo(file, seconds, SILENCE, () => '', shape)
}

async function drawVideo(
  file: string,
  seconds: number,
  sound: string[],
  layersAt: (seconds: number) => string,
  shape: string[] = [],
) {
  // Rendered once, 40 pixels wider than the video. The frames are windows cut from it, so the
  // drift costs no new drawing.
  const scene = await sharp(Buffer.from(sceneSvg())).removeAlpha().raw().toBuffer()
  const frames = Math.round(seconds * FPS)
  async function drawFrame(frame: number): Promise<Buffer> {
    // Stays between 0 and DRIFT, so the window of 720 never reaches past the 760 pixels of the
    // scene.
    const left = Math.round(interpolate(frame, [0, frames], [0, DRIFT]))
    const layers = layersAt(frame / FPS)
    const size = { width: WIDTH, height: HEIGHT }
    const picture = sharp(scene, { raw: { ...size, width: WIDTH + DRIFT, channels: 3 } })
      .extract({ left, top: 0, ...size })
      .composite(layers ? [{ input: Buffer.from(svg(WIDTH, layers)) }] : [])
    // ffmpeg is told to expect rgb24, exactly three bytes to a pixel; an alpha channel left over
    // from the layers would shift everything after it.
    return picture.removeAlpha().raw().toBuffer()
  }

  const picture = ['-f', 'rawvideo', '-pix_fmt', 'rgb24', '-s', `${WIDTH}x${HEIGHT}`, '-r', String(FPS)]
  const code = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '19', '-pix_fmt', 'yuv420p', '-c:a', 'aac']
  // The order matters to ffmpeg: options before an -i describe that input. The frames come first
  // and are input 0, which is why speak counts its sound files from 1.
  const args = [
    '-v',
    'error',
    '-y',
    ...picture,
    '-i',
    'pipe:0',
    ...sound,
    ...shape,
    ...code,
    '-t',
    String(seconds),
    file,
  ]
  await pipeToFfmpeg(args, async write => {
    for (let first = 0; first < frames; first += FRAMES_AT_ONCE) {
      const count = Math.min(FRAMES_AT_ONCE, frames - first)
      const some = Array.from({ length: count }, (_, index) => drawFrame(first + index))
      // Promise.all keeps the order of the frames whichever is ready first, and waiting for each
      // write holds back the drawing while ffmpeg is busy. Of 100 frames the last round draws the
      // 4 from 96 on.
      for (const frame of await Promise.all(some)) await write(frame)
    }
  })
}

const svg = (width: number, content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${HEIGHT}">${content}</svg>`

// Sound

/** Says the sentences one after the other. An ffmpeg without a voice leaves them to be read. */
function speak(dir: string, sentences: readonly string[]): { spoken: Spoken[]; sound: string[] } {
  const filters = execFileSync(ffmpegPath(), ['-v', 'error', '-filters'], { encoding: 'utf8' })
  const hasVoice = /\bflite\b/.test(filters)
  const spoken: Spoken[] = []
  const inputs: string[] = []
  let from = 0.5
  for (const [index, text] of sentences.entries()) {
    // A guess at the reading time, used when there is no voice. The 40 characters of the first
    // sentence give 2.48 seconds: it lasts from 0.5 to 2.98, and the next begins at 3.28 after a
    // pause of 0.3.
    let seconds = text.length * 0.062
    if (hasVoice) {
      const file = join(dir, `${index}.raw`)
      const voice = `flite=voice=slt:text='${text}'`
      execFileSync(ffmpegPath(), ['-v', 'error', '-f', 'lavfi', '-i', voice, ...SOUND, file])
      // With a voice the real length replaces the guess, so that the caption stays exactly as long
      // as the sentence is heard.
      seconds = statSync(file).size / SOUND_BYTES_PER_SECOND
      inputs.push(...SOUND, '-i', file)
    }
    spoken.push({ text, from, to: from + seconds })
    from += seconds + 0.3
  }
  if (!hasVoice) return { spoken, sound: SILENCE }
  // Input 0 is the picture, so the first sentence is input 1. adelay counts in milliseconds: a
  // start at 0.5 gives [1]adelay=500[s0].
  const placed = spoken.map(({ from }, index) => `[${index + 1}]adelay=${Math.round(from * 1000)}[s${index}]`)
  const all = spoken.map((_, index) => `[s${index}]`).join('')
  // normalize=0 keeps amix from turning each voice down by the number of inputs. apad adds silence
  // without end, so the sound lasts until -t ends the video.
  const mix = [...placed, `${all}amix=${spoken.length}:normalize=0,apad[sound]`].join(';')
  return { spoken, sound: [...inputs, '-filter_complex', mix, '-map', '0:v', '-map', '[sound]'] }
}

// Pictures

const springAt = (seconds: number, damping = 9) =>
  spring({ frame: Math.max(0, seconds * FPS), fps: FPS, config: { damping, stiffness: 150, mass: 0.8 } })
/**
 * Clamped on both sides: fully opaque until a quarter of a second before `to`, and never below 0
 * after it.
 */
const fadeOut = (seconds: number, to: number) =>
  interpolate(seconds, [to - 0.25, to], [1, 0], { extrapolateLeft: 'clamp', extrapolateRight: 'clamp' })
/**
 * SVG applies these from right to left, so the content is scaled and turned about its own origin
 * before it is moved to x and y. The lower limit keeps the scale from reaching zero or going
 * negative, which would mirror the content.
 */
const placed = (x: number, y: number, scale: number, turn: number, opacity: number, content: string) =>
  `<g transform="translate(${x} ${y}) rotate(${turn}) scale(${Math.max(0.001, scale)})" opacity="${opacity}">${content}</g>`

const FONT = `font-family="Liberation Sans, Arial, sans-serif" font-weight="bold" text-anchor="middle"`

/** Two words that spring in one after the other, from 3.4 to 6.4 seconds. */
function title(seconds: number): string {
  const [from, to] = [3.4, 6.4]
  if (seconds < from || seconds >= to) return ''
  return ['5 MINUTE', 'PANCAKES']
    .map((word, index) => {
      // The second word starts 0.22 seconds after the first: at 3.5 seconds PANCAKES stands at
      // -0.12 and is left out.
      const since = seconds - from - index * 0.22
      if (since < 0) return ''
      const letters = `<text ${FONT} font-size="118" fill="#ffe14d" stroke="#2a1608" stroke-width="16" stroke-linejoin="round" paint-order="stroke">${word}</text>`
      // Half the scale is fixed and half comes from the spring, so a spring at rest on 1 gives the
      // full size.
      return placed(
        WIDTH / 2,
        330 + index * 124,
        0.5 + springAt(since) / 2,
        -4,
        fadeOut(seconds, to),
        letters,
      )
    })
    .join('')
}

/** A star that tumbles in, from 7.2 to 9.8 seconds. */
function sticker(seconds: number): string {
  const [from, to] = [7.2, 9.8]
  if (seconds < from || seconds >= to) return ''
  const since = seconds - from
  // Ten corners 36 degrees apart, by turns 100 and 52 from the middle, make five points. The
  // quarter turn taken off puts the first at the top, at 0.0,-100.0, since y grows downwards.
  const points = Array.from({ length: 10 }, (_, index) => {
    const angle = (index * Math.PI) / 5 - Math.PI / 2
    const radius = index % 2 === 0 ? 100 : 52
    return `${(radius * Math.cos(angle)).toFixed(1)},${(radius * Math.sin(angle)).toFixed(1)}`
  }).join(' ')
  const star = `<polygon points="${points}" fill="#ff4f8b" stroke="#fff" stroke-width="14" stroke-linejoin="round"/>
    <circle cx="-20" cy="-8" r="8" fill="#fff"/><circle cx="20" cy="-8" r="8" fill="#fff"/>
    <path d="M-22 14 Q0 38 22 14" fill="none" stroke="#fff" stroke-width="8" stroke-linecap="round"/>`
  // While the spring goes from 0 to 1 the star turns from 32 degrees to -8, where it comes to
  // rest.
  return placed(540, 330, springAt(since), 40 * (1 - springAt(since)) - 8, fadeOut(seconds, to), star)
}

async function captionOf(text: string): Promise<string> {
  const letters = `<text ${FONT} x="${WIDTH / 2}" y="1065" font-size="29" fill="#fff">${text}</text>`
  const alone = sharp(Buffer.from(svg(WIDTH, letters)))
  // Trimming the empty margin leaves the width of the letters as rendered, whatever font was
  // found. With 22 pixels added on each side, letters 456 wide get a box of 500 that starts at x =
  // 110.
  const { info } = await alone.trim().toBuffer({ resolveWithObject: true })
  const width = info.width + 44
  // The box comes before the letters, or it would cover them.
  return `<rect x="${(WIDTH - width) / 2}" y="1024" width="${width}" height="60" rx="12" fill="#15100c" fill-opacity="0.78"/>${letters}`
}

/** A kitchen in the morning. */
function sceneSvg(): string {
  const width = WIDTH + DRIFT
  const tiles = Array.from(
    { length: 7 },
    (_, index) => `<path d="M${index * 128} 560V830" stroke="#c9a98b"/>`,
  )
  // From the bottom of the pile up, each 26 higher and 5 narrower to a side, so that the upper
  // ones are painted over the lower. The fourth has its middle at 905 - 78 = 827.
  const cakes = Array.from(
    { length: 4 },
    (_, index) => `<ellipse cx="390" cy="${905 - index * 26}" rx="${128 - index * 5}" ry="25" fill="#b9722f"/>
      <ellipse cx="390" cy="${898 - index * 26}" rx="${124 - index * 5}" ry="21" fill="#e3a65b"/>`,
  )
  const content = `<defs>
      <linearGradient id="wall" x2="0" y2="1"><stop stop-color="#8fb3b8"/><stop offset="1" stop-color="#d8c3a5"/></linearGradient>
      <linearGradient id="sky" x2="0" y2="1"><stop stop-color="#7db9dd"/><stop offset="1" stop-color="#f6dcae"/></linearGradient>
      <linearGradient id="table" x2="0" y2="1"><stop stop-color="#8c5a37"/><stop offset="1" stop-color="#4f2f1c"/></linearGradient>
    </defs>
    <rect width="${width}" height="${HEIGHT}" fill="url(#wall)"/>
    <rect x="60" y="110" width="300" height="390" rx="10" fill="#efe6d6"/>
    <rect x="78" y="128" width="264" height="354" fill="url(#sky)"/>
    <path d="M78 420Q150 350 220 400T342 380V482H78Z" fill="#6f9c6b"/>
    <path d="M210 128V482M78 300H342" stroke="#efe6d6" stroke-width="12"/>
    <g stroke-width="3">${tiles.join('')}<path d="M0 560H${width}M0 695H${width}" stroke="#c9a98b"/></g>
    <rect x="470" y="470" width="240" height="16" rx="4" fill="#6d4529"/>
    <rect x="500" y="396" width="52" height="74" rx="8" fill="#b8503c"/><rect x="566" y="412" width="44" height="58" rx="8" fill="#3f6a73"/>
    <path d="M650 470q-26 -50 0 -84q26 34 0 84" fill="#5d8a58"/>
    <rect y="830" width="${width}" height="450" fill="url(#table)"/>
    <ellipse cx="390" cy="935" rx="212" ry="46" fill="#f3eee5"/><ellipse cx="390" cy="928" rx="170" ry="33" fill="#dcd3c4"/>
    ${cakes.join('')}
    <path d="M300 818q90 -26 176 4q10 40 -14 46q-16 2 -18 -26q-40 14 -70 2q-4 44 -26 40q-22 -6 -16 -42q-26 -4 -32 -24" fill="#7d3d14"/>
    <rect x="366" y="790" width="44" height="26" rx="5" fill="#f8e08a"/>`
  return svg(width, content)
}
