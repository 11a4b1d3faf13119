/** Those who want to hear of one thing. */
export function createListeners<Told extends unknown[] = []>() {
  const listeners = new Set<(...told: Told) => void>()
  return {
    /** Answers the way to stop listening. */
    add(listener: (...told: Told) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    isEmpty: () => listeners.size === 0,
    tell(...told: Told) {
      for (const listener of [...listeners]) listener(...told)
    },
  }
}
