/*
 * Turns the key frames' words into the text part of the report. `recognizeFrames` comes first: it
 * saves the frames as pictures and has the system read them. `textSection` takes that result, has
 * the words matched to fonts, copies the fonts into the effect if a folder was given, and lays it
 * all out as font lines and a table. Failing to read the words yields an empty section, but
 * failing to bring in a font is an error.
 */
import { copyFile, mkdir, readFile, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import sharp from 'sharp'
import type { EffectTemplate } from '../../../../shared/effectFormat'
import { writeJson } from '../../base/jsonFiles'
import { faceBytes } from '../../media/fontFile'
import { type OcrLine, recognize } from '../osHosts'
import type { FontCandidate } from '../text/fontCandidates'
import { type ReadFrame, type ReadTextLine, readText, type TextReading, variation } from '../text/readText'
import type { MotionChange, MotionRegion } from '../video/motion'
import type { RgbFrame, Size } from '../video/readFrames'
import type { KitVideoInfo } from '../video/videoInfo'
import { overlaps } from './chooseFrames'

export type TextFindings = {
  /** The report's lines; none when no text was read. */
  lines: string[]
  /**
   * Null both when reading failed and when it found no lines.
   */
  read: TextReading | null
  /** The font tokens that the template got. */
  token: Map<FontCandidate, string>
}

type Pictures = {
  outDir: string
  info: KitVideoInfo
  keyFrames: readonly number[]
  pictures: ReadonlyMap<number, RgbFrame>
  changes: readonly MotionChange[]
}
/** What the system's text recognition reads in each of the frames. */
export type RecognizedFrames = { frames: ReadFrame[]; read: OcrLine[][] }
type Asked = {
  info: KitVideoInfo
  before: number | null
  dir: string | null
  region: MotionRegion | null
}

/**
 * From this overlap on, a font is reported as the very one; below it, only as the most alike.
 */
const CERTAIN = 0.92

export async function textSection(
  recognized: RecognizedFrames | null,
  { info, before, dir, region }: Asked,
): Promise<TextFindings> {
  const frames = recognized?.frames ?? []
  const reading = readText({ frames, before, info, region }, async () => recognized?.read ?? null)
  const read = await reading.catch(() => null) // the study is worth having without words
  if (!read || read.lines.length === 0) return { lines: [], read: null, token: new Map() }
  // Without a folder the map stays empty, and `fontLines` names each font's own file instead of a
  // token.
  const token = dir && read.fonts.length > 0 ? await addFonts(dir, read.fonts) : new Map()
  const title = '## 文字：认出的字和字体（本机算的，直接用，不用再找字体、调字宽）'
  const advice =
    '同一块字的几行，字号和字距取差不多的同一个值就行。字号按字的高度对上，字距按整行宽度对上（字偶间距 kerning 开着）。没认出的行自己看图。'
  const lines = ['', title, '', ...fontLines(read, token), '', ...tableOf(read.lines), '', advice]
  return { lines, read, token }
}

/** Null where no texts can be read. */
export async function recognizeFrames(asked: Pictures): Promise<RecognizedFrames | null> {
  const { outDir, info, keyFrames, pictures, changes } = asked
  const folder = join(outDir, '认字')
  await mkdir(folder, { recursive: true })
  // Two frames on either side must be free of change, since letters still fading or moving are a
  // poor measure for fonts.
  const isCalm = (frame: number) => !changes.some(change => overlaps(change, frame - 2, frame + 2))
  const writing = keyFrames.map(async frame => {
    const buf = pictures.get(frame)!
    return { frame, buf, calm: isCalm(frame), file: await writePng(buf, info, join(folder, `${frame}.png`)) }
  })
  const frames = await Promise.all(writing)
  // The answers are matched to the frames by their place in the list, so both must keep the same
  // order.
  const read = await recognize(frames.map(({ file }) => file))
  return read && { frames, read }
}

/**
 * Expects three bytes a pixel, without alpha. The light compression trades file size for speed.
 */
export async function writePng(frame: RgbFrame, { width, height }: Size, file: string): Promise<string> {
  await sharp(frame, { raw: { width, height, channels: 3 } })
    .png({ compressionLevel: 1 })
    .toFile(file)
  return file
}

/** Brings the fonts into the effect and names them in its template. */
async function addFonts(dir: string, fonts: FontCandidate[]): Promise<TextFindings['token']> {
  const path = join(dir, 'template.json')
  const template = JSON.parse(await readFile(path, 'utf8')) as EffectTemplate
  const token: TextFindings['token'] = new Map()
  await mkdir(join(dir, 'public', 'fonts'), { recursive: true })
  for (const font of fonts) {
    // A font with a `face` is one of several in its file, so its bytes are taken out. Any other
    // file is copied whole under its own name.
    const bytes = font.face === undefined ? null : faceBytes(await readFile(font.file), font.face)
    // OpenType fonts with CFF outlines begin with these four letters.
    const ending = bytes?.toString('latin1', 0, 4) === 'OTTO' ? 'otf' : 'ttf'
    const file = `fonts/${bytes ? `${font.name}.${ending}` : basename(font.file)}`
    // A font that the template already has keeps its token and is not copied again, so another run
    // adds nothing twice.
    const known = Object.entries(template.tokens).find(([, one]) => one.file === file)
    // "My Font (Bold)" becomes my-font-bold. A name wholly in Chinese leaves nothing, and the
    // token is then numbered, as in font-1.
    const word = font.name
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '')
    const key = known?.[0] ?? `font-${word || token.size + 1}`
    token.set(font, key)
    if (known) continue
    const copy = join(dir, 'public', file)
    await (bytes ? writeFile(copy, bytes) : copyFile(font.file, copy))
    template.tokens[key] = { name: font.name, value: font.name, file }
  }
  // Written after all the copies, so a copy that fails leaves the template as it was.
  writeJson(path, template)
  return token
}

