// Turns followed moments into a few numbers that an effect can be given and a person can change: how long something
// takes to come, from where, and how it comes to rest.

import { allEases, type EaseName } from '../../writing/eases'
import { atRest, type Moment, type Pose } from './trackMotion'

/** `scale`, `x`, `y` and `turn` tell where it is when it begins to come, against its place at rest. */
export type Move = Pose & { seconds: number; fadeSeconds: number; ease: EaseName; swing: number }
export type Entrance = { startSeconds: number; move: Move }
/** A movement that goes on for as long as the thing is there. */
export type Idle = Pose & { seconds: number /** The part of a turn with which it begins. */; begin: number }

export const noMove: Move = {
  scale: 1,
  x: 0,
  y: 0,
  turn: 0,
  seconds: 0,
  fadeSeconds: 0,
  ease: 'out-cubic',
  swing: 0,
}

const channels = ['scale', 'x', 'y', 'turn'] as const
const longestSeconds = 1.6

/** All channels in pixels, as far as the edge of the thing moves by them. */
const weightsFor = (sizePx: number) => ({ scale: sizePx / 2, x: 1, y: 1, turn: sizePx / 2 })

type Fitting = {
  sizePx: number
  /** The time of a frame. */
  stepSeconds: number
  /** The part of the thing that is on the picture in a pose. */
  visible: (pose: Pose) => number
  /** So many frames before the first one that shows it, it began at the latest. */
  leastEarly?: number
}

/** The moments run from before the thing is there until it rests. */
export function fitEntrance(moments: readonly Moment[], fitting: Fitting): Entrance | null {
  const { sizePx, stepSeconds, visible, leastEarly = 0 } = fitting
  const present = moments.filter(({ sure }) => sure > 0)
  const first = present[0]
  if (!first) return null
  const rest = present.at(-1)!
  const weights = weightsFor(sizePx)
  const away = (moment: Moment) =>
    Math.hypot(...channels.map(name => (moment[name] - rest[name]) * weights[name]))
  const fade = fadeOf(present, stepSeconds, leastEarly)
  const fadeSeconds = fade.seconds
  // Where it is faint, its place is a guess.
  const clear = present.filter(({ sure, opacity }) => sure > 0.6 && opacity > 0.3)
  const farthest = Math.max(...(clear.length > 0 ? clear : present).map(away))
  // Less than this is how far the eye may be wrong.
  if (farthest < Math.max(0.7, sizePx * 0.012)) {
    return { startSeconds: fade.startSeconds, move: { ...noMove, fadeSeconds } }
  }

  const lastMoving = present.findLast(moment => away(moment) > farthest * 0.03) ?? first
  const moving = present.filter(({ seconds }) => seconds <= lastMoving.seconds + stepSeconds * 3)
  const half = stepSeconds / 2
  const shortest = Math.max(2, Math.floor(((lastMoving.seconds - first.seconds) * 0.7) / half)) * half
  const isCutOff = visible(first) < 0.95
  let best: { error: number; start: number; move: Move } | undefined
  // Tiny or still outside of the picture, it was there before it could be seen.
  const fadeFrames = Math.round((first.seconds - fade.startSeconds) / stepSeconds)
  for (const early of fadeSeconds > 0 ? [fadeFrames] : [0, 1, 2, 3, 4, 5]) {
    if (early < leastEarly) continue
    const start = first.seconds - early * stepSeconds
    for (let seconds = shortest; seconds <= longestSeconds; seconds += half) {
      for (const [index, { name, swing, ease }] of allEases.entries()) {
        const left = moving.map(
          moment => 1 - ease(Math.min(1, Math.max(0, (moment.seconds - start) / seconds))),
        )
        const { pose, error } = solve(moving, left, rest, weights)
        // Between two that are as good, the plainer one is easier to work with.
        // What came over the edge was not there all at once.
        const popsUp = isCutOff && visible(pose) > 0.05 ? 0.03 : 0
        const total = error + (index * 0.0002 + seconds * 0.001 + early * 0.001 + popsUp) * sizePx
        if (pose.scale < -0.05 || (best && total >= best.error)) continue
        if (early > 1 && fadeSeconds === 0) {
          const last = poseWith(pose, 1 - ease(((early - 1) * stepSeconds) / seconds))
          if (last.scale > 0.38 && visible(last) > 0.2) continue
        }
        const move = { ...pose, scale: Math.max(0, pose.scale), seconds, fadeSeconds, ease: name, swing }
        best = { error: total, start, move }
      }
    }
  }
  if (!best) return { startSeconds: fade.startSeconds, move: noMove }
  return { startSeconds: best.start, move: plainer(best.move, weights, farthest) }
}

