/*
 * Runs the application on a virtual X display and checks the real window: it opens at 1280 by 800,
 * a resize to 500 by 400 stops at 720 by 700, and closing the page ends the process with code 0.
 */
import { spawn } from 'node:child_process'
import { expect, test } from 'vitest'
import { onPath } from '../desktop/shell/chromium/findBrowser'
import { freshHome, removeHome, startApp } from '../tools/drive'

test.runIf(onPath('Xvfb'))(
  'on a screen the window keeps its smallest size and ends with its last tab',
  async () => {
    const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    // With -displayfd 1 Xvfb picks a free display and prints its number once it is ready, so "99"
    // and a line break become ":99".
    const display = await new Promise<string>(resolve =>
      screen.stdout.once('data', data => resolve(`:${data}`.trim())),
    )
    const home = freshHome()
    const env = { DISPLAY: display, LUMAQUILL_HEADLESS: '', LUMAQUILL_DRIVE: '1' }
    const app = await startApp({ home, env })
    try {
      await app.page.waitFor('outerWidth === 1280 && outerHeight === 800')
      await app.page.evaluate('resizeTo(500, 400)')
      await app.page.waitFor('outerWidth === 720 && outerHeight === 700')
      // The page may be gone before it can answer this call, so a rejection is ignored; the exit
      // code below decides.
      await app.page.evaluate('window.close()').catch(() => {})
      expect(await app.exited).toBe(0)
    } finally {
      await app.close()
      screen.kill()
      removeHome(home)
    }
  },
)
