/** A fraction as a whole number of percent; the sign is the caller's. */
export const percent = (fraction: number) => Math.round(fraction * 100)
