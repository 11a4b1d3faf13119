// Times as the page writes them. Rounding comes first, so that it may carry into the next unit.

const two = (n: number) => String(n).padStart(2, '0')

/**
 * Reads the local time zone. Months count from 0, hence the added 1.
 */
export function dateShort(ms: number): string {
  const date = new Date(ms)
  return `${two(date.getMonth() + 1)}-${two(date.getDate())} ${two(date.getHours())}:${two(date.getMinutes())}`
}
export const dateFull = (ms: number) => `${new Date(ms).getFullYear()}-${dateShort(ms)}`

/**
 * Expects whole seconds, not below zero. Minutes have no upper limit: 605 gives 10:05 and 3600
 * gives 60:00.
 */
const minutesAndSeconds = (wholeSeconds: number) =>
  `${Math.floor(wholeSeconds / 60)}:${two(wholeSeconds % 60)}`

export function clockTenths(seconds: number): string {
  // 59.96 becomes 600 tenths and so 1:00.0; rounding the tenths alone would leave the minute
  // behind.
  const tenths = Math.round(Math.max(seconds, 0) * 10)
  return `${minutesAndSeconds(Math.floor(tenths / 10))}.${tenths % 10}`
}

export function clockHundredths(seconds: number): string {
  const hundredths = Math.round(Math.max(seconds, 0) * 100)
  return `${minutesAndSeconds(Math.floor(hundredths / 100))}.${two(hundredths % 100)}`
}

export function clockWhole(seconds: number): string {
  const whole = Math.round(Math.max(seconds, 0))
  // Compared after rounding: 3599.6 becomes 3600 and takes the form with hours, 1:00:00.
  if (whole < 3600) return minutesAndSeconds(whole)
  return `${Math.floor(whole / 3600)}:${two(Math.floor(whole / 60) % 60)}:${two(whole % 60)}`
}
