/** Calls at once, and after that at most once in so many milliseconds: what comes meanwhile is one more call. */
export function merged(call: () => void, everyMs: number): () => void {
  let isResting = false
  let isAskedAgain = false
  return function ask() {
    isAskedAgain = isResting
    if (isResting) return
    isResting = true
    call()
    setTimeout(() => {
      isResting = false
      if (isAskedAgain) ask()
    }, everyMs).unref()
  }
}
