/**
 * Turns linear progress into eased progress, where 0 stands for the start and 1 for the end. The
 * basic curves are plain functions or are built by factories such as poly and bezier, and the
 * wrappers at the end of Easing take any such function and mirror it or join it to its mirror
 * image. Nothing here keeps state between calls.
 */
export type EasingFunction = (t: number) => number

const poly =
  (power: number): EasingFunction =>
  t =>
    t ** power

/**
 * Four parabolas that meet at height 1, since 7.5625 is 2.75 squared. The dips reach down to 0.75,
 * 0.9375 and 0.984375.
 */
function bounce(t: number): number {
  const strength = 7.5625
  if (t < 1 / 2.75) return strength * t * t
  if (t < 2 / 2.75) return strength * (t - 1.5 / 2.75) ** 2 + 0.75
  if (t < 2.5 / 2.75) return strength * (t - 2.25 / 2.75) ** 2 + 0.9375
  return strength * (t - 2.625 / 2.75) ** 2 + 0.984375
}

/** The curve of CSS cubic-bezier(). */
function bezier(x1: number, y1: number, x2: number, y2: number): EasingFunction {
  // Written as a negation so that NaN is refused too. y1 and y2 are free, so a curve may
  // overshoot.
  if (!(x1 >= 0 && x1 <= 1 && x2 >= 0 && x2 <= 1))
    throw new Error('Easing.bezier: x1 and x2 must lie in 0 … 1')
  const along = (a: number, b: number, s: number) =>
    3 * a * s * (1 - s) ** 2 + 3 * b * s * s * (1 - s) + s ** 3
  return t => {
    if (t <= 0 || t >= 1) return t <= 0 ? 0 : 1
    // x only ever rises along the curve, so halving always finds the place.
    let [low, high] = [0, 1]
    // 40 halvings narrow the place to 2 ** -40 of the curve.
    for (let step = 0; step < 40; step++) {
      const middle = (low + high) / 2
      if (along(x1, x2, middle) < t) low = middle
      else high = middle
    }
    return along(y1, y2, (low + high) / 2)
  }
}

export const Easing = {
  step0: (t: number) => (t > 0 ? 1 : 0),
  step1: (t: number) => (t >= 1 ? 1 : 0),
  linear: (t: number) => t,
  ease: bezier(0.42, 0, 1, 1),
  quad: poly(2),
  cubic: poly(3),
  poly,
  sin: (t: number) => 1 - Math.cos((t * Math.PI) / 2),
  // Beyond 1 the root would be of a negative number; the curve stays at 1 instead.
  circle: (t: number) => 1 - Math.sqrt(Math.max(0, 1 - t * t)),
  exp: (t: number) => 2 ** (10 * (t - 1)),
  elastic:
    (bounciness = 1): EasingFunction =>
    t =>
      1 - Math.cos((t * Math.PI) / 2) ** 3 * Math.cos(t * bounciness * Math.PI),
  // Dips below 0 first: at 0.5 it gives about -0.088.
  back:
    (overshoot = 1.70158): EasingFunction =>
    t =>
      t * t * ((overshoot + 1) * t - overshoot),
  bounce,
  bezier,
  in: (easing: EasingFunction): EasingFunction => easing,
  out:
    (easing: EasingFunction): EasingFunction =>
    t =>
      1 - easing(1 - t),
  // With quad, 0.25 gives 0.125 and 0.75 gives 0.875.
  inOut:
    (easing: EasingFunction): EasingFunction =>
    t =>
      t < 0.5 ? easing(t * 2) / 2 : 1 - easing((1 - t) * 2) / 2,
}
