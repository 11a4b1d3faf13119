// The sources of made effects. They are written for the people who open them: every number that somebody may want to
// change stands in template.json under a name.

import { type EaseName, easeSources } from './eases'

/**
 * Turns the ease texts into the lines of the table inside MOTION, so an effect calculates with the
 * same texts that `allEases` tries out. MOTION is put together as the module loads, so this has to
 * stand above it.
 */
const eases = (Object.keys(easeSources) as EaseName[])
  .map(name => {
    const source = easeSources[name]
    // Each entry is a function that returns the ease, so `poseOf` can call all of them with a
    // swing; those written with `()` ignore it. `back` becomes `'back': swing =>
    // Easing.out(Easing.back(swing)),` and `linear` becomes `'linear': () => Easing.linear,`. The
    // quotes are needed because names like `out-cubic` have a hyphen.
    return `  '${name}': ${source.includes('swing') ? 'swing' : '()'} => ${source},`
  })
  .join('\n')

/** How things come, go, and move while they are there. */
export const MOTION = `import { Easing } from 'remotion'
import { part } from './spec'

/** Seconds since the cue began, and until it ends. */
export type Time = { since: number; left: number }
export type Pose = { x: number; y: number; scale: number; turn: number; opacity: number }

const eases: Record<string, (swing: number) => (t: number) => number> = {
${eases}
}

/** What is still to go of the way in, or already gone of the way out. */
export function poseOf(name: 'enter' | 'leave', seconds: number): Pose {
  const move = part(name)
  const share = (length: number) => (length > 0 ? Math.min(1, Math.max(0, seconds / length)) : seconds >= 0 ? 1 : 0)
  const away = 1 - eases[move('ease')]!(move('swing'))(share(move('seconds')))
  return {
    x: move('x') * away,
    y: move('y') * away,
    scale: Math.max(0, 1 + (move('scale') - 1) * away),
    turn: move('turn') * away,
    opacity: seconds < 0 ? 0 : share(move('fade')),
  }
}

/** The small movement of something at rest. */
export function idlePose(since: number): Pose {
  const idle = part('idle')
  const wave = Math.sin((since / idle('seconds') + idle('begin')) * 2 * Math.PI)
  return {
    x: idle('x') * wave,
    y: idle('y') * wave,
    scale: 1 + idle('scale') * wave,
    turn: idle('turn') * wave,
    opacity: 1,
  }
}

export const together = (...poses: Pose[]): Pose => ({
  x: poses.reduce((sum, pose) => sum + pose.x, 0),
  y: poses.reduce((sum, pose) => sum + pose.y, 0),
  scale: poses.reduce((product, pose) => product * pose.scale, 1),
  turn: poses.reduce((sum, pose) => sum + pose.turn, 0),
  opacity: poses.reduce((product, pose) => product * pose.opacity, 1),
})
`

/**
 * Returns the source of an effect that shows one picture. What stands behind a plain `${` is
 * filled in here; an escaped one stays in the text for the effect to work out. Entering is timed
 * from the start and leaving by the seconds that remain: at frame 75 of 90 with 30 fps, 0.5
 * seconds are left, so a linear way out of 1 second is half gone. A place on the cue goes before
 * the one in the template.
 */
export const stickerSource = ({
  isIdle,
}: {
  /**
   * Switches the import of `idlePose` and its use in `together` at once; one without the other
   * would leave a missing or an idle import.
   */
  isIdle: boolean
}) => `import { Img, staticFile, useCurrentFrame, useVideoConfig } from 'remotion'
import { ${isIdle ? 'idlePose, ' : ''}poseOf, together } from './kit'
import { type Cue, part } from './spec'

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames } = useVideoConfig()
  const since = frame / fps
  const picture = part('picture')
  const pose = together(
    poseOf('enter', since),
    poseOf('leave', (durationInFrames - frame) / fps),${isIdle ? '\n    idlePose(since),' : ''}
  )
  const [width, height] = [picture('width'), picture('height')]

  return (
    <Img
      src={staticFile(picture('file'))}
      style={{
        position: 'absolute',
        left: (cue.x ?? picture('x')) - width / 2,
        top: (cue.y ?? picture('y')) - height / 2,
        width,
        height,
        opacity: pose.opacity,
        transform: \`translate(\${pose.x}px, \${pose.y}px) rotate(\${picture('turn') + pose.turn}deg) scale(\${pose.scale})\`,
      }}
    />
  )
}
`

/**
 * Decides which parts of the source are written at all. The numbers and colours of those parts are
 * not here: the effect reads them from its template through `part`, so a feature that is switched
 * on needs its part there.
 */
