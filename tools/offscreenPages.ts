// Pages that draw to pictures without the application around them: for tests, measurements and the sample effects.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openLoopback } from '../desktop/shell/chromium/loopback'
import { createOffscreen } from '../desktop/shell/chromium/offscreen'
import { createRySites } from '../desktop/shell/chromium/rySite'
import type { RyHandler } from '../desktop/shell/shell'

export async function startOffscreenPages(serve: RyHandler) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'offscreen-'))
  const clear = () => {
    try {
      rmSync(userDataDir, { recursive: true, force: true, maxRetries: 5 })
    } catch {
      // A browser that is ending still writes there.
    }
  }
  process.on('exit', clear)
  const loopback = await openLoopback(null)
  const ry = createRySites()
  loopback.addSite(ry.siteOf)
  const offscreen = createOffscreen({ userDataDir, port: loopback.port, ry, serve })
  return {
    openOffscreen: offscreen.open,
    async close() {
      await offscreen.close()
      loopback.close()
      process.off('exit', clear)
      clear()
    },
  }
}
