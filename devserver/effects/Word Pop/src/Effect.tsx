import { interpolate, spring, useCurrentFrame, useVideoConfig } from 'remotion'
import { type Cue, part, rand } from './spec'

const CJK = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/
const fallback = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames } = useVideoConfig()
  const text = part('words')
  const hop = part('hop')

  const words: [string, number][] = cue.words ?? []
  const letters = words.map(([word]) => word).join('')
  const seconds = cue.start + frame / fps
  const spoken = words.findLastIndex(([, at]) => at <= seconds)
  const leave = interpolate(frame, [durationInFrames - hop('out') * fps, durationInFrames], [0, 1], {
    extrapolateLeft: 'clamp',
  })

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
        columnGap: CJK.test(letters) ? '0.06em' : '0.26em',
        transform: `translateY(-50%) scale(${1 - leave * 0.3})`,
        opacity: 1 - leave,
        fontFamily: `${text('font')}, ${fallback}`,
        fontSize: text('size') * Math.min(1, Math.sqrt(26 / letters.length)),
        fontWeight: 900,
        fontSynthesis: 'none',
        lineHeight: 1.02,
      }}
    >
      {words.map(([word, at], index) => {
        const way = spring({
          frame: frame - (at - cue.start) * fps,
          fps,
          config: { damping: hop('damping'), stiffness: hop('stiffness') },
        })
        const lean = (rand(index + 1) - 0.5) * 2 * hop('turn')
        return (
          <span
            key={index}
            style={{
              color: index === spoken ? text('highlight') : text('color'),
              WebkitTextStroke: `${text('outline-width')}px ${text('outline')}`,
              paintOrder: 'stroke fill',
              textShadow: `0 0.07em 0 ${text('outline')}`,
              opacity: Math.min(1, way * 3),
              transform: `translateY(${(1 - way) * 0.9}em) rotate(${lean * (2 - way)}deg) scale(${0.4 + way * 0.6})`,
            }}
          >
            {word}
          </span>
        )
      })}
    </div>
  )
}
