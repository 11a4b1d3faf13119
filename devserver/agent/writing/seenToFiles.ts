// Puts what was seen of a style into the files of an effect.

import type { ElementKind } from '../../../shared/effectFormat'
import type { JsonRecord } from '../../../shared/narrow'
import type { Language } from '../../../shared/vocabulary'
import type { Idle, Move } from '../seeing/motion/fitMotion'
import { type LetterFeatures, letterSource, MOTION, stickerSource } from './effectSource'

/**
 * Only the family and the file go into a font token. Weight and slant are written beside the
 * reference, so one token can serve several weights.
 */
type Font = { family: string; file?: string; weight: number; italic: boolean }
/** What a line has of its own, in a piece of writing that is not all alike. */
export type OwnLook = {
  color?: string
  font?: Font
  /** The colours of its words, when they have several. */
  inks?: string[]
}
/**
 * Colours and fonts are swapped for token references in ownLooks; the remaining fields reach
 * content.json with the values given here, unrounded.
 */
export type SeenLine = OwnLook & { text: string; size?: number; x?: number; y?: number; at?: number[] }
export type SeenCue = { start: number; end: number; lines: SeenLine[]; x?: number; y?: number }
/**
 * The part that letters and stickers share, and what filesOf works from. Its lines are plain
 * objects because letterFiles hands over lines whose colours and fonts have already become
 * references such as "$ink-2".
 */
type Seen = {
  name: string
  summary: string
  kind: ElementKind
  canvas: { width: number; height: number; fps: number }
  enter: Move
  leave: Move
  idle: Idle | null
  cues: (Omit<SeenCue, 'lines'> & { lines: object[] })[]
}
/** Room around the letters. */
type Box = { color: string; left: number; right: number; above: number; below: number; round: number }
export type SeenLetters = Omit<Seen, 'cues'> & {
  cues: SeenCue[]
  font: Font
  size: number
  spacing: number
  wordSpacing: number
  /** Whether its letters stand as close as the font wishes. */
  isKerned: boolean
  /**
   * Two equal strings mean one flat colour and two different ones a gradient. They are compared as
   * text, so the same colour in another spelling counts as a gradient.
   */
  colors: [string, string]
  edge: { color: string; width: number } | null
  shadow: { color: string; x: number; y: number; blur: number } | null
  plate: Box | null
  /** The colour of spoken words, and whether they keep it. */
  highlight: { color: string; stays: boolean } | null
  /** The box around the word that is spoken. */
  wordBox: Box | null
  /**
   * With 'all' there is just one piece, so letterFiles leaves the time between pieces out of the
   * enter styles.
   */
  by: 'all' | 'line' | 'word' | 'letter'
  /** Seconds between two pieces. */
  every: number
  x: number
  /** The middle of the lines. */
  y: number
  align: 'center' | 'left'
  lineHeight: number
  /**
   * In radians, as the turns in moves and idles are; degrees() converts it on the way into the
   * styles.
   */
  turn: number
  width: number
}
export type SeenSticker = Seen & {
  picture: { file: string; x: number; y: number; width: number; height: number; turn: number }
}
/**
 * The keys of `files` are relative paths. `class` is the same name that the template's one effect
 * and the cues carry.
 */
export type EffectFiles = { class: string; files: Record<string, string> }

