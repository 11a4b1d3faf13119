/*
 * Draws a video from a title and a caption whose font, size and place are known, has it studied,
 * and compares the measured values with the drawn ones. The kit must be linked before the video is
 * drawn, since the letters come from a page. A small script answers with the places of the lines,
 * so the result does not depend on the system's text recognition. The test then draws an effect
 * from the draft, compares it with the video, and studies the same effect a second time.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { EffectTemplate } from '../../../../shared/effectFormat'
import { repoDir } from '../../../../tools/build'
import { openKit } from '../../../../tools/openKit'
import { newEffect } from '../../effects/library/newEffect'
import { pipeToFfmpeg } from '../../media/ffmpeg'
import { visibleBox } from '../../media/visibleBox'
import { compareFrames } from '../compare/compareFrames'
import { openPage, renderStills } from '../link'
import { material } from './material'

const size = { width: 960, height: 540 }
/**
 * Frames at 30 fps: the title appears at 24, rests from 36, is gone from 84, and the video ends
 * after 108. The title is thus seen from 0.8 s to 2.8 s.
 */
const [FIRST, REST, GONE, FRAMES] = [24, 36, 84, 108]
/** The title comes from below and slows down. */
const below = (frame: number) => Math.round(160 * (1 - Math.min(1, (frame - FIRST) / (REST - FIRST))) ** 2)

/**
 * x is the middle of the line and y its baseline, in pixels; spacing is a share of the font size.
 */
type Written = {
  text: string
  font: string
  size: number
  x: number
  y: number
  spacing: number
  color: string
}
/**
 * Both lines share font and size, so they form one part. Their baselines 220 and 310 give the mean
 * of 265 and the pitch of 90 expected below.
 */
const title: Written[] = [
  {
    text: 'Harbour Lights',
    font: 'DMSerifDisplay-Regular',
    size: 84,
    x: 480,
    y: 220,
    spacing: 0.02,
    color: '#FFD21E',
  },
  {
    text: 'after the rain',
    font: 'DMSerifDisplay-Regular',
    size: 84,
    x: 480,
    y: 310,
    spacing: 0.02,
    color: '#FFFFFF',
  },
]
/** Was there before the effect. */
const caption: Written = {
  text: 'Channel Six',
  font: 'Anton-Regular',
  size: 40,
  x: 130,
  y: 500,
  spacing: 0,
  color: '#FFFFFF',
}

const dir = mkdtempSync(join(tmpdir(), 'kit-material-'))
let kit: Awaited<ReturnType<typeof openKit>>
const video = join(dir, 'title.mp4')
beforeAll(async () => {
  kit = await openKit()
  kit.linkHere()
  await drawTitle()
  // Stands for the system's text recognition, which knows the place of a line to a few pixels.
  const reader = join(dir, 'reader.mjs')
  // The source text of below is written into the script, which therefore needs constants of the
  // same names. The script takes the frame from the digits at the end of each picture's file name.
  writeFileSync(
    reader,
    `const below = ${below}
    const [FIRST, REST, GONE] = ${JSON.stringify([FIRST, REST, GONE])}
    const box = ({ text, size, x, y }, down) => {
      const [w, h] = [text.length * size * 0.52, size * 1.1]
      return { text, confidence: 0.9, x: (x - w / 2) / 960, y: (y + down - size * 0.85) / 540, w: w / 960, h: h / 540 }
    }
    console.log(JSON.stringify(process.argv.slice(2).map(file => {
      const frame = Number(/(\\d+)\\.png$/.exec(file)[1])
      const shown = frame >= FIRST && frame < GONE ? ${JSON.stringify(title)} : []
      return [...shown.map(line => box(line, below(frame))), box(${JSON.stringify(caption)}, 0)]
    })))`,
  )
  process.env.LUMAQUILL_TEXT_READER = reader
})
afterAll(async () => {
  await kit.close()
  rmSync(dir, { recursive: true })
})

