import { checkRanges, interpolate } from './interpolate'

type Rgba = [number, number, number, number]

/** Mixes CSS colours of any notation. Outside the range the colour at its end stays. */
export function interpolateColors(
  input: number,
  inputRange: readonly number[],
  outputRange: readonly string[],
): string {
  checkRanges(inputRange, outputRange)
  const colors = outputRange.map(rgbaOf)
  const channel = (index: 0 | 1 | 2 | 3) =>
    interpolate(
      input,
      inputRange,
      colors.map(color => color[index]),
      { extrapolateLeft: 'clamp', extrapolateRight: 'clamp' },
    )
  const [red, green, blue] = [channel(0), channel(1), channel(2)].map(Math.round)
  return `rgba(${red}, ${green}, ${blue}, ${Number(channel(3).toFixed(3))})`
}

const known = new Map<string, Rgba>()
let pen: CanvasRenderingContext2D | null = null

// The browser reads the colours, so that names, hsl() and all that CSS will ever have are right.
function rgbaOf(color: string): Rgba {
  const cached = known.get(color)
  if (cached) return cached
  if (!CSS.supports('color', color)) throw new Error(`interpolateColors: ${color} is no colour`)
  pen ??= document.createElement('canvas').getContext('2d')!
  pen.fillStyle = color
  const rgba = channelsOf(pen.fillStyle)
  known.set(color, rgba)
  return rgba
}

// A canvas gives its colour back as #rrggbb, or as rgba() when it is not opaque.
function channelsOf(text: string): Rgba {
  if (!text.startsWith('#')) return text.match(/[\d.]+/g)!.map(Number) as Rgba
  const value = Number.parseInt(text.slice(1), 16)
  return [value >> 16, (value >> 8) & 255, value & 255, 1]
}