const words = {
  en: {
    parts: {
      text: 'Text',
      picture: 'Picture',
      edge: 'Outline',
      shadow: 'Shadow',
      plate: 'Plate',
      highlight: 'Spoken word',
      spoken: 'Box around the spoken word',
      enter: 'How it comes',
      leave: 'How it goes',
      idle: 'While it is there',
    },
    tokens: {
      font: 'Font',
      ink: 'Letters',
      below: 'Letters below',
      edge: 'Outline',
      plate: 'Plate',
      glow: 'Spoken',
      spoken: 'Box',
    },
    properties: {
      'font-family': 'Font',
      'font-weight': 'Weight',
      'font-style': 'Slant',
      'font-size': 'Size',
      color: 'Color',
      'color-below': 'Color below',
      'letter-spacing': 'Letter spacing',
      'word-spacing': 'Word spacing',
      'line-height': 'Line height',
      align: 'Alignment',
      x: 'Across',
      y: 'Down',
      width: 'Width',
      height: 'Height',
      turn: 'Turn',
      file: 'Picture',
      blur: 'Softness',
      left: 'Room on the left',
      right: 'Room on the right',
      above: 'Room above',
      below: 'Room below',
      'border-radius': 'Round corners',
      background: 'Color',
      seconds: 'Time',
      fade: 'Time to fade',
      scale: 'Size',
      ease: 'Ease',
      swing: 'Swing',
      every: 'Time between',
      begin: 'Begins at',
    },
  },
  zh: {
    parts: {
      text: '文字',
      picture: '图片',
      edge: '描边',
      shadow: '阴影',
      plate: '底板',
      highlight: '正在说的词',
      spoken: '正在说的词的底框',
      enter: '出现',
      leave: '离开',
      idle: '停留时',
    },
    tokens: {
      font: '字体',
      ink: '文字颜色',
      below: '文字下部颜色',
      edge: '描边颜色',
      plate: '底板颜色',
      glow: '高亮颜色',
      spoken: '底框颜色',
    },
    properties: {
      'font-family': '字体',
      'font-weight': '粗细',
      'font-style': '倾斜',
      'font-size': '大小',
      color: '颜色',
      'color-below': '下部颜色',
      'letter-spacing': '字距',
      'word-spacing': '词距',
      'line-height': '行高',
      align: '对齐',
      x: '横向位置',
      y: '纵向位置',
      width: '宽度',
      height: '高度',
      turn: '旋转',
      file: '图片',
      blur: '模糊',
      left: '左侧留白',
      right: '右侧留白',
      above: '上方留白',
      below: '下方留白',
      'border-radius': '圆角',
      background: '颜色',
      seconds: '时长',
      fade: '淡入淡出时长',
      scale: '缩放',
      ease: '缓动',
      swing: '回弹',
      every: '间隔',
      begin: '起点',
    },
  },
} satisfies Record<Language, Record<string, Record<string, string>>>

/**
 * A property that is not listed, such as scale or line-height, gets no unit in the template.
 * Spacing is in em, so it grows and shrinks with the font size.
 */
const units: Record<string, string> = {
  ...Object.fromEntries(
    [
      'font-size',
      'x',
      'y',
      'width',
      'height',
      'blur',
      'left',
      'right',
      'above',
      'below',
      'border-radius',
    ].map(name => [name, 'px']),
  ),
  ...Object.fromEntries(['seconds', 'fade', 'every'].map(name => [name, 's'])),
  'letter-spacing': 'em',
  'word-spacing': 'em',
  turn: '°',
}

/**
 * Halves go up, towards positive infinity: 1.25 becomes 1.3, but -1.25 becomes -1.2.
 */
export const rounded = (value: number, places = 1) => Math.round(value * 10 ** places) / 10 ** places
/**
 * Works to a tenth of a degree: 0.01 radians is 0.573 degrees and becomes 0.6.
 */
const degrees = (radians: number) => rounded((radians * 180) / Math.PI)
/** Sizes below a tenth of a pixel and parts of a second below a frame are noise. */
const calm = (value: number, least: number) => (Math.abs(value) < least ? 0 : value)

/**
 * Small shifts are dropped before rounding, otherwise a measured 1.4 px would round to 1 and leave
 * a visible nudge. So x of 1.4 becomes 0 while 1.6 becomes 2, and a turn of 0.01 radians, 0.6
 * degrees, becomes 0.
 */
const moveStyles = (move: Move) => ({
  seconds: rounded(move.seconds, 2),
  scale: rounded(move.scale, 2),
  x: rounded(calm(move.x, 1.5), 0),
  y: rounded(calm(move.y, 1.5), 0),
  turn: rounded(calm(degrees(move.turn), 0.7)),
  fade: rounded(move.fadeSeconds, 2),
  ease: move.ease,
  swing: rounded(move.swing, 2),
})

/**
 * Gives a record to be spread into the styles, so that without an idle no such part exists at all.
 * Unlike in moveStyles, small values are not calmed to zero, and scale keeps three places: 1.004
 * stays 1.004 instead of becoming 1.
 */
const idleParts = (idle: Idle | null): Record<string, JsonRecord> =>
  idle
    ? {
        idle: {
          seconds: rounded(idle.seconds, 2),
          x: rounded(idle.x),
          y: rounded(idle.y),
          scale: rounded(idle.scale, 3),
          turn: degrees(idle.turn),
          begin: rounded(idle.begin, 2),
        },
      }
    : {}

/**
 * The kind alone decides the class, so letters of the kind 'other' are a 'sticker' too.
 */
const classOf = (kind: ElementKind) => ({ regular: 'caption', flower: 'title', other: 'sticker' })[kind]

