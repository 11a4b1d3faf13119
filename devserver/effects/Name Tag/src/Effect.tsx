/*
 * Shows a name on a plate with a bar to its left and, if the cue has one, a title on a ribbon
 * below. The bar grows first, then plate and ribbon are uncovered from the left. One helper, step,
 * gives each piece its progress for both coming and going, and the look comes from the name, title
 * and place parts.
 */
import { interpolate, useCurrentFrame, useVideoConfig } from 'remotion'
import { type Cue, ease, part } from './spec'

const fallback = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames } = useVideoConfig()
  const [name, title, place] = [part('name'), part('title'), part('place')]
  const seconds = frame / fps
  const lastFrame = durationInFrames - 1
  const leave = ease('ease-in-cubic', interpolate(frame, [lastFrame - place('out') * fps, lastFrame], [0, 1]))
  // Multiplying by what is left of the exit lets the same value close each piece again, so no
  // separate exit motion is needed. All pieces go together, however far apart they came.
  const step = (at: number, seconds_ = place('in')) =>
    ease('ease-in-out-quart', (seconds - at) / seconds_) * (1 - leave)
  // The starts overlap: with an in time of 0.5, the plate runs from 0.15 to 0.65 and the ribbon
  // from 0.4 to 0.9.
  const [bar, plate, ribbon] = [step(0, 0.25), step(0.15), step(0.4)]

  // The shadow is a filter on the wrapper because the clip paths would cut off a box shadow on the
  // plates. The bar is measured in percent of this wrapper, so it also spans the ribbon when there
  // is a title. It grows from its middle: at 0.5 it starts 25% down and is 50% high.
  return (
    <div
      style={{
        position: 'absolute',
        left: place('x'),
        top: place('y'),
        filter: 'drop-shadow(0 14px 30px rgba(12, 8, 40, 0.35))',
        fontSynthesis: 'none',
        overflowWrap: 'anywhere',
      }}
    >
      <div
        style={{
          position: 'absolute',
          top: `${(1 - bar) * 50}%`,
          width: 16,
          height: `${bar * 100}%`,
          borderRadius: 8,
          background: title('plate'),
        }}
      />
      <div
        style={{
          marginLeft: 28,
          width: 'max-content',
          boxSizing: 'border-box',
          maxWidth: 900,
          padding: '22px 48px 20px 40px',
          borderRadius: '8px 28px 28px 8px',
          background: name('plate'),
          clipPath: `inset(0 ${(1 - plate) * 100}% 0 0 round 8px 28px 28px 8px)`,
        }}
      >
        <div
          style={{
            color: name('color'),
            fontFamily: `${name('font')}, ${fallback}`,
            fontSize: name('size'),
            fontWeight: 800,
            lineHeight: 1.15,
            letterSpacing: '-0.02em',
            transform: `translateX(${(1 - plate) * -80}px)`,
          }}
        >
          {cue.name}
        </div>
      </div>
      {cue.title && (
        <div
          style={{
            margin: '14px 0 0 28px',
            width: 'max-content',
            boxSizing: 'border-box',
            maxWidth: 900,
            padding: '12px 34px 12px 40px',
            borderRadius: '8px 22px 22px 8px',
            background: title('plate'),
            color: title('color'),
            fontFamily: `${title('font')}, ${fallback}`,
            fontSize: title('size'),
            fontWeight: 600,
            lineHeight: 1.3,
            clipPath: `inset(0 ${(1 - ribbon) * 100}% 0 0 round 8px 22px 22px 8px)`,
          }}
        >
          {cue.title}
        </div>
      )}
    </div>
  )
}