function fontLines({ fonts, lines }: TextReading, token: TextFindings['token']): string[] {
  return fonts.map(font => {
    // Matched by identity. Each font must belong to at least one line, as the best score and the
    // variation settings are taken from these.
    const own = lines.filter(line => line.font?.candidate === font)
    const best = Math.max(...own.map(({ score }) => score))
    const key = token.get(font)
    const where = key ? `（已放进项目，token 是 $${key}）` : `（${font.file}）`
    const certain = best >= CERTAIN ? '就是它' : '最像的，不一定是同一个'
    const settings = variation(own[0]!)
    const varied = settings ? `；可变字体，写 font-variation-settings: ${settings}，font-weight 不写` : ''
    return `- 字体 ${font.name}${where}：和原片重合 ${Math.round(best * 100)}%，${certain}${varied}。`
  })
}

/**
 * Ten columns: five that each line has and five about its font. Rows and the divider in `tableOf`
 * must keep to that number.
 */
const HEAD = '| 帧 | 文字 | 颜色 | 字形外框 | 中心 x | 字体 | 字号 px | letter-spacing em | 基线 y | 重合 |'

function tableOf(lines: ReadTextLine[]): string[] {
  const rows = lines.map(({ frame, text, color, x, y, w, h, font, score }) => {
    const fixed = (value: number, places: number) => value.toFixed(places)
    const fit = font
      ? [
          ...[font.candidate.name, fixed(font.size, 1), fixed(font.spacing, 4), fixed(font.baseline, 1)],
          `${Math.round(score * 100)}%`,
        ]
      : ['没认出', '', '', '', '']
    // Both ends are pixels inside the box: x 60 with width 252 gives x60-311.
    const box = `x${x}-${x + w - 1} y${y}-${y + h - 1}`
    // The font's own centre if there is one, otherwise the middle of the box: 60 + 251 / 2 =
    // 185.5.
    const center = Math.round((font?.center ?? x + (w - 1) / 2) * 10) / 10
    // A bar within the text would split its cell in two.
    const cells = [`f${frame}`, text.replaceAll('|', '/'), color, box, center, ...fit]
    return `| ${cells.join(' | ')} |`
  })
  return [HEAD, `| ${Array(10).fill('---').join(' | ')} |`, ...rows]
}
