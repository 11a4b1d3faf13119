/** A fraction as a whole number of percent; the sign is the caller's. */
export const percent = (fraction: number) => Math.round(fraction * 100)
/** Of work that has not ended: what takes the longest may be the last step. */
export const percentUnderWay = (fraction: number) => Math.min(99, percent(fraction))
