const STEPS = {
  look: { from: 0, to: 0.15, usualSeconds: 40 },
  write: { from: 0.15, to: 0.5, usualSeconds: 90 },
  refine: { from: 0.5, to: 0.93, usualSeconds: 120 },
  check: { from: 0.93, to: 0.97, usualSeconds: 10 },
  serve: { from: 0.97, to: 0.99, usualSeconds: 5 },
}
export type MakeStep = keyof typeof STEPS

export const isMakeStep = (step: unknown): step is MakeStep =>
  typeof step === 'string' && Object.hasOwn(STEPS, step)

/** Nobody knows how long a step will take: the bar nears its end and never reaches it. */
export function makeProgress(step: MakeStep, seconds: number): number {
  const { from, to, usualSeconds } = STEPS[step]
  return from + (to - from) * (1 - Math.exp(-Math.max(0, seconds) / usualSeconds))
}
