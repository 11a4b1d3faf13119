declare global {
  interface Window {
    /** Where the effect's public files lie. Set by the page, which alone changes when an effect gets a new id. */
    remotion_staticBase?: string
  }
}

export function staticFile(path: string): string {
  const parts = path.split('/').filter(Boolean).map(encodeURIComponent)
  return [(window.remotion_staticBase ?? '').replace(/\/+$/, ''), ...parts].join('/')
}

// Sources that load something themselves say so with these. Whoever draws a frame here waits for fonts and
// pictures on its own, so there is nothing to hold up.
let handles = 0
export const delayRender = (_label?: string): number => ++handles
export const continueRender = (_handle: number) => {}
export function cancelRender(error: unknown): never {
  throw error instanceof Error ? error : new Error(String(error))
}