export type LetterFeatures = {
  isIdle: boolean
  /**
   * The letters are then drawn twice, the outline first so that the fill covers its inner half.
   * That is why the stroke is twice the edge's width: 3 gives a stroke of 6, of which 3 show
   * outside the letter.
   */
  hasEdge: boolean
  /**
   * The plate reaches from the leftmost to the rightmost line and from the highest top to the
   * lowest baseline, plus its margins. When pieces come one by one, it takes only the opacity of
   * the way in and does not move with them.
   */
  hasPlate: boolean
  /**
   * The filter lies on the group around everything, so plate, word box and letters cast one shadow
   * together.
   */
  hasShadow: boolean
  /**
   * Each line gets a gradient of its own, found by the line's index. It is measured in the
   * drawing's units, so all pieces of a line shade between the same heights, whatever the size of
   * each piece.
   */
  isGradient: boolean
  /** Words that light up when they are spoken. */
  highlight: 'stays' | 'passes' | null
  /** A box goes from word to word as they are spoken. */
  hasWordBox: boolean
  /** Words of one line in several colours. */
  hasWordInks: boolean
  /**
   * Without kerning, it is switched off both for the canvas that measures and for the letters that
   * are drawn. If only one of them changed, pieces would stand beside the places measured for
   * them.
   */
  isKerned: boolean
  /**
   * With 'all', the way in moves the whole group. With the others, each piece has its own way in,
   * and the group only leaves, idles and turns.
   */
  by: 'all' | 'line' | 'word' | 'letter'
}

/**
 * Returns the source of an effect that draws lines of text as SVG. The effect measures each line
 * on a canvas, shrinks it to the template's width and spreads the lines around the middle. A line
 * wished at 80 that measures 1200 where 900 are allowed is set at 80 * 0.75 = 60. Three such lines
 * at a line height of 1.2 stand at -72, 0 and 72 from the middle, each with its baseline 0.36 * 60
 * = 21.6 lower.
 */