async function drawn(lines: Written[]): Promise<Buffer> {
  // Each font is loaded once; its name serves as family, address and file name.
  const fonts = [...new Set(lines.map(({ font }) => font))]
  const faces = fonts.map(font => `@font-face { font-family: ${font}; src: url(/${font}) }`)
  // The browser also counts the spacing after the last letter when it centres a line. Half a
  // spacing to the right, 0.84 pixels for the title, puts the visible letters in the middle.
  const texts = lines.map(
    ({ text, font, size, x, y, spacing, color }) =>
      `<text x="${x + (spacing * size) / 2}" y="${y}" text-anchor="middle" fill="${color}" style="font: ${size}px ${font}; letter-spacing: ${spacing}em">${text}</text>`,
  )
  const page = await openPage({
    html: `<!doctype html><style>* { margin: 0 } ${faces.join('')}</style><svg width="960" height="540">${texts.join('')}</svg>`,
    files: Object.fromEntries(fonts.map(font => [`/${font}`, join(repoDir, 'shared/fonts', `${font}.ttf`)])),
  })
  await page.size(size.width, size.height)
  // Without waiting, the picture could be taken before the fonts are there. The 0 makes the answer
  // a plain value.
  await page.evaluate('document.fonts.ready.then(() => 0)')
  const { data } = await page.shot(size.width, size.height)
  await page.close()
  return sharp(data, { raw: { ...size, channels: 4 } })
    .png()
    .toBuffer()
}

async function drawTitle() {
  // Title and caption are separate pictures, because only the title moves.
  const [letters, always] = await Promise.all([drawn(title), drawn([caption])])
  // The sky is 100 pixels wider than the frame, room for the slow pan to the right, which reaches
  // 53 at the last frame.
  const sky = `<svg width="1060" height="540"><defs><linearGradient id="g"><stop stop-color="#26506e"/><stop offset="1" stop-color="#7a3d55"/></linearGradient></defs><rect width="1060" height="540" fill="url(#g)"/><circle cx="800" cy="90" r="60" fill="#c96b4a"/></svg>`
  const scene = await sharp(Buffer.from(sky)).removeAlpha().raw().toBuffer()
  // Raw frames carry no header, so size and format are told here and must match the 960 * 540 * 3
  // bytes written for each frame.
  const raw = ['-f', 'rawvideo', '-pix_fmt', 'rgb24', '-s', '960x540', '-r', '30', '-i', 'pipe:0']
  const code = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '18', '-pix_fmt', 'yuv420p']
  await pipeToFfmpeg(['-v', 'error', '-y', ...raw, ...code, video], async write => {
    for (let frame = 0; frame < FRAMES; frame++) {
      const layers = [{ input: always, left: 0, top: 0 }]
      // The way still to go: 160 at frame 24, 40 at frame 30 and 0 from frame 36.
      const down = below(frame)
      if (frame >= FIRST && frame < GONE) {
        // A layer may not be larger than the picture it is laid on. What would fall below the
        // frame is cut off first: at 160 down, 380 rows are left.
        const shown = await sharp(letters)
          .extract({ left: 0, top: 0, width: 960, height: 540 - down })
          .toBuffer()
        layers.push({ input: shown, left: 0, top: down })
      }
      const picture = sharp(scene, { raw: { width: 1060, height: 540, channels: 3 } })
        .extract({ left: Math.floor(frame / 2), top: 0, ...size })
        .composite(layers)
      // Laying pictures over each other can bring in an alpha channel, while rgb24 takes three
      // bytes for each pixel. Each write is awaited, so the frames stay in order.
      await write(await picture.removeAlpha().raw().toBuffer())
    }
  })
}

