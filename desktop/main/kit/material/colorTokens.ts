/*
 * Gives colours names people would use and keeps them as tokens. A reference first looks for the
 * nearest colour among the tokens, and adds the colour under the first free key when none is near
 * enough. Both ways of adding change the token record that the caller passes in.
 */
import type { TemplateToken } from '../../../../shared/effectFormat'
import type { Language } from '../../../../shared/vocabulary'
import { distance, hexRgb } from '../video/colorAreas'

type Tokens = Record<string, TemplateToken>

/**
 * Upper bounds in degrees, not included themselves, in rising order because the first match wins.
 * Red is at both ends of the circle, and 361 leaves no hue without a name.
 */
const HUES: [below: number, key: string, zh: string][] = [
  [15, 'red', '红'],
  [40, 'orange', '橙'],
  [70, 'yellow', '黄'],
  [160, 'green', '绿'],
  [195, 'teal', '青绿'],
  [250, 'blue', '蓝'],
  [290, 'purple', '紫'],
  [335, 'pink', '粉'],
  [361, 'red', '红'],
]

/** What people call a colour, as a word for keys and in Chinese. */
export function colorName(hex: string): [key: string, zh: string] {
  const [red, green, blue] = hexRgb(hex).map(value => value / 255) as [number, number, number]
  const most = Math.max(red, green, blue)
  const strength = most - Math.min(red, green, blue)
  const lightness = most - strength / 2
  if (lightness > 0.94) return ['white', '白']
  if (lightness < 0.13) return ['ink', '近黑']
  if (strength / (1 - Math.abs(2 * lightness - 1) || 1) < 0.12) {
    return lightness > 0.5 ? ['light-gray', '浅灰'] : ['dark-gray', '深灰']
  }
  // Grays have returned by now, so strength is above zero and hueOf can divide by it.
  const hue = hueOf(red, green, blue, strength)
  const [, key, zh] = HUES.find(([below]) => hue < below)!
  if (lightness < 0.3) return [`dark-${key}`, `深${zh}`]
  return lightness > 0.75 ? [`light-${key}`, `浅${zh}`] : [key, zh]
}

function hueOf(red: number, green: number, blue: number, strength: number): number {
  const most = Math.max(red, green, blue)
  const sixth =
    most === red
      ? (green - blue) / strength
      : most === green
        ? 2 + (blue - red) / strength
        : 4 + (red - green) / strength
  // Brings negative hues into the circle: #FF0011 gives -4 degrees, which becomes 356 and is red
  // again.
  return (sixth * 60 + 360) % 360
}

/** Adds a colour under a name of its own and answers its key. */
export function addColor(tokens: Tokens, hex: string, names: Language): string {
  const [word, zh] = colorName(hex)
  const shown = names === 'en' ? word[0]!.toUpperCase() + word.slice(1).replace('-', ' ') : zh
  let [key, name] = [`color-${word}`, shown]
  // Key and name get the same number, so color-red and Red are followed by color-red-2 and Red 2.
  for (let n = 2; Object.hasOwn(tokens, key); n++) [key, name] = [`color-${word}-${n}`, `${shown} ${n}`]
  tokens[key] = { name, value: hex }
  return key
}

const SAME = 14

/** Refers to the token of the nearest colour, which is added when none is near. */
export function colorReference(tokens: Tokens, hex: string, names: Language): string {
  // Tokens may also hold fonts, so only values of six hex digits are compared.
  const near = Object.entries(tokens)
    .filter(([, { value }]) => /^#[0-9a-f]{6}$/i.test(value))
    .map(([key, { value }]) => ({ key, off: distance(hexRgb(value), hexRgb(hex)) }))
    .filter(({ off }) => off < SAME)
    .sort((a, b) => a.off - b.off)
  return `$${near[0]?.key ?? addColor(tokens, hex, names)}`
}
