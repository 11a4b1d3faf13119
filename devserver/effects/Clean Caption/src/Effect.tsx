/*
 * Draws the cue's text as a centred caption that rises into place while its words fade in one
 * after another, and fades out as a whole at the end. Its look and timing come from the caption
 * part, and all motion is computed from the current frame, with no state kept between frames.
 */
import { interpolate, useCurrentFrame, useVideoConfig } from 'remotion'
import { type Cue, ease, part } from './spec'

const fallback = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'
/** Words with the space after them; Chinese and Japanese go sign by sign. */
const WORDS = /[\u3040-\u9fff]|[^\s\u3040-\u9fff]+\s*|\s+/g

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames, width } = useVideoConfig()
  const caption = part('caption')
  const seconds = frame / fps
  const come = ease('ease-out-cubic', seconds / caption('in'))
  const lastFrame = durationInFrames - 1
  // Frames count from 0, so the opacity reaches 0 on the last frame drawn. Without the clamp on
  // the left it would lie above 1 before the fade begins.
  const leave = interpolate(frame, [lastFrame - caption('out') * fps, lastFrame], [1, 0], {
    extrapolateLeft: 'clamp',
  })
  // match returns null when nothing fits, as for an empty text, hence the empty list.
  const words = String(cue.text ?? '').match(WORDS) ?? []
  // Long texts get shorter steps so that the words start within 0.3 seconds: 5 words are 0.04
  // apart, 30 words only 0.01.
  const stepSeconds = Math.min(0.04, 0.3 / words.length)

  return (
    <div
      style={{
        position: 'absolute',
        left: (width - caption('width')) / 2,
        top: caption('y'),
        width: caption('width'),
        textAlign: 'center',
        textWrap: 'balance',
        opacity: come * leave,
        transform: `translateY(calc(-50% + ${(1 - come) * 22}px))`,
        fontFamily: `${caption('font')}, ${fallback}`,
        fontSize: caption('size'),
        fontWeight: 600,
        fontSynthesis: 'none',
        lineHeight: 1.9,
      }}
    >
      <span
        style={{
          padding: '0.14em 0.55em 0.16em',
          borderRadius: '0.4em',
          background: caption('plate'),
          color: caption('color'),
          boxDecorationBreak: 'clone',
          WebkitBoxDecorationBreak: 'clone',
        }}
      >
        {words.map((word, index) => (
          <span
            key={index}
            style={{ opacity: ease('ease-out-quad', (seconds - 0.04 - index * stepSeconds) / 0.16) }}
          >
            {word}
          </span>
        ))}
      </span>
    </div>
  )
}
