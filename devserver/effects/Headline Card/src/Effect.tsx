/*
 * Shows the cue's lines as tilted plates that are wiped open from the left while their words rise
 * into view, and wiped away to the right at the end. Effect first gives plain strings the shape of
 * rows, then fills in place and time where a row has none. fittedSize lowers the font size where a
 * line would run off the picture.
 */
import { interpolate, useCurrentFrame, useVideoConfig } from 'remotion'
import { type Cue, ease, part } from './spec'

/**
 * The times at and words are on the clock of cue.start; words holds one start time for each word
 * of the text.
 */
type Row = { text: string; x?: number; y?: number; at?: number; words?: number[] }

const fallback = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'
/**
 * Serves as the left position of rows without an x and as the margin kept free on the right.
 */
const EDGE = 90
const pen = document.createElement('canvas').getContext('2d')!

/** The largest size up to the wished one at which the text stays on the picture. */
function fittedSize(text: string, family: string, size: number, room: number): number {
  pen.font = `900 ${size}px ${family}`
  // The 0.36 stands for the plate's padding of 0.18em on both sides. At size 100, a text 964 wide
  // needs 1000; with room for 900 the size becomes 90.
  return size * Math.min(1, room / (pen.measureText(text).width + size * 0.36))
}

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames, width } = useVideoConfig()
  const card = part('card')
  const rows = (cue.lines ?? []).map((line: Row | string) =>
    typeof line === 'string' ? { text: line } : line,
  )
  // Seconds since a time on the cue's clock, negative before it. With a cue starting at 10, an at
  // of 10.4 and 30 fps, frame 30 gives 0.6.
  const since = (at: number) => frame / fps - (at - cue.start)
  const lastFrame = durationInFrames - 1
  const leave = ease('ease-in-cubic', interpolate(frame, [lastFrame - card('out') * fps, lastFrame], [0, 1]))

  return (
    <div style={{ position: 'absolute', inset: 0, transform: `rotate(${card('turn')}deg)` }}>
      {rows.map((row: Row, index: number) => {
        const style = part(index === 0 ? 'first' : 'second')
        const family = `${style('font')}, ${fallback}`
        const at = row.at ?? cue.start + index * 0.4
        // Opening takes back the clip on the right edge, while leave later moves the one on the
        // left, so both wipes run the same way.
        const open = ease('ease-in-out-quart', since(at) / card('in'))
        const left = row.x ?? EDGE
        const size = fittedSize(row.text, family, style('size'), width - left - EDGE)
        const words = row.text.split(' ')
        return (
          <div
            key={index}
            style={{
              position: 'absolute',
              left,
              top: row.y ?? 770 + index * 142,
              padding: '0.1em 0.18em',
              background: style('plate'),
              color: style('color'),
              fontFamily: family,
              fontSize: size,
              fontWeight: 900,
              fontSynthesis: 'none',
              lineHeight: 1.12,
              whiteSpace: 'pre',
              clipPath: `inset(0 ${(1 - open) * 100}% 0 ${leave * 100}%)`,
            }}
          >
            {words.map((word, place) => {
              // A word without a time of its own follows the row by 0.12 seconds and 0.12 more for
              // each word before it, so the third starts 0.36 after at.
              const wordAt = row.words?.[place] ?? at + 0.12 + place * 0.12
              const rise = ease('ease-out-back', since(wordAt) / 0.35)
              return (
                <span
                  key={place}
                  style={{ display: 'inline-block', overflow: 'hidden', verticalAlign: 'top' }}
                >
                  <span style={{ display: 'inline-block', transform: `translateY(${(1 - rise) * 110}%)` }}>
                    {place < words.length - 1 ? `${word} ` : word}
                  </span>
                </span>
              )
            })}
          </div>
        )
      })}
    </div>
  )
}