type Styles = Record<string, JsonRecord>
type Tokens = Record<string, { name?: string; value: string; file?: string }>

/**
 * Both kinds of effect end here. The template takes its parts, properties and tokens from what the
 * caller passes, so a style added in letterFiles or stickerFiles appears in the template without a
 * change here; only its label and unit need an entry in the tables above.
 */
function filesOf(
  seen: Seen,
  names: Language,
  tokens: Tokens,
  styles: Styles,
  sources: Record<string, string>,
): EffectFiles {
  const cls = classOf(seen.kind)
  const said = words[names]
  // Each property is described once, however many parts use it: the text and the outline both have
  // a color, which gives one entry. Properties that no part has are left out.
  const used = [...new Set(Object.values(styles).flatMap(Object.keys))]
  // A key without a label is shown as it is, so a missing translation does not break the template.
  const nameOf = (table: Record<string, string>, key: string) => table[key] ?? key
  // A token's own fields are spread after the looked-up name and win over it. That is how "ink-2"
  // keeps the numbered name from ownLooks, while "ink" gets its name from the table.
  const template = {
    schema: 1,
    name: seen.name,
    summary: seen.summary,
    canvas: seen.canvas,
    tokens: Object.fromEntries(
      Object.entries(tokens).map(([key, token]) => [key, { name: nameOf(said.tokens, key), ...token }]),
    ),
    parts: Object.fromEntries(
      Object.entries(styles).map(([key, own]) => [key, { name: nameOf(said.parts, key), styles: own }]),
    ),
    properties: Object.fromEntries(
      used.map(key => [key, { name: nameOf(said.properties, key), ...(units[key] && { unit: units[key] }) }]),
    ),
    effects: [{ class: cls, name: seen.name, kind: seen.kind, parts: Object.keys(styles) }],
  }
  // Ids count from 1 in the order of the cues, so the second cue of a caption is "caption_2". They
  // depend on position: leaving out a cue renumbers those after it.
  const cues = seen.cues.map((cue, index) => ({ id: `${cls}_${index + 1}`, class: cls, ...cue }))
  const json = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`
  return {
    class: cls,
    files: {
      'template.json': json(template),
      'content.json': json({ cues }),
      // In place of the helpers that the measuring kit leaves there.
      'src/kit.tsx': MOTION,
      ...sources,
    },
  }
}

/**
 * Decides per feature whether a token, a part and a piece of source exist. The three are built
 * from the same null checks and have to stay in step: a "$edge" in the styles needs the token
 * `edge`, and the source is told by hasEdge that the part is there.
 */
export function letterFiles(seen: SeenLetters, names: Language): EffectFiles {
  const { font, colors, edge, plate, shadow, highlight, wordBox, enter, by } = seen
  const isGradient = colors[0] !== colors[1]
  // Its tokens and its cues belong together. The cues refer to those tokens by name, so both must
  // go into the files.
  const own = ownLooks(seen.cues, colors[0], words[names].tokens)
  // Spreading null adds nothing, so a feature that was not seen leaves no token behind. The shadow
  // has none either: its colour stands directly in its styles.
  const tokens: Tokens = {
    font: { value: font.family, ...(font.file && { file: font.file }) },
    ink: { value: colors[0] },
    ...(isGradient && { below: { value: colors[1] } }),
    ...(edge && { edge: { value: edge.color } }),
    ...(plate && { plate: { value: plate.color } }),
    ...(highlight && { glow: { value: highlight.color } }),
    ...(wordBox && { spoken: { value: wordBox.color } }),
    ...own.tokens,
  }
  // The order of the keys is also the order in which the template's effect lists its parts.
  // Spacing that is almost nothing becomes exactly 0: 0.0012 em does, 0.002 em stays.
  const styles: Styles = {
    text: {
      'font-family': '$font',
      'font-weight': font.weight,
      'font-style': font.italic ? 'italic' : 'normal',
      'font-size': rounded(seen.size),
      color: '$ink',
      ...(isGradient && { 'color-below': '$below' }),
      'letter-spacing': rounded(calm(seen.spacing, 0.0015), 4),
      'word-spacing': rounded(calm(seen.wordSpacing, 0.01), 3),
      'line-height': rounded(seen.lineHeight, 3),
      align: seen.align,
      x: rounded(seen.x),
      y: rounded(seen.y),
      width: rounded(seen.width, 0),
      turn: degrees(seen.turn),
    },
    ...(edge && { edge: { color: '$edge', width: rounded(edge.width) } }),
    ...(shadow && {
      shadow: { color: shadow.color, x: shadow.x, y: shadow.y, blur: shadow.blur },
    }),
    ...(plate && { plate: boxStyles(plate, '$plate') }),
    ...(wordBox && { spoken: boxStyles(wordBox, '$spoken') }),
    ...(highlight && { highlight: { color: '$glow' } }),
    enter: { ...moveStyles(enter), ...(by !== 'all' && { every: rounded(seen.every, 3) }) },
    leave: moveStyles(seen.leave),
    ...idleParts(seen.idle),
  }
  // One line with a list of word colours anywhere is enough for hasWordInks, as a single source
  // draws all the cues.
  const features: LetterFeatures = {
    by,
    isGradient,
    isIdle: seen.idle !== null,
    hasEdge: edge !== null,
    hasPlate: plate !== null,
    hasShadow: shadow !== null,
    highlight: highlight && (highlight.stays ? 'stays' : 'passes'),
    hasWordBox: wordBox !== null,
    isKerned: seen.isKerned,
    hasWordInks: seen.cues.some(({ lines }) => lines.some(({ inks }) => inks)),
  }
  const sources = { 'src/Effect.tsx': letterSource(features) }
  return filesOf({ ...seen, cues: own.cues }, names, tokens, styles, sources)
}

/**
 * The background comes in separately because it is a token reference; the box's own colour becomes
 * the value of that token.
 */
const boxStyles = ({ left, right, above, below, round }: Box, background: string): JsonRecord => ({
  background,
  left: rounded(left),
  right: rounded(right),
  above: rounded(above),
  below: rounded(below),
  'border-radius': rounded(round, 0),
})

/** Colours and fonts that only some lines have become tokens too, so that people can change them in one place. */
function ownLooks(cues: readonly SeenCue[], main: string, names: Record<'ink' | 'font', string>) {
  const tokens: Tokens = {}
  // Gives the reference for a value, reusing the token of its kind that already holds it. Numbers
  // start at 2, since the main colour or font counts as the first. Line colours of #f00, #0f0 and
  // #f00 again give $ink-2, $ink-3 and $ink-2.
  const tokenOf = (kind: 'ink' | 'font', token: Tokens[string]): string => {
    const own = Object.keys(tokens).filter(key => key.startsWith(kind))
    const known = own.find(key => tokens[key]!.value === token.value)
    const key = known ?? `${kind}-${own.length + 2}`
    // The number is cut from the key, so "ink-2" is called "Letters 2" in English.
    tokens[key] = { name: `${names[kind]} ${key.slice(kind.length + 1)}`, ...token }
    return `$${key}`
  }
  // Word colours keep their order and number, and those equal to the main colour point at $ink, so
  // that they follow when it is changed. A line's font leaves its weight and slant on the line:
  // the same family in 400 and 700 shares one token.
  const stored = cues.map(cue => ({
    ...cue,
    lines: cue.lines.map(({ color, font, inks, ...line }) => ({
      ...line,
      ...(inks && { inks: inks.map(value => (value === main ? '$ink' : tokenOf('ink', { value }))) }),
      ...(color && { color: tokenOf('ink', { value: color }) }),
      ...(font && {
        font: tokenOf('font', { value: font.family, ...(font.file && { file: font.file }) }),
        weight: font.weight,
        slant: font.italic ? 'italic' : 'normal',
      }),
    })),
  }))
  return { tokens, cues: stored }
}

/**
 * A sticker has no tokens, and its cues go through as they are. The picture becomes a part with
 * the numbers rounded to a tenth.
 */
export function stickerFiles(seen: SeenSticker, names: Language): EffectFiles {
  const { file, turn, ...place } = seen.picture
  // What remains in `place` is rounded as a number, so a picture field that is not a number has to
  // be taken out here, as `file` is.
  const styles: Styles = {
    picture: {
      file,
      ...Object.fromEntries(Object.entries(place).map(([key, value]) => [key, rounded(value)])),
      turn: degrees(turn),
    },
    enter: moveStyles(seen.enter),
    leave: moveStyles(seen.leave),
    ...idleParts(seen.idle),
  }
  return filesOf(seen, names, {}, styles, { 'src/Effect.tsx': stickerSource({ isIdle: seen.idle !== null }) })
}

/** Whether anything in the effect moves. */
export const isStill = ({ enter, leave, idle }: Pick<Seen, 'enter' | 'leave' | 'idle'>) =>
  idle === null && [enter, leave].every(move => move.seconds === 0 && move.fadeSeconds === 0)
