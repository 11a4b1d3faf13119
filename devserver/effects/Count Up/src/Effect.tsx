/*
 * Counts a number up above a bar that fills along with it, and places rows of text around them.
 * Effect turns the frame into a time on the cue's clock and hands it to Digits and counted, so
 * number and bar follow the same progress. Rows beside the number are moved and sized by measuring
 * text on a canvas, the others stay where the cue puts them. A cue without a usable counter shows
 * its rows alone.
 */
import type { CSSProperties } from 'react'
import { interpolate, spring, useCurrentFrame, useVideoConfig } from 'remotion'
import { type Cue, ease, part } from './spec'

/**
 * The times are seconds on the same clock as cue.start, not counted from the start of the effect.
 * A missing at means the start of the cue, and a missing hideAt means the number stays.
 */
type Counter = { from: number; to: number; x: number; y: number; boxW: number; size: number } & {
  at?: number
  until?: number
  hideAt?: number
}
type Row = { text: string; x: number; y: number; at?: number }

const fallback = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'

/** How far to the right words may reach. */
const RIGHT = 1000

/**
 * Used only for measuring text and never shown. The functions below share it, so each must set the
 * font before it measures. The result also depends on the font being loaded by then.
 */
const pen = document.createElement('canvas').getContext('2d')!

/**
 * A text stroke is centred on the edge of the letter, so a width of 18 shows 9 pixels outside.
 * Painting the stroke first keeps the fill from being covered by the inner half.
 */
const outlined = (color: string, widthPx: number): CSSProperties => ({
  WebkitTextStroke: `${widthPx}px ${color}`,
  paintOrder: 'stroke fill',
})

export function Effect({ cue }: { cue: Cue }) {
  const frame = useCurrentFrame()
  const { fps, durationInFrames } = useVideoConfig()
  const [label, bar] = [part('label'), part('bar')]
  // Frame 0 is cue.start, so the times in the counter and the rows can be compared with this value
  // directly.
  const seconds = cue.start + frame / fps
  // A line without a number comes with a counter that would only show after its end.
  const counter: Counter | undefined = (cue.counter?.at ?? cue.start) < cue.end ? cue.counter : undefined
  const rows = (cue.lines ?? []) as Row[]
  const lastFrame = durationInFrames - 1
  const leave = interpolate(frame, [lastFrame - 0.25 * fps, lastFrame], [1, 0], { extrapolateLeft: 'clamp' })
  // The spring starts at the element's own time. Its damping is low for this stiffness, so it
  // swings a little past 1 before it settles there.
  const pop = (at: number) =>
    spring({ frame: (seconds - at) * fps, fps, config: { damping: 13, stiffness: 170 } })

  return (
    <div style={{ position: 'absolute', inset: 0, opacity: leave, fontWeight: 900, fontSynthesis: 'none' }}>
      {counter &&
        seconds >= (counter.at ?? cue.start) &&
        seconds < (counter.hideAt ?? Number.POSITIVE_INFINITY) && (
          <Digits counter={counter} seconds={seconds} start={cue.start} pop={pop} />
        )}
      {rows.map((row, index) => {
        const way = pop(row.at ?? cue.start)
        // Undefined unless the row stands beside the number. A unit is kept on one line, shrunk to
        // fit and scaled up as it appears; any other row may wrap and slides up by 50 pixels.
        const unitX = counter && unitPlace(counter, row)
        // Only the height on the picture decides here: a row that starts above the bottom of the
        // number gets the larger size, wherever it stands from left to right.
        const size = counter && row.y < counter.y + counter.size ? label('size') * 1.7 : label('size')
        return (
          <div
            key={index}
            style={{
              ...outlined(label('outline'), 18),
              position: 'absolute',
              left: unitX ?? row.x,
              top: row.y,
              maxWidth: RIGHT - (unitX ?? row.x),
              whiteSpace: unitX ? 'nowrap' : undefined,
              overflowWrap: 'anywhere',
              color: label('color'),
              fontFamily: `${label('font')}, ${fallback}`,
              fontSize: unitX ? sizeInOneRow(row.text, size, RIGHT - unitX) : size,
              lineHeight: 1.15,
              letterSpacing: '0.01em',
              wordSpacing: '0.12em',
              opacity: Math.min(1, way * 2),
              transformOrigin: '0 80%',
              transform: unitX ? `scale(${0.4 + 0.6 * way})` : `translateY(${(1 - way) * 50}px)`,
            }}
          >
            {row.text}
          </div>
        )
      })}
      {counter && (
        <div
          style={{
            position: 'absolute',
            left: 110,
            top: bar('y'),
            width: bar('width') * ease('ease-out-cubic', (seconds - cue.start) / 0.4),
            opacity: Math.min(1, (seconds - cue.start) * 10),
            height: bar('height'),
            borderRadius: bar('height'),
            background: bar('plate'),
            boxShadow: `0 0 0 8px ${bar('plate')}`,
            overflow: 'hidden',
          }}
        >
          <div
            style={{
              width: bar('width') * counted(counter, seconds, cue.start),
              height: '100%',
              borderRadius: bar('height'),
              background: bar('color'),
            }}
          />
        </div>
      )}
    </div>
  )
}

