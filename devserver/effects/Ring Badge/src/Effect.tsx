/*
 * Stamps a round badge onto the picture, with phrases running round its edge and a beating star in
 * the middle. The badge falls, hits, springs back and throws sparks, then shrinks away while
 * turning. The timing hangs on the moment of the hit: the fall ends there, and the spring and the
 * sparks count from it. The SVG has its origin in the middle, so the pieces can turn about it with
 * a plain rotate.
 */
import { interpolate, spring, useCurrentFrame, useVideoConfig } from 'remotion'
import { type Cue, ease, part, rand } from './spec'

const fallback = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'
const FALL_SECONDS = 0.2
const SPARKS = 14

/** A closed line round the middle whose radius depends on the angle. */
function around(radiusAt: (angle: number) => number, steps = 360): string {
  // Angle 0 is at the top and angles grow clockwise, so a quarter turn at radius 100 lands at x
  // 100, y 0. The last point stops one step short of the full turn, and Z closes the line. With 10
  // steps and a radius that switches at every step, this gives the five-pointed star.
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
  // Two or more blanks separate phrases, a single one belongs to the phrase: 'A B  C' gives 'A B'
  // and 'C'. An empty text gives one empty phrase, so dividing by the number of phrases stays
  // possible.
  const phrases = String(cue.ring ?? '')
    .trim()
    .split(/\s{2,}/)
  const radius = seal('radius')
  const textRadius = radius - ring('size') * 1.32

  // It is stamped onto the picture: down it comes, gives a little, and sparks fly.
  const seconds = frame / fps
  const fall = ease('ease-in-quad', seconds / FALL_SECONDS)
  // Negative until the badge hits, which the size below uses to tell the fall from the spring.
  const sinceHit = seconds - FALL_SECONDS
  const give = spring({ frame: sinceHit * fps, fps, config: { damping: 9, stiffness: 260 } })
  const lastFrame = durationInFrames - 1
  const leave = ease('ease-in-cubic', interpolate(frame, [lastFrame - 0.28 * fps, lastFrame], [0, 1]))
  // Falls from 1.9 to 0.9 at the hit. The spring starts from 0 there, so nothing jumps, and it
  // brings the size to 0.9 * 1.1111, which is 1. The last factor shrinks the badge to nothing at
  // the end.
  const size = (1.9 - fall) * (sinceHit < 0 ? 1 : 1 + 0.1111 * give) * (1 - leave)
  // In degrees, with turns counted per second: 0.1 turns give 72 after 2 seconds. The edge turns
  // back at half this speed and the star at one and a half times.
  const turned = seconds * ring('turns') * 360
  const beat = 1 + 0.06 * Math.sin(seconds * Math.PI * 2)
  // An SVG arc that ends exactly where it starts is not drawn, so this one stops 0.01 short. It
  // runs clockwise from the top, which puts its 50% mark, and with it the middle of the first
  // phrase, at the bottom.
  const circle = `M0 ${-textRadius}a${textRadius} ${textRadius} 0 1 1 -0.01 0`
  // Sparks are drawn only while this is between 0 and 1, that is, after the hit and until they
  // have faded to nothing. A spark keeps its course only if rand gives the same number for the
  // same arguments in every frame.
  const spark = ease('ease-out-cubic', sinceHit / 0.55)

  // Box and element are both 2.4 radii wide, so one unit is one pixel at scale 1, and the origin
  // lies on the seal's x and y.
  return (
    <svg
      aria-hidden="true"
      viewBox={`${-radius * 1.2} ${-radius * 1.2} ${radius * 2.4} ${radius * 2.4}`}
      style={{
        position: 'absolute',
        left: seal('x') - radius * 1.2,
        top: seal('y') - radius * 1.2,
        width: radius * 2.4,
        height: radius * 2.4,
        overflow: 'visible',
        opacity: Math.min(1, fall * 1.6) * Math.min(1, (1 - leave) * 2),
        transform: `scale(${size}) rotate(${(1 - fall) * -24 + leave * 40}deg)`,
      }}
    >
      {/* A gradient in place of a blurred shadow, which would be drawn anew for every frame. */}
      <radialGradient id="shade">
        <stop offset="0.78" stopColor="#2A0014" stopOpacity="0.42" />
        <stop offset="0.9" stopColor="#2A0014" stopOpacity="0.14" />
        <stop offset="1" stopColor="#2A0014" stopOpacity="0" />
      </radialGradient>
      <circle cy={radius * 0.05} r={radius * 1.22} fill="url(#shade)" />
      {spark > 0 &&
        spark < 1 &&
        Array.from({ length: SPARKS }, (_, index) => (
          <circle
            key={index}
            cy={-radius * (0.9 + spark * (0.35 + 0.35 * rand(index, 1)))}
            r={radius * 0.07 * (0.6 + rand(index, 2)) * (1 - spark ** 3)}
            fill={index % 2 ? star('color') : seal('outline')}
            transform={`rotate(${((index + rand(index, 3) * 0.6) * 360) / SPARKS})`}
          />
        ))}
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

/**
 * Estimates the width instead of measuring it: 0.72 of the size per letter, with a Chinese or
 * Japanese sign counted as two. With room for 600, 20 letters give 516 / 14.4, about 35.8. An
 * empty phrase divides by zero, which gives infinity, so the wished size stays.
 */
const fittedSize = (phrase: string, size: number, room: number) =>
  Math.min(size, (room * 0.86) / (0.72 * phrase.replace(/[\u3040-\u9fff]/g, 'mm').length))
