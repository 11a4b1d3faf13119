export type SpringConfig = {
  damping: number
  mass: number
  stiffness: number
  overshootClamping: boolean
}

const DEFAULT: SpringConfig = { damping: 10, mass: 1, stiffness: 100, overshootClamping: false }
const REST_THRESHOLD = 0.005

type SpringOptions = {
  frame: number
  fps: number
  config?: Partial<SpringConfig>
  from?: number
  to?: number
  /** Stretches the whole movement to this length. */
  durationInFrames?: number
  durationRestThreshold?: number
  delay?: number
  reverse?: boolean
}

/** The place of a weight on a spring that is let go at frame 0. Until then it rests at `from`. */
export function spring({
  frame,
  fps,
  config,
  from = 0,
  to = 1,
  durationInFrames,
  durationRestThreshold = REST_THRESHOLD,
  delay = 0,
  reverse = false,
}: SpringOptions): number {
  const weight = weightOf(config)
  const naturalFrames =
    durationInFrames !== undefined || reverse
      ? measureSpring({ fps, config, threshold: durationRestThreshold })
      : 0
  const frames = durationInFrames ?? naturalFrames
  const since = reverse ? frames - (frame - delay) : frame - delay
  if (since <= 0) return from
  if (durationInFrames !== undefined && since >= durationInFrames) return to
  const naturalFrame = durationInFrames === undefined ? since : (since * naturalFrames) / durationInFrames
  const way = 1 - distance(naturalFrame / fps, weight)
  return from + (to - from) * (weight.overshootClamping ? Math.min(1, way) : way)
}

/** The number of frames after which the spring stays within the threshold of its end. */
export function measureSpring({
  fps,
  config,
  threshold = REST_THRESHOLD,
}: {
  fps: number
  config?: Partial<SpringConfig>
  threshold?: number
}): number {
  const weight = weightOf(config)
  if (!(threshold > 0)) throw new Error('measureSpring: threshold must be above 0')
  let lastFrame = 0
  for (let frame = 1; reach(frame / fps, weight) >= threshold; frame++) {
    if (Math.abs(distance(frame / fps, weight)) >= threshold) lastFrame = frame
  }
  return lastFrame + 1
}

function weightOf(config?: Partial<SpringConfig>): SpringConfig {
  const weight = { ...DEFAULT, ...config }
  for (const name of ['damping', 'mass', 'stiffness'] as const) {
    if (!(weight[name] > 0)) throw new Error(`spring: ${name} must be above 0 but is ${weight[name]}`)
  }
  return weight
}

const pullOf = ({ stiffness, mass }: SpringConfig) => Math.sqrt(stiffness / mass)
const ratioOf = ({ damping, stiffness, mass }: SpringConfig) => damping / (2 * Math.sqrt(stiffness * mass))

/** How far the weight still is from its end, beginning with 1. A strongly damped one creeps there without swinging. */
function distance(seconds: number, weight: SpringConfig): number {
  const pull = pullOf(weight)
  const ratio = ratioOf(weight)
  const turn = Math.sqrt(Math.abs(1 - ratio * ratio))
  if (turn < 1e-4) return Math.exp(-pull * seconds) * (1 + pull * seconds)
  if (ratio < 1) {
    const angle = pull * turn * seconds
    return Math.exp(-ratio * pull * seconds) * (Math.cos(angle) + (ratio / turn) * Math.sin(angle))
  }
  const slow = -pull / (ratio + turn)
  const fast = -pull * (ratio + turn)
  return (fast * Math.exp(slow * seconds) - slow * Math.exp(fast * seconds)) / (fast - slow)
}

/** How far the weight can still swing from now on. */
function reach(seconds: number, weight: SpringConfig): number {
  const ratio = ratioOf(weight)
  const turn = Math.sqrt(Math.abs(1 - ratio * ratio))
  if (ratio >= 1 || turn < 1e-4) return distance(seconds, weight)
  return Math.exp(-ratio * pullOf(weight) * seconds) / turn
}
