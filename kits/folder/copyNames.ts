// The name that a copy gets beside its original.

/** "Notes 2" for Notes, img010 for img009. */
export function nextCopyName(name: string, taken: readonly string[]): string {
  const used = new Set(taken.map(other => other.toLowerCase()))
  const digits = /\d+$/.exec(name)?.[0]
  const stem = digits ? name.slice(0, -digits.length) : `${name} `
  // Runs of digits may be longer than a number is exact.
  for (let counter = digits ? BigInt(digits) + 1n : 2n; ; counter++) {
    const copy = stem + String(counter).padStart(digits?.length ?? 1, '0')
    if (!used.has(copy.toLowerCase())) return copy
  }
}

/** The same for a file, whose ending stays: Plan 2.md for Plan.md. */
export function nextCopyFileName(name: string, isDirectory: boolean, taken: readonly string[]): string {
  const dot = isDirectory ? 0 : name.lastIndexOf('.')
  const ending = dot > 0 ? name.slice(dot) : ''
  const stems = taken
    .filter(other => other.toLowerCase().endsWith(ending.toLowerCase()))
    .map(other => other.slice(0, other.length - ending.length))
  return nextCopyName(name.slice(0, name.length - ending.length), stems) + ending
}
