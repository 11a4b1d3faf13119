import { useMemo } from 'react'
import { interpolate, spring, useCurrentFrame, useVideoConfig } from 'remotion'
import { type Cue, ease, part, rand } from './spec'

const CJK = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/
/** Signs that follow each other without a blank. */
const UNSPACED = /[\u3000-\u30ff\u3400-\u9fff\uff00-\uffef]/
const BLANK_EM = 0.32
const TIGHT_EM = 0.1
const HALF_BLANK = `${(BLANK_EM - TIGHT_EM) / 2}em`
const hasBlank = (before = '', after = '') =>
  before !== '' && after !== '' && !(UNSPACED.test(before.trimEnd().at(-1)!) && UNSPACED.test(after[0]!))
const fallback = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames } = useVideoConfig()
  const text = part('words')
  const hop = part('hop')

  const words = useMemo(() => timedWords(cue), [cue])
  const letters = words.map(([word]) => word).join('')
  const isCjk = CJK.test(letters)
  const seconds = cue.start + frame / fps
  const spoken = words.findLastIndex(([, at]) => at <= seconds)
  const lastFrame = durationInFrames - 1
  const leave = ease('ease-in-cubic', interpolate(frame, [lastFrame - hop('out') * fps, lastFrame], [0, 1]))

  return (
    <div
      style={{
        position: 'absolute',
        left: 540 - text('width') / 2,
        top: text('y'),
        width: text('width'),
        display: 'flex',
        flexWrap: 'wrap',
        justifyContent: 'center',
        columnGap: `${isCjk ? TIGHT_EM : BLANK_EM}em`,
        transform: `translateY(-50%) scale(${1 - leave * 0.4})`,
        opacity: 1 - leave,
        fontFamily: `${text('font')}, ${fallback}`,
        fontSize: text('size') * Math.min(1, Math.sqrt((isCjk ? 14 : 26) / letters.length)),
        fontWeight: 900,
        fontSynthesis: 'none',
        lineHeight: isCjk ? 1.26 : 1.04,
      }}
    >
      {words.map(([word, at], index) => {
        const since = { frame: frame - (at - cue.start) * fps, fps }
        const way = spring({
          ...since,
          config: { damping: hop('damping'), stiffness: hop('stiffness') },
        })
        // The word that is spoken stands out, and steps back for the next one.
        const next = words[index + 1]?.[1]
        const back = next === undefined ? 0 : ease('ease-out-cubic', (seconds - next) / 0.16)
        const lean = (rand(index + 1) - 0.5) * 2 * hop('turn')
        const size = (0.3 + way * 0.7) * (1.04 - back * 0.04)
        // A line in two languages has blanks of its own around every word that is written with them.
        const blankBefore = isCjk && hasBlank(words[index - 1]?.[0], word)
        const blankAfter = isCjk && hasBlank(word, words[index + 1]?.[0])
        return (
          <span
            key={index}
            style={{
              marginLeft: blankBefore ? HALF_BLANK : 0,
              marginRight: blankAfter ? HALF_BLANK : 0,
              color: index === spoken ? text('highlight') : text('color'),
              WebkitTextStroke: `${text('outline-width')}px ${text('outline')}`,
              paintOrder: 'stroke fill',
              textShadow: `0 0.07em 0 ${text('outline')}`,
              opacity: Math.min(1, way * 4),
              // Only the size swings beyond its end: a word that jumps higher would hit the row above.
              transform: `translateY(${Math.max(0, 1 - way) * 0.7}em) rotate(${lean * (2.2 - 1.2 * way)}deg) scale(${size})`,
            }}
          >
            {word}
          </span>
        )
      })}
    </div>
  )
}

/** A Chinese sentence has no blanks and may come as one word: it is cut here, and its words follow each other evenly. */
function timedWords({ words = [], start, end }: Cue): [string, number][] {
  const [sentence] = words.length === 1 ? words[0] : []
  if (!CJK.test(sentence ?? '')) return words
  const cut: string[] = []
  for (const { segment, isWordLike } of new Intl.Segmenter('zh', { granularity: 'word' }).segment(sentence)) {
    if (isWordLike || cut.length === 0) cut.push(segment)
    else cut[cut.length - 1] += segment
  }
  return cut.map((word, index) => [word, start + ((end - start) * 0.8 * index) / cut.length])
}
