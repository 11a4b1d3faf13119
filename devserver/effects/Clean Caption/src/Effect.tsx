import { interpolate, useCurrentFrame, useVideoConfig } from 'remotion'
import { type Cue, ease, part } from './spec'

const fallback = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames, width } = useVideoConfig()
  const caption = part('caption')
  const come = ease('ease-out-cubic', frame / fps / caption('in'))
  const leave = interpolate(frame, [durationInFrames - caption('out') * fps, durationInFrames], [1, 0], {
    extrapolateLeft: 'clamp',
  })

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
        transform: `translateY(calc(-50% + ${(1 - come) * 26}px))`,
        fontFamily: `${caption('font')}, ${fallback}`,
        fontSize: caption('size'),
        fontWeight: 600,
        fontSynthesis: 'none',
        lineHeight: 1.7,
      }}
    >
      <span
        style={{
          padding: '0.12em 0.5em 0.14em',
          borderRadius: '0.36em',
          background: caption('plate'),
          color: caption('color'),
          boxDecorationBreak: 'clone',
          WebkitBoxDecorationBreak: 'clone',
        }}
      >
        {cue.text}
      </span>
    </div>
  )
}
