// A real shell over a small page, for the shell's own tests.

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { vi } from 'vitest'
import { repoDir } from '../../tools/build'
import { attachApp } from '../../tools/drive'
import { createShell } from './createShell'
import type { Shell, WindowOptions } from './shell'

export const windowOptions = (pageDir: string): WindowOptions => ({
  title: 'Test',
  widthPx: 900,
  heightPx: 800,
  minWidthPx: 720,
  minHeightPx: 700,
  backgroundColor: () => '#ffffff',
  page: { dir: pageDir },
})

export function writePage(dir: string, script: string) {
  mkdirSync(dir, { recursive: true })
  writeFileSync(
    join(dir, 'index.html'),
    '<head></head><body><div data-ui-id="area">Test</div><script src="page.js"></script>',
  )
  writeFileSync(join(dir, 'page.js'), script)
}

export const buildBridge = (builtDir: string) =>
  build({
    entryPoints: [join(repoDir, 'desktop/shell/page/installBridge.ts')],
    outfile: join(builtDir, 'bridge.js'),
    bundle: true,
    logLevel: 'error',
  })

/** The page's script runs after the bridge is there. The prepare step registers what the core answers. */
export async function startTestShell(
  { mode }: { mode: 'headless' | 'address' },
  pageScript: string,
  prepare: (shell: Shell) => void = () => {},
) {
  const dir = mkdtempSync(join(tmpdir(), 'shell-'))
  const pageDir = join(dir, 'page')
  writePage(pageDir, pageScript)
  await buildBridge(dir)
  vi.stubEnv('LUMAQUILL_HEADLESS', mode === 'headless' ? '1' : '')
  vi.stubEnv('LUMAQUILL_WINDOW', mode === 'address' ? 'address' : '')
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', '') // the developer's own keyring is not for tests
  vi.stubEnv('LC_ALL', 'C') // as on a bare server: names of files must arrive there too
  const shell = await createShell({ name: 'Test', version: '1', packaged: false, dir, builtDir: dir })
  await shell.lifeCycle.claim(join(dir, 'data'), [])
  prepare(shell)
  const window = await shell.windows.open(windowOptions(pageDir))
  return {
    dir,
    shell,
    window,
    async close() {
      const exit = vi.spyOn(process, 'exit').mockImplementation((() => {}) as never)
      await shell.lifeCycle.quit()
      exit.mockRestore()
      rmSync(dir, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/** With a window that we hold, and the means to drive it. */
export async function openTestShell(pageScript: string, prepare?: (shell: Shell) => void) {
  const own = await startTestShell({ mode: 'headless' }, pageScript, prepare)
  const app = await attachApp(join(own.dir, 'data'))
  return { ...own, app, page: app.page }
}
