import { Easing, type EasingFunction } from '../../../film/easing'

/** The ways in which things come to rest, as they stand in effect sources. `swing` is a number from the template. */
export const easeSources = {
  'out-cubic': 'Easing.out(Easing.cubic)',
  linear: 'Easing.linear',
  'out-quad': 'Easing.out(Easing.quad)',
  'out-exp': 'Easing.out(Easing.exp)',
  'in-out': 'Easing.inOut(Easing.cubic)',
  'in-quad': 'Easing.quad',
  'in-cubic': 'Easing.cubic',
  back: 'Easing.out(Easing.back(swing))',
  elastic: 'Easing.elastic(swing)',
  bounce: 'Easing.out(t => 1 - Easing.bounce(1 - t))',
  spring:
    't => 1 - Math.exp(-6 * t) * (Math.cos(Math.PI * swing * t) + (6 / (Math.PI * swing)) * Math.sin(Math.PI * swing * t))',
} as const
export type EaseName = keyof typeof easeSources

const swings: Partial<Record<EaseName, number[]>> = {
  back: [0.7, 1.2, 1.70158, 2.4, 3.4],
  elastic: [1, 2, 3, 4],
  spring: [1.4, 2, 2.8, 3.6, 4.3, 5.2, 6.5],
}

export type Ease = { name: EaseName; swing: number; ease: EasingFunction }

/** Every ease in every strength, the plainest first. */
export const allEases: Ease[] = (Object.keys(easeSources) as EaseName[]).flatMap(name =>
  (swings[name] ?? [0]).map(swing => ({
    name,
    swing,
    // One text for what is tried here and what effects do.
    ease: new Function('Easing', 'swing', `return ${easeSources[name]}`)(Easing, swing) as EasingFunction,
  })),
)