/** What hardly shows beside the main movement is how far the eye was wrong. */
function plainer(move: Move, weights: Record<keyof Pose, number>, farthest: number): Move {
  const still: Pose = { scale: 1, x: 0, y: 0, turn: 0 }
  const plain = { ...move }
  for (const name of channels) {
    if (Math.abs(move[name] - still[name]) * weights[name] < farthest * 0.14) plain[name] = still[name]
  }
  return plain
}

const poseWith = (pose: Pose, left: number): Pose => ({
  scale: 1 + (pose.scale - 1) * left,
  x: pose.x * left,
  y: pose.y * left,
  turn: pose.turn * left,
})

/** The pose at the beginning that explains the moments best, when `left` of the way is still to go at each. */
function solve(
  moments: readonly Moment[],
  left: readonly number[],
  rest: Pose,
  weights: Record<keyof Pose, number>,
): { pose: Pose; error: number } {
  const sum = moments.reduce((total, { sure }, index) => total + sure * left[index]! ** 2, 0)
  let squares = 0
  const pose = { ...rest }
  for (const name of channels) {
    let amount = 0
    for (const [index, moment] of moments.entries()) {
      amount += moment.sure * left[index]! * (moment[name] - rest[name])
    }
    amount /= Math.max(1e-6, sum)
    pose[name] = (name === 'scale' ? 1 : 0) + amount
    for (const [index, moment] of moments.entries()) {
      squares += moment.sure * ((moment[name] - rest[name] - amount * left[index]!) * weights[name]) ** 2
    }
  }
  return { pose, error: Math.sqrt(squares / Math.max(1, moments.length)) }
}

const SMALL = 0.6

/** Small and fast things look fainter than they are: only a real rise counts as one. */
function fadeOf(
  present: readonly Moment[],
  stepSeconds: number,
  leastEarly: number,
): { startSeconds: number; seconds: number } {
  const first = present[0]!
  const atOnce = { startSeconds: first.seconds - leastEarly * stepSeconds, seconds: 0 }
  // As long as it grows, its strokes are too thin to be seen whole.
  if (present.every(({ opacity, scale }) => opacity > 0.72 || scale < SMALL)) return atOnce
  let best = { error: Number.POSITIVE_INFINITY, ...atOnce }
  // What fades in cannot be seen yet in its first frame, and over a restless picture not for a while.
  for (let early = 1; early <= 1 + first.opacity * 16; early++) {
    const startSeconds = first.seconds - early * stepSeconds
    for (let seconds = stepSeconds; seconds <= 1.2; seconds += stepSeconds / 2) {
      const squares = present.reduce(
        (sum, moment) => sum + (moment.opacity - Math.min(1, (moment.seconds - startSeconds) / seconds)) ** 2,
        0,
      )
      const error = squares + early * 1e-3
      if (error < best.error) best = { error, startSeconds, seconds }
    }
  }
  return best.seconds < stepSeconds * 2.6 ? atOnce : best
}

/** The same for the end, where time runs backwards: `startSeconds` is then the moment at which it is gone. */
export function fitExit(moments: readonly Moment[], fitting: Fitting): Entrance | null {
  const reversed = moments.map(moment => ({ ...moment, seconds: -moment.seconds })).reverse()
  // The frame in which it was seen last lasts until the next one.
  const found = fitEntrance(reversed, { ...fitting, leastEarly: 1 })
  return found && { ...found, startSeconds: -found.startSeconds }
}

/** Where something is that moves slowly and evenly for as long as it is there; null for what does not. */
export function fitDrift(moments: readonly Moment[], sizePx: number): ((seconds: number) => Pose) | null {
  const seen = moments.filter(({ sure, opacity }) => sure > 0.6 && opacity > 0.6)
  if (seen.length < 12 || seen.at(-1)!.seconds - seen[0]!.seconds < longestSeconds) return null
  const weights = weightsFor(sizePx)
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
  const middle = mean(seen.map(({ seconds }) => seconds))
  const spread = mean(seen.map(({ seconds }) => (seconds - middle) ** 2))
  const lines = channels.map(name => {
    const usual = mean(seen.map(moment => moment[name]))
    const perSecond = mean(seen.map(moment => (moment[name] - usual) * (moment.seconds - middle))) / spread
    return { name, usual, perSecond }
  })
  const poseAt = (seconds: number): Pose => {
    const pose = { ...atRest }
    for (const { name, usual, perSecond } of lines) pose[name] = usual + perSecond * (seconds - middle)
    return pose
  }
  const far = (one: Pose, other: Pose) =>
    Math.hypot(...channels.map(name => (one[name] - other[name]) * weights[name]))
  const way = far(poseAt(seen[0]!.seconds), poseAt(seen.at(-1)!.seconds))
  const wrong = Math.sqrt(mean(seen.map(moment => far(moment, poseAt(moment.seconds)) ** 2)))
  return way > Math.max(2, sizePx * 0.02) && wrong < way * 0.08 ? poseAt : null
}

