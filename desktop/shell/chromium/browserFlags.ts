import { statfsSync } from 'node:fs'

/** What every browser of ours starts with: none asks, reports, updates or looks for another copy of itself. */
export function browserFlags(profileDir: string): string[] {
  return [
    `--user-data-dir=${profileDir}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-sync',
    '--disable-search-engine-choice-screen',
    '--hide-crash-restore-bubble',
    '--password-store=basic',
    '--use-mock-keychain',
    '--autoplay-policy=no-user-gesture-required',
    // Two pages in one process would wait for each other, and a page kept for "back" never ends.
    // A script fetched in the background is compiled anew each time, though the browser has kept it compiled. And the
    // first script waits until a list of scripts that many websites share is read, of which we have none.
    '--disable-features=BackForwardCache,ProcessPerSiteUpToMainFrameThreshold,Translate,MediaRouter,BackgroundResourceFetch,CacheSharingForPervasiveResources',
    // Chromium refuses to sandbox processes of root; in that case we usually run in a small container.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(hasSmallSharedMemory() ? ['--disable-dev-shm-usage'] : []),
  ]
}

/**
 * For pages that are drawn to pictures. A browser paints in tiles, repaints only what it takes for changed, and shows a
 * page while large pictures are still being decoded: all of that can be seen in a single frame.
 */
export const PICTURE_FLAGS = [
  ...['--default-tile-width=2048', '--default-tile-height=2048'],
  ...['--max-untiled-layer-width=2048', '--max-untiled-layer-height=2048'],
  ...['--disable-partial-raster', '--disable-checker-imaging'],
  ...['--hide-scrollbars', '--force-color-profile=srgb'],
]

/**
 * Shuts a browser in with the server on this port: all sites that it may open are there, under names of their own.
 * Everything else that a page tries, known to its content rules or not, ends at the same server, which refuses it.
 */
export const shutIn = (port: number): string[] => [
  `--host-resolver-rules=MAP *.localhost 127.0.0.1:${port}`,
  `--proxy-server=http://127.0.0.1:${port}`,
  '--proxy-bypass-list=<-loopback>;*.localhost',
  // Calls from browser to browser know no proxy. The second name is that of the small build without windows.
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
]

function hasSmallSharedMemory(): boolean {
  if (process.platform !== 'linux') return false
  try {
    const { blocks, bsize } = statfsSync('/dev/shm')
    return blocks * bsize < 512 * 1024 * 1024
  } catch {
    return true
  }
}
