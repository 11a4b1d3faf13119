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