/** Looks for something that repeats while the thing is at rest. */
export function fitIdle(
  moments: readonly Moment[],
  sizePx: number,
  startSeconds: number,
): { idle: Idle; rest: Pose } | null {
  const seen = moments.filter(({ sure }) => sure > 0.6)
  if (seen.length < 12) return null
  const weights = weightsFor(sizePx)
  const length = seen.at(-1)!.seconds - seen[0]!.seconds
  const spreadOf = (name: keyof Pose) => {
    const mean = seen.reduce((sum, moment) => sum + moment[name], 0) / seen.length
    return {
      mean,
      squares: seen.reduce((sum, moment) => sum + ((moment[name] - mean) * weights[name]) ** 2, 0),
    }
  }
  const whole = channels.reduce((sum, name) => sum + spreadOf(name).squares, 0)
  if (Math.sqrt(whole / seen.length) < Math.max(0.5, sizePx * 0.008)) return null

  let best: { explained: number; period: number; waves: Record<keyof Pose, number[]> } | undefined
  for (let period = 0.2; period < Math.min(5, length * 1.3); period *= 1.04) {
    const waves = {} as Record<keyof Pose, number[]>
    let leftOver = 0
    for (const name of channels) {
      const wave = waveIn(seen, name, period, startSeconds)
      waves[name] = wave.parts
      leftOver += wave.left * weights[name] ** 2
    }
    const explained = 1 - leftOver / whole
    if (!best || explained > best.explained) best = { explained, period, waves }
  }
  if (!best || best.explained < 0.8) return null

  // One beginning for all: that of the channel which moves most.
  const sizeOf = (name: keyof Pose) => Math.hypot(best.waves[name][1]!, best.waves[name][2]!)
  const main = channels.reduce((one, other) =>
    sizeOf(other) * weights[other] > sizeOf(one) * weights[one] ? other : one,
  )
  const angleOf = (name: keyof Pose) => Math.atan2(best.waves[name][2]!, best.waves[name][1]!)
  const amount = (name: keyof Pose) => {
    const size = sizeOf(name) * Math.cos(angleOf(name) - angleOf(main))
    return Math.abs(size * weights[name]) > Math.max(0.4, sizePx * 0.006) ? size : 0
  }
  const begin = (((angleOf(main) / (2 * Math.PI)) % 1) + 1) % 1
  const idle = { scale: amount('scale'), x: amount('x'), y: amount('y'), turn: amount('turn') }
  const mean = (name: keyof Pose) => best.waves[name][0]!
  return {
    idle: { ...idle, seconds: best.period, begin },
    rest: { scale: mean('scale'), x: mean('x'), y: mean('y'), turn: mean('turn') },
  }
}

/** value = parts[0] + parts[1] sin + parts[2] cos, by least squares. */
function waveIn(moments: readonly Moment[], name: keyof Pose, period: number, startSeconds: number) {
  const rows = moments.map(({ seconds }) => {
    const angle = ((seconds - startSeconds) / period) * 2 * Math.PI
    return [1, Math.sin(angle), Math.cos(angle)]
  })
  const values = moments.map(moment => moment[name])
  const table = [0, 1, 2].map(i => [
    ...[0, 1, 2].map(j => rows.reduce((sum, row) => sum + row[i]! * row[j]!, 0) + (i === j ? 1e-9 : 0)),
    rows.reduce((sum, row, index) => sum + row[i]! * values[index]!, 0),
  ])
  for (let pivot = 0; pivot < 3; pivot++) {
    for (let row = 0; row < 3; row++) {
      if (row === pivot) continue
      const factor = table[row]![pivot]! / table[pivot]![pivot]!
      for (let column = pivot; column < 4; column++) table[row]![column]! -= factor * table[pivot]![column]!
    }
  }
  const parts = table.map((row, index) => row[3]! / row[index]!)
  const left = rows.reduce(
    (sum, row, index) =>
      sum + (values[index]! - row.reduce((all, part, at) => all + part * parts[at]!, 0)) ** 2,
    0,
  )
  return { parts, left }
}

/** What of the poses another movement does not explain. */
export const without = (moments: readonly Moment[], poseAt: (seconds: number) => Pose): Moment[] =>
  moments.map(moment => {
    const own = poseAt(moment.seconds)
    const pose = { ...moment }
    for (const name of channels) pose[name] -= own[name] - atRest[name]
    return pose
  })

export const idlePoseAt =
  (idle: Idle, startSeconds: number) =>
  (seconds: number): Pose => {
    const wave = Math.sin(((seconds - startSeconds) / idle.seconds + idle.begin) * 2 * Math.PI)
    const pose = { ...atRest }
    for (const name of channels) pose[name] += idle[name] * wave
    return pose
  }
