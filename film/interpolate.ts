/*
 * Maps a number through a list of edges to the matching list of outputs. The ranges are checked
 * first, an input outside them is then adjusted as the options say, and pieceOf picks the two
 * edges between which the easing runs. The checks are shared with the mixing of colours, which is
 * why outputs may also be strings there.
 */
import type { EasingFunction } from './easing'

type Extrapolate = 'extend' | 'clamp' | 'identity' | 'wrap'
export type InterpolateOptions = {
  easing?: EasingFunction
  extrapolateLeft?: Extrapolate
  extrapolateRight?: Extrapolate
}

/** Maps a number from one range to another, piece by piece. */
export function interpolate(
  input: number,
  inputRange: readonly number[],
  outputRange: readonly number[],
  { easing = t => t, extrapolateLeft = 'extend', extrapolateRight = 'extend' }: InterpolateOptions = {},
): number {
  checkRanges(inputRange, outputRange)
  if (typeof input !== 'number' || Number.isNaN(input)) throw new Error(`interpolate: ${input} is no number`)
  const [first, last] = [inputRange[0]!, inputRange.at(-1)!]
  // An input on either edge counts as inside, so no option touches it.
  const beyond = input < first ? extrapolateLeft : input > last ? extrapolateRight : 'extend'
  if (beyond === 'identity') return input
  const span = last - first
  // The second modulo lifts negative remainders: -3 over 0 … 10 wraps to 7. An extended input
  // stays as it is and runs on along the piece at that end.
  const at =
    beyond === 'clamp'
      ? Math.min(last, Math.max(first, input))
      : beyond === 'wrap'
        ? first + ((((input - first) % span) + span) % span)
        : input
  const piece = pieceOf(at, inputRange)
  const [from, to] = [inputRange[piece]!, inputRange[piece + 1]!]
  const [start, end] = [outputRange[piece]!, outputRange[piece + 1]!]
  // For 15 in [0, 10, 20] to [0, 100, 0] this is 100 + (0 - 100) * 0.5 = 50.
  return start + (end - start) * easing((at - from) / (to - from))
}

/**
 * An inner edge belongs to the piece that ends there: in [0, 10, 20], 10 gives 0. Inputs below the
 * range get the first piece, those above it the last.
 */
export function pieceOf(input: number, range: readonly number[]): number {
  const next = range.findIndex((edge, index) => index > 0 && input <= edge)
  return next === -1 ? range.length - 2 : next - 1
}

export function checkRanges(inputRange: readonly number[], outputRange: readonly unknown[]) {
  if (inputRange.length !== outputRange.length) {
    throw new Error(
      `inputRange (${inputRange.length}) and outputRange (${outputRange.length}) must have the same length`,
    )
  }
  if (inputRange.length < 2) throw new Error('inputRange must have at least 2 elements')
  if ([...inputRange, ...outputRange].some(edge => typeof edge === 'number' && !Number.isFinite(edge))) {
    throw new Error('inputRange and outputRange must hold finite numbers')
  }
  // Equal neighbours would make the division by the width of a piece a division by 0.
  if (inputRange.some((edge, index) => index > 0 && edge <= inputRange[index - 1]!)) {
    throw new Error(`inputRange must be strictly increasing but is [${inputRange.join(', ')}]`)
  }
}
