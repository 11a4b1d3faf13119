// Whether the server can be reached, judged by the calls that the page makes anyway. One miss is no news: only the
// second in a row shows as offline. While the server is missed it is asked again and again, with growing waits.

const WAITS_MS = [1000, 5000, 10_000, 30_000]

export function createServerWatch(tools: { askAgain: () => void; showOffline: (offline: boolean) => void }) {
  let misses = 0
  let retry: ReturnType<typeof setTimeout> | null = null
  const backs = new Set<() => void>()

  function dropRetry() {
    if (retry !== null) clearTimeout(retry)
    retry = null
  }
  function askAgain() {
    dropRetry()
    tools.askAgain()
  }

  return {
    /** Hears of every call whether the server answered it. */
    reached(answered: boolean) {
      if (answered) {
        const wasOffline = misses > 1
        misses = 0
        dropRetry()
        if (!wasOffline) return
        tools.showOffline(false)
        for (const listener of [...backs]) listener()
        return
      }
      // Calls that fail together are one miss.
      if (retry !== null) return
      misses++
      if (misses === 2) tools.showOffline(true)
      retry = setTimeout(askAgain, WAITS_MS[Math.min(misses, WAITS_MS.length) - 1])
    },
    /** Brings a waiting retry forward. False when none waits. */
    retryNow(): boolean {
      if (retry === null) return false
      askAgain()
      return true
    },
    /** Calls the listener each time the server answers again after it was shown as offline. */
    onBack(listener: () => void) {
      backs.add(listener)
      return () => {
        backs.delete(listener)
      }
    },
  }
}
