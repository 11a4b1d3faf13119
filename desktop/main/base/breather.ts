/** Lets the rest of the core run in between, during a walk that may be long. */
export function breather(holdMs = 10) {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < holdMs) return
    await new Promise(setImmediate)
    since = performance.now()
  }
}