test('a title is measured so well that the first draft covers it', async () => {
  const canvas = { ...size, fps: 30 }
  const { dir: effect } = newEffect(dir, 'Harbour', { kind: 'new' }, '', canvas)
  const asked = { dir: effect, video, filesDir: 'fonts', title: 'Harbour Lights!', names: 'en' as const }
  // The same frames as in the drawing, in seconds: 0.8 to 2.8.
  const spans = [{ from: FIRST / 30, to: GONE / 30 }]
  const answer = await material({ ...asked, spans, out: join(dir, 'study') })

  // Compression moves the drawn #FFD21E a little. The drawn curve at f29.5, halfway from f24 to
  // f35, is at 1 - (6.5 / 12)², about 71%.
  expect(answer.report).toContain(
    '#FED01D，变得最多的是上边：f24–f35 在动，动到一半时走了 71%，先快后慢（ease-out）',
  )
  expect(answer.report).toContain(
    'DMSerifDisplay-Regular（已放进项目，token 是 $font-dmserifdisplay-regular）',
  )
  // The script reports the caption in every picture, but it was there before the title and is no
  // part of the effect.
  expect(answer.report).not.toContain('Channel Six')
  expect(answer.images.filter(({ still }) => still).length).toBeGreaterThan(2)

  const read = () => JSON.parse(readFileSync(join(effect, 'template.json'), 'utf8')) as EffectTemplate
  const template = read()
  const [key, { styles }] = Object.entries(template.parts)[0]!
  // closeTo allows half of 10 to the power of minus its digits, so these digits make the allowed
  // difference exactly room.
  const near = (value: number, room: number) => expect.closeTo(value, -Math.log10(2 * room))
  expect(styles).toMatchObject({
    'font-family': '$font-dmserifdisplay-regular',
    'font-size': near(84, 0.8),
    'letter-spacing': near(0.02, 0.002),
    x: near(480, 1),
    baseline: near(265, 1),
    'line-pitch': near(90, 1),
  })
  const content = JSON.parse(readFileSync(join(effect, 'content.json'), 'utf8'))
  // The empty object accepts any second line, but there must be two. The id comes from the title
  // without its exclamation mark.
  expect(content.cues).toMatchObject([
    { id: 'harbour-lights_1', start: 0.8, lines: [{ text: 'Harbour Lights', color: '$color-yellow' }, {}] },
  ])

  // An agent needs no more than this to draw it.
  writeFileSync(
    join(effect, 'src/Effect.tsx'),
    `import { baseline, TextLine } from './kit'
    import { type Cue, part } from './spec'
    const p = part('${key}')
    export const Effect = ({ cue }: { cue: Cue }) => (
      <svg width="960" height="540">
        {cue.lines!.map((line, i, { length }) => <TextLine key={i} p={p} line={line} y={baseline(p, i, length)} />)}
      </svg>
    )`,
  )
  // Stills are counted from the start of the cue: frame 60 of the video is frame 36 of the cue.
  const draw = async (frame: number) =>
    (await renderStills(effect, 0, [frame - FIRST], join(dir, 'stills'))).get(frame - FIRST)!
  const stills = new Map([[60, await draw(60)]])
  const compared = await compareFrames(video, stills, join(dir, 'compared'), ['#FED01D', '#FFFEFF'])
  expect(compared.report).toContain('1 帧里 1 帧量到的都差不到 5 像素')

  // Studied again it stays as its maker left it, and a line that is too wide is drawn smaller.
  const narrow = { ...template, parts: { [key]: { styles: { ...styles, 'max-width': 300 } } } }
  // The template has a part now, so the second study must not fill it in. Only the narrower
  // max-width differs from the first draft.
  writeFileSync(join(effect, 'template.json'), JSON.stringify(narrow))
  await material({ ...asked, filesDir: null, spans, out: join(dir, 'again') })
  expect(read()).toEqual(narrow)
  const { data, info } = await sharp(await draw(60))
    .raw()
    .toBuffer({ resolveWithObject: true })
  // With -1 digits the width may be off by less than 5 pixels.
  expect(visibleBox(data, info.width, info.height, 16)!.width).toBeCloseTo(300, -1)
})
