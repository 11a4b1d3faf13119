import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { browserFlags } from '../../desktop/shell/chromium/browserFlags'
import { startBrowser } from '../../desktop/shell/chromium/devtools'
import { findBrowser } from '../../desktop/shell/chromium/findBrowser'
import { startDevserver } from '../../devserver/start'
import type { BenchRows } from '../benchRow'
import { buildDir } from '../build'
import { freshHome, startApp } from '../drive'

/** The page tells it at that moment, as the browser alone does: nobody asks again and again. */
const SIGN_IN_SHOWN = `new Promise(resolve => {
  const look = () => document.querySelector('[data-ui-id="login-web"]') && resolve()
  new MutationObserver(look).observe(document, { childList: true, subtree: true })
  look()
})`

async function seconds(work: () => Promise<unknown>): Promise<number> {
  const startedMs = performance.now()
  await work()
  return (performance.now() - startedMs) / 1000
}

/** From the command to a sign-in button that can be pressed, against the browser alone with an empty page. */
export const rows: BenchRows = [
  async () => {
    const home = freshHome()
    const server = await startDevserver({ port: 0, dataDir: `${home}/server`, workMs: 0 })
    return {
      name: 'Start to window',
      unit: 's',
      rounds: 15,
      async ours() {
        let app: Awaited<ReturnType<typeof startApp>> | undefined
        const taken = await seconds(async () => {
          // By its entry: installed copies don't look for something to build.
          const entry = join(buildDir, 'core/main.js')
          // Where a machine names further certificates, Node reads all that it knows before our first line: 80 ms.
          const env = { LUMAQUILL_SERVER: server.address, NODE_EXTRA_CA_CERTS: '' }
          app = await startApp({ home, entry, env })
          await app.page.evaluate(SIGN_IN_SHOWN)
        })
        await app?.close()
        return taken
      },
      against: {
        name: 'browser alone',
        async measure() {
          let close = async () => {}
          const taken = await seconds(async () => {
            const flags = [...browserFlags(`${home}/plain`), '--headless=new', 'about:blank']
            const browser = await startBrowser(findBrowser(), flags)
            close = browser.close
            const shown = new Promise(resolve => browser.devtools.on('Target.targetCreated', resolve))
            await browser.devtools.send('Target.setDiscoverTargets', { discover: true })
            await shown
          })
          await close()
          return taken
        },
      },
      async close() {
        await server.close()
        rmSync(home, { recursive: true, force: true })
      },
    }
  },
]
