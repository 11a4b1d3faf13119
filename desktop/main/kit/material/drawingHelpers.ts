/** src/kit.tsx of a new effect: what most effects need to draw letters and plates as they were measured. */
export const KIT = `// Helpers for drawing what was measured. Change them as you like.
import { type ReactNode, type SVGAttributes, useLayoutEffect, useRef, useState } from 'react'
import { resolve } from './spec'

/** What part('name') of ./spec gives: the value of a property. */
export type Part = (property: string) => any
export type Line = { text: string; color?: string }
type Point = [x: number, y: number]

/** The path of a closed polygon with round corners: one radius for all, or one for each. */
export function rounded(points: Point[], radius: number | number[]): string {
  const corners = points.map(([x, y], index) => {
    const [px, py] = points[(index + points.length - 1) % points.length]
    const [nx, ny] = points[(index + 1) % points.length]
    const a = Math.hypot(px - x, py - y) || 1
    const b = Math.hypot(nx - x, ny - y) || 1
    const cosine = ((px - x) * (nx - x) + (py - y) * (ny - y)) / (a * b)
    const half = Math.tan(Math.acos(Math.min(0.9999, Math.max(-0.9999, cosine))) / 2)
    const wanted = Math.max(0, Array.isArray(radius) ? (radius[index] ?? 0) : radius)
    // No more than half of either edge.
    const t = Math.min(wanted / half, a / 2, b / 2)
    const sweep = (x - px) * (ny - y) - (y - py) * (nx - x) > 0 ? 1 : 0
    const from = [x + ((px - x) / a) * t, y + ((py - y) / a) * t]
    const to = [x + ((nx - x) / b) * t, y + ((ny - y) / b) * t]
    return (index === 0 ? 'M' : 'L') + from + 'A' + [t * half, t * half, 0, 0, sweep, ...to]
  })
  return corners.join('') + 'Z'
}

export const box = (left: number, top: number, right: number, bottom: number, radius: number | number[]) =>
  rounded([[left, top], [right, top], [right, bottom], [left, bottom]], radius)

/** Stands in the middle of x. */
export function trapezoid(
  x: number,
  top: number,
  bottom: number,
  topWidth: number,
  bottomWidth: number,
  radius: number | number[],
): string {
  const [above, below] = [topWidth / 2, bottomWidth / 2]
  return rounded([[x - above, top], [x + above, top], [x + below, bottom], [x - below, bottom]], radius)
}

/** Reads a list with a value for each frame. After its end the last one stays. */
export const at = <Value,>(list: Value[], frame: number, before: Value): Value =>
  frame < 0 || list.length === 0 ? before : list[Math.min(list.length - 1, Math.floor(frame))]

/** The baseline of line i of n: they stand round the part's own, a pitch apart. */
export const baseline = (p: Part, i: number, n: number): number =>
  p('baseline') + (i - (n - 1) / 2) * p('line-pitch')

function variationOf(p: Part): string | undefined {
  try {
    return p('font-variation')
  } catch {
    return undefined // most fonts have none
  }
}

type TextLineProps = {
  p: Part
  line: Line
  /** The baseline. */
  y: number
  /** The fill of each letter; 'transparent' hides it. */
  paint?: (index: number) => string | undefined
  /** More for the text element, such as a stroke. */
  extra?: SVGAttributes<SVGTextElement>
}

/** One line in the middle of the part's x, drawn smaller when it would be wider than the part's max-width. */
export function TextLine({ p, line, y, paint, extra }: TextLineProps) {
  const size = p('font-size')
  const spacing = p('letter-spacing') * size
  const widest = p('max-width')
  const fill = resolve(line.color ?? '#FFFFFF')
  const element = useRef<SVGTextElement>(null)
  const [scale, setScale] = useState(1)
  useLayoutEffect(() => {
    const length = element.current!.getComputedTextLength()
    setScale(Math.min(1, widest / Math.max(1, length)))
  }, [line.text, widest, spacing, size])

  const letters: ReactNode = paint
    ? [...line.text].map((letter, index) => (
        <tspan key={index} fill={paint(index) ?? fill}>
          {letter}
        </tspan>
      ))
    : line.text
  return (
    // The last letter has its spacing too, which nobody sees.
    <g transform={'translate(' + (p('x') + spacing / 2) + ' ' + y + ') scale(' + scale + ')'}>
      <text
        ref={element}
        textAnchor="middle"
        fill={fill}
        {...extra}
        style={{
          fontFamily: p('font-family'),
          fontSize: size,
          letterSpacing: spacing,
          fontVariationSettings: variationOf(p),
          fontKerning: 'normal',
          whiteSpace: 'pre',
          ...extra?.style,
        }}
      >
        {letters}
      </text>
    </g>
  )
}
`
