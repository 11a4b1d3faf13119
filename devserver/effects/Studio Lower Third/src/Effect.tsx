/*
 * Shows a headline above a drawn line and a note below it, over a gradient that darkens or tints
 * the lower half of the picture. The line grows first, and the two texts then slide out from it in
 * opposite directions. The step helper supplies the progress of all of them and also takes them
 * back at the end.
 */
import { interpolate, useCurrentFrame, useVideoConfig } from 'remotion'
import { type Cue, ease, part } from './spec'

const fallback = '"Songti SC", SimSun, "Noto Serif CJK SC", "PingFang SC", "Microsoft YaHei", serif'

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames } = useVideoConfig()
  const [headline, note, line] = [part('headline'), part('note'), part('line')]
  // Only the first two lines are used, either as plain strings or as the text of a row; places and
  // times in a row have no effect here. A missing line becomes an empty string, so first.length
  // can be read.
  const [first = '', second = ''] = ((cue.lines ?? []) as unknown[]).map(row =>
    typeof row === 'string' ? row : (row as { text: string }).text,
  )
  const lastFrame = durationInFrames - 1
  const leave = ease('ease-in-cubic', interpolate(frame, [lastFrame - line('out') * fps, lastFrame], [0, 1]))
  // The exit factor runs each motion backwards at the end, all at once.
  const step = (at: number, seconds: number) =>
    ease('ease-in-out-quart', (frame / fps - at) / seconds) * (1 - leave)
  // The line is complete at 0.7 seconds, the headline at 1.0 and the note at 1.2.
  const [drawn, up, down] = [step(0, 0.7), step(0.3, 0.7), step(0.5, 0.7)]

  // Each text sits in a box that hides what sticks out, so a text shifted by 120% of its height is
  // out of sight at first. The headline shrinks beyond 34 characters, to half its size at 68, and
  // the inner limit of 1 avoids dividing by zero for an empty one. The line's width is a share of
  // the block, which is as wide as its longer text.
  return (
    <>
      <div
        style={{
          position: 'absolute',
          inset: '50% 0 0 0',
          opacity: drawn,
          background: `linear-gradient(transparent, color-mix(in srgb, ${line('plate')} 78%, transparent))`,
        }}
      />
      <div style={{ position: 'absolute', left: line('x'), top: line('y'), width: 'max-content' }}>
        <div style={{ overflow: 'hidden', padding: '0 0 14px' }}>
          <div
            style={{
              color: headline('color'),
              fontFamily: `${headline('font')}, ${fallback}`,
              fontSize: headline('size') * Math.min(1, 34 / Math.max(1, first.length)),
              fontWeight: 600, // Chinese has thin strokes beside this Latin face
              fontSynthesis: 'none',
              lineHeight: 1.22,
              transform: `translateY(${(1 - up) * 120}%)`,
            }}
          >
            {first}
          </div>
        </div>
        <div style={{ width: `${drawn * 100}%`, height: line('height'), background: line('color') }} />
        <div style={{ overflow: 'hidden', paddingTop: 18 }}>
          <div
            style={{
              color: note('color'),
              fontFamily: `${note('font')}, "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif`,
              fontSize: note('size'),
              fontWeight: 600,
              fontSynthesis: 'none',
              letterSpacing: '0.14em',
              lineHeight: 1.4,
              transform: `translateY(${(1 - down) * -120}%)`,
            }}
          >
            {second}
          </div>
        </div>
      </div>
    </>
  )
}
