// Finds the place where drawn letters lie best on the seen ones.

/**
 * Each of the strides says how far each measure of a place is moved at once. Goes in the first one while that leads to
 * better places, then in the next. `better` answers what is found where one measure is changed, or null when that is no
 * better.
 */
export function climb<Measure extends string, Found>(
  start: Found,
  strides: readonly Record<Measure, number>[],
  better: (from: Found, measure: Measure, by: number) => Found | null,
  mostRounds = Number.POSITIVE_INFINITY,
): Found {
  let best = start
  let rounds = 0
  for (const steps of strides) {
    for (let before: Found | null = null; before !== best && rounds < mostRounds; rounds++) {
      before = best
      for (const [measure, step] of Object.entries(steps) as [Measure, number][]) {
        best = better(best, measure, step) ?? better(best, measure, -step) ?? best
      }
    }
  }
  return best
}