export function letterSource(has: LetterFeatures): string {
  // Adds `at` and `next` to what `paint` takes and to what it is called with; these places have to
  // change together. While a word is lit, the highlight colour goes before the gradient or the
  // line's ink.
  const isLit = has.highlight !== null
  // A highlight or a word box needs the moment of each word, so the text is cut up even when it
  // comes all at once. Such pieces have no pose of their own.
  const inPieces = has.by !== 'all' || isLit || has.hasWordBox
  const when = (condition: boolean, text: string) => (condition ? text : '')
  // Yields code, not a value: with a gradient, the effect itself puts the line's index into
  // `url(#ink-…)`. The last call of `letters` therefore asks for `index` when there is a gradient.
  const fill = has.isGradient ? '`url(#ink-$' + '{index})`' : 'inkOf(line)'
  // Patterns as text for the source, so each doubled backslash arrives there as one. A letter is a
  // whole emoji, or one character that is no space together with its combining marks; `RGI_Emoji`
  // needs the `v` flag. Spaces make no piece but do take time, since letters are timed by
  // `match.index`: in "ab cd" with 0.05 for each, the c comes at 3 * 0.05 = 0.15 seconds. 'all'
  // cuts by words, for highlight and box.
  const pieces = { letter: '/\\p{RGI_Emoji}|\\S\\p{M}*/gv', line: '/.+/g', word: '/\\S+/g', all: '/\\S+/g' }[
    has.by
  ]
  // The drawn style has to agree with `widthOf`, which measures at 100 px and scales: a spacing of
  // 0.05em is 5 px there and 3 px at size 60. A line's own weight and slant go before the
  // template's in both. `pre` keeps the spaces that were measured from falling together.
  const lettering = `fontFamily: familyOf(line),
    fontSize: line.size,
    fontWeight: line.weight ?? text('font-weight'),
    fontStyle: line.slant ?? text('font-style'),
    letterSpacing: \`\${text('letter-spacing')}em\`,
    wordSpacing: \`\${text('word-spacing')}em\`,
    whiteSpace: 'pre' as const,
    // Else some computers round how far letters stand apart.
    textRendering: 'geometricPrecision' as const,${when(!has.isKerned, "\n    fontKerning: 'none' as const,")}`

  // A piece starts at the cue's own `at` if there is one. Otherwise `first` counts the pieces of
  // earlier lines, so the second line goes on where the first ended: after a line of three words
  // at 0.2 each, its first word starts at 0.6. With 'all', the words share the cue's length: 6
  // words in 3 seconds get 0.5 each, so the fourth starts at 1.5. The word box waits for the next
  // piece across all lines, and the last piece keeps it to the end.
  return `import { useCurrentFrame, useVideoConfig } from 'remotion'
import { ${when(has.isIdle, 'idlePose, ')}type Pose, poseOf, together } from './kit'
import { type Cue, part, resolve } from './spec'

/** A line may have a look of its own. */
type Look = { color?: string; size?: number; font?: string; weight?: number; slant?: string${when(has.hasWordInks, '; inks?: string[]')} }
type Line = Look & { text: string; x?: number; y?: number${when(inPieces, '; at?: number[]')} }
type Placed = Line & { size: number; left: number; baseline: number; width: number }

const FALLBACK = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'
const pen = document.createElement('canvas').getContext('2d')!
pen.textRendering = 'geometricPrecision'

/** In degrees. Browsers set writing that is quite level on whole pixels, and what moves slowly would jump. */
const NEARLY_LEVEL = 0.03

const around = (pose: Pose, x: number, y: number) =>
  \`translate(\${x + pose.x} \${y + pose.y}) rotate(\${pose.turn || NEARLY_LEVEL}) scale(\${pose.scale}) translate(\${-x} \${-y})\`

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames, width, height } = useVideoConfig()
  const since = frame / fps
  const text = part('text')
  const familyOf = (line: Line) => \`"\${line.font ? resolve(line.font) : text('font-family')}", \${FALLBACK}\`
  const inkOf = (line: Line) => resolve(line.color) ?? text('color')

  const widthOf = (line: Line, size: number, words = line.text) => {
    pen.font = \`\${line.slant ?? text('font-style')} \${line.weight ?? text('font-weight')} 100px \${familyOf(line)}\`
    pen.letterSpacing = \`\${text('letter-spacing') * 100}px\`
    pen.wordSpacing = \`\${text('word-spacing') * 100}px\`
${when(!has.isKerned, "    pen.fontKerning = 'none'\n")}    return (pen.measureText(words).width * size) / 100
  }
  const rows: Line[] = cue.lines ?? []
  const middleX = cue.x ?? text('x')
  const middleY = cue.y ?? text('y')
  const lines = rows.map((line, index): Placed => {
    // Longer words than the first ones are set smaller, so that they stay on the picture.
    const wished = line.size ?? text('font-size')
    const size = wished * Math.min(1, text('width') / Math.max(1, widthOf(line, wished)))
    const lineWidth = widthOf(line, size)
    const x = line.x ?? middleX
    const y = line.y ?? middleY + (index - (rows.length - 1) / 2) * text('line-height') * size
    const left = text('align') === 'left' ? x : x - lineWidth / 2
    return { ...line, size, left, baseline: y + size * 0.36, width: lineWidth }
  })
  const centre = text('align') === 'left' ? middleX + Math.max(0, ...lines.map(line => line.width)) / 2 : middleX
  const pose = together(${when(has.by === 'all', "\n    poseOf('enter', since),")}
    poseOf('leave', (durationInFrames - frame) / fps),${when(has.isIdle, '\n    idlePose(since),')}
    { x: 0, y: 0, scale: 1, turn: text('turn'), opacity: 1 },
  )
  const lettering = (line: Placed) => ({
    ${lettering}
  })
${when(
  has.hasPlate,
  `
  const plate = part('plate')
  const [left, right] = [
    Math.min(...lines.map(line => line.left)) - plate('left'),
    Math.max(...lines.map(line => line.left + line.width)) + plate('right'),
  ]
  const [top, bottom] = [
    Math.min(...lines.map(line => line.baseline - line.size * 0.73)) - plate('above'),
    Math.max(...lines.map(line => line.baseline)) + plate('below'),
  ]
`,
)}${when(has.hasWordBox, "\n  const box = part('spoken')\n")}${when(
  inPieces,
  `
  const first = lines.map((_, index) =>
    lines.slice(0, index).reduce((count, line) => count + ${has.by === 'letter' ? 'line.text.length' : `(line.text.match(${pieces}) ?? []).length`}, 0),
  )
${when(
  has.by === 'all',
  `  // Words that nobody timed are spoken evenly.
  const share = durationInFrames / fps / Math.max(1, first.at(-1)! + (lines.at(-1)?.text.match(${pieces}) ?? []).length)
`,
)}  /** ${has.by === 'letter' ? 'The letters' : 'The words'} of a line, each where it stands and in its own moment. */
  const piecesOf = (line: Placed, index: number) =>
    [...line.text.matchAll(${pieces})].map((match, place) => {
      const left = line.left + widthOf(line, line.size, line.text.slice(0, match.index))
      const at = line.at?.[place] ?? (first[index]! + ${has.by === 'letter' ? 'match.index' : 'place'}) * ${has.by === 'all' ? 'share' : "part('enter')('every')"}
      const width = widthOf(line, line.size, match[0])
      const piece = { text: match[0], left, width, middle: left + width / 2, at${when(has.hasWordBox, ', size: line.size, baseline: line.baseline')} }
      return { ...piece, pose: ${has.by === 'all' ? 'undefined' : "poseOf('enter', since - at)"} }
    })
`,
)}${when(
  has.hasWordInks,
  `
  const wordsOf = ({ text, inks }: Line) =>
    inks
      ? text.split(/(?<=\\s)(?=\\S)/).map((word, index) => (
          <tspan key={index} fill={resolve(inks[index])}>
            {word}
          </tspan>
        ))
      : text
`,
)}
  /** The letters once for their ${when(has.hasEdge, 'outline and once for their ')}colour. */
  const letters = (paint: (line: Placed, index: number${when(isLit, ', at?: number, next?: number')}) => object) =>
    lines.map((line, index) => (
${
  inPieces
    ? `      <g key={index} style={lettering(line)}>
        {piecesOf(line, index).map((piece, place${when(isLit, ', all')}) => (
          <text
            key={place}
            x={piece.left}
            y={line.baseline}
            {...paint(line, index${when(isLit, ', piece.at, all[place + 1]?.at')})}${when(
              has.by !== 'all',
              `
            opacity={piece.pose.opacity}
            transform={around(piece.pose, piece.middle, line.baseline - line.size * 0.36)}`,
            )}
          >
            {piece.text}
          </text>
        ))}
      </g>`
    : `      <text key={index} x={line.left} y={line.baseline} style={lettering(line)} {...paint(line, index)}>
        {${has.hasWordInks ? 'wordsOf(line)' : 'line.text'}}
      </text>`
}
    ))

  return (
    <svg width={width} height={height} style={{ position: 'absolute', inset: 0, overflow: 'visible' }}>
${when(
  has.isGradient,
  `      {lines.map((line, index) => (
        <linearGradient
          key={index}
          id={\`ink-\${index}\`}
          gradientUnits="userSpaceOnUse"
          x1={0}
          x2={0}
          y1={line.baseline - line.size * 0.72}
          y2={line.baseline}
        >
          <stop offset="0.15" stopColor={inkOf(line)} />
          <stop offset="0.85" stopColor={text('color-below')} />
        </linearGradient>
      ))}
`,
)}      <g
        opacity={pose.opacity}
        transform={around(pose, centre, middleY)}${when(
          has.hasShadow,
          `
        style={{
          filter: \`drop-shadow(\${part('shadow')('x')}px \${part('shadow')('y')}px \${part('shadow')('blur')}px \${part('shadow')('color')})\`,
        }}`,
        )}
      >
${when(
  has.hasPlate,
  `        {lines.length > 0 && (
          <rect
            x={left}
            y={top}
            width={right - left}
            height={bottom - top}
            rx={plate('border-radius')}
            fill={plate('background')}${when(has.by !== 'all', "\n            opacity={poseOf('enter', since).opacity}")}
          />
        )}
`,
)}${when(
  has.hasWordBox,
  `        {lines.flatMap(piecesOf).map(
          (piece, index, all) =>
            since >= piece.at &&
            since < (all[index + 1]?.at ?? Infinity) && (
              <rect
                key={index}
                x={piece.left - box('left')}
                y={piece.baseline - piece.size * 0.73 - box('above')}
                width={piece.width + box('left') + box('right')}
                height={piece.size * 0.73 + box('above') + box('below')}
                rx={box('border-radius')}
                fill={box('background')}
              />
            ),
        )}
`,
)}${when(
  has.hasEdge,
  `        {letters(() => ({
          fill: part('edge')('color'),
          stroke: part('edge')('color'),
          strokeWidth: part('edge')('width') * 2,
          strokeLinejoin: 'round',
        }))}
`,
)}        {letters((line${when(has.isGradient || isLit, ', index')}${when(isLit, ', at = 0, next = Infinity')}) => ({
          fill: ${when(isLit, `since >= at${when(has.highlight === 'passes', ' && since < next')} ? part('highlight')('color') : `)}${fill},
        }))}
      </g>
    </svg>
  )
}
`
}