/**
 * Draws the number twice at the same place. The lower copy carries the outline; the upper one is
 * transparent so that its gradient background shows through the letters. Both need the same digit
 * style, or they would not line up.
 */
function Digits({ counter, seconds, start, pop }: DigitsProps) {
  const number = part('number')
  const share = counted(counter, seconds, start)
  // Rounding shows whole numbers only: from 0 to 40, a share of 0.52 gives 20.8 and shows 21.
  const value = Math.round(counter.from + (counter.to - counter.from) * share)
  // A small push at the end tells that the number has arrived.
  const until = counter.until ?? start + 1.5
  // Jumps to 1 when the end time is reached and falls to 0 over 0.3 seconds. The number is thus 7%
  // larger at that moment and 3.5% larger 0.15 seconds later.
  const push = seconds < until ? 0 : Math.max(0, 1 - (seconds - until) / 0.3)
  // Digits of equal width keep the number from shaking sideways while it counts.
  const digits: CSSProperties = { fontVariantNumeric: 'tabular-nums', letterSpacing: '0.01em' }
  return (
    <div
      style={{
        position: 'absolute',
        left: counter.x,
        top: counter.y,
        fontFamily: `${number('font')}, ${fallback}`,
        fontSize: counter.size,
        lineHeight: 1.1,
        transformOrigin: '0 100%',
        transform: `scale(${(0.6 + 0.4 * pop(counter.at ?? start)) * (1 + push * 0.07)})`,
      }}
    >
      <div
        style={{
          ...digits,
          ...outlined(number('outline'), 30),
          position: 'absolute',
          color: number('outline'),
        }}
      >
        {value}
      </div>
      <div
        style={{
          ...digits,
          position: 'relative',
          color: 'transparent',
          backgroundImage: `linear-gradient(${number('from')} 25%, ${number('to')} 85%)`,
          backgroundClip: 'text',
        }}
      >
        {value}
      </div>
    </div>
  )
}

/** A unit beside the number stands right behind its last digit, however wide the digits are. */
function unitPlace(counter: Counter, row: Row): number | undefined {
  // With x 100, y 600, boxW 400 and size 200, a row counts as beside from x 300 on if it starts
  // above y 800.
  const isBeside = row.x >= counter.x + counter.boxW / 2 && row.y < counter.y + counter.size
  if (!isBeside) return undefined
  pen.font = `${counter.size}px ${part('number')('font')}, ${fallback}`
  // Measures the final number, not the current one, so the unit stands still while the digits
  // grow. A width of 300 at x 100 gives 100 + 309 + 42 = 451, which replaces the row's own x.
  return counter.x + pen.measureText(String(counter.to)).width * 1.03 + 42
}

/** More words than a unit would run into the bar below. */
function sizeInOneRow(text: string, size: number, width: number): number {
  pen.font = `900 ${size}px ${part('label')('font')}, ${fallback}`
  // Text width grows in step with the font size, so one measurement is enough. A text measured at
  // 500 counts as 530; with 265 to spare the size is halved, and it is never raised above the
  // given one.
  return size * Math.min(1, width / (pen.measureText(text).width * 1.06))
}

type DigitsProps = { counter: Counter; seconds: number; start: number; pop: (at: number) => number }

function counted({ at, until }: Counter, seconds: number, start: number): number {
  // Counting takes 1.5 seconds when no end is given. The lower limit of 0.1 avoids dividing by
  // zero or a negative time when until is not after at. From 2 to 4, second 3 passes 0.5 to the
  // easing.
  const from = at ?? start
  return ease('ease-out-cubic', (seconds - from) / Math.max(0.1, (until ?? from + 1.5) - from))
}
