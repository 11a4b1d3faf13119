/** Wakes requests that are held until there is something to answer. */
export function createBell() {
  const listeners = new Set<() => void>()
  return {
    ring() {
      for (const listener of [...listeners]) listener()
    },
    /** Until it rings, the time is over, or nobody waits for the answer any more. */
    heard: (ms: number, gone: AbortSignal) =>
      new Promise<void>(resolve => {
        const done = () => {
          clearTimeout(timer)
          listeners.delete(done)
          gone.removeEventListener('abort', done)
          resolve()
        }
        const timer = setTimeout(done, ms)
        listeners.add(done)
        gone.addEventListener('abort', done)
      }),
  }
}
