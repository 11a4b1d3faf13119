import { interpolate, spring, useCurrentFrame, useVideoConfig } from 'remotion'
import { type Cue, part } from './spec'

const fallback = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'

/** A closed line round the middle whose radius depends on the angle. */
function around(radiusAt: (angle: number) => number, steps = 360): string {
  const points = Array.from({ length: steps }, (_, step) => {
    const angle = (step / steps) * Math.PI * 2
    return `${(Math.sin(angle) * radiusAt(angle)).toFixed(1)} ${(-Math.cos(angle) * radiusAt(angle)).toFixed(1)}`
  })
  return `M${points.join('L')}Z`
}

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames } = useVideoConfig()
  const [seal, ring, star] = [part('seal'), part('ring'), part('star')]
  const phrases = String(cue.ring ?? '')
    .trim()
    .split(/\s{2,}/)
  const radius = seal('radius')
  const textRadius = radius - ring('size') * 1.32

  const come = spring({ frame, fps, config: { damping: 14, stiffness: 130 } })
  const leave = interpolate(frame, [durationInFrames - 0.25 * fps, durationInFrames], [1, 0], {
    extrapolateLeft: 'clamp',
  })
  const turned = (frame / fps) * ring('turns') * 360
  const beat = 1 + 0.06 * Math.sin((frame / fps) * Math.PI * 2)
  const circle = `M0 ${-textRadius}a${textRadius} ${textRadius} 0 1 1 -0.01 0`

  return (
    <svg
      viewBox={`${-radius * 1.2} ${-radius * 1.2} ${radius * 2.4} ${radius * 2.4}`}
      style={{
        position: 'absolute',
        left: seal('x') - radius * 1.2,
        top: seal('y') - radius * 1.2,
        width: radius * 2.4,
        height: radius * 2.4,
        overflow: 'visible',
        opacity: leave,
        transform: `scale(${come * (0.7 + 0.3 * leave)}) rotate(${(1 - come) * -120}deg)`,
        filter: 'drop-shadow(0 18px 26px rgba(60, 0, 30, 0.35))',
      }}
    >
      <path
        d={around(angle => radius * (1.04 + 0.035 * Math.cos(angle * 24)))}
        fill={seal('color')}
        stroke={seal('outline')}
        strokeWidth={12}
        strokeLinejoin="round"
        transform={`rotate(${-turned / 2})`}
      />
      <circle r={textRadius - ring('size') * 0.55} fill="none" stroke={seal('outline')} strokeWidth={6} />
      <g transform={`rotate(${turned})`}>
        <path id="ring-line" d={circle} fill="none" />
        {phrases.map((phrase, index) => (
          <text
            key={index}
            fill={ring('color')}
            transform={`rotate(${(index * 360) / phrases.length})`}
            textAnchor="middle"
            style={{
              fontFamily: `${ring('font')}, ${fallback}`,
              fontSize: fittedSize(phrase, ring('size'), (textRadius * Math.PI * 2) / phrases.length),
              fontWeight: 800,
              fontSynthesis: 'none',
              letterSpacing: '0.04em',
            }}
          >
            <textPath href="#ring-line" startOffset="50%">
              {phrase}
            </textPath>
          </text>
        ))}
        {phrases.map((_, index) => (
          <circle
            key={index}
            cy={textRadius + ring('size') * 0.34}
            r={ring('size') * 0.13}
            fill={star('color')}
            transform={`rotate(${((index + 0.5) * 360) / phrases.length})`}
          />
        ))}
      </g>
      <path
        d={around(angle => star('size') * (Math.round((angle / Math.PI) * 5) % 2 ? 0.5 : 0.95), 10)}
        fill={star('color')}
        stroke={star('color')}
        strokeWidth={star('size') * 0.2}
        strokeLinejoin="round"
        transform={`scale(${beat}) rotate(${turned * -1.5})`}
      />
    </svg>
  )
}

const fittedSize = (phrase: string, size: number, room: number) =>
  Math.min(size, (room * 0.86) / (0.72 * phrase.replace(/[\u3040-\u9fff]/g, 'mm').length))
