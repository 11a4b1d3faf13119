// However the application ends, nothing of it goes on running and the next start finds everything.

import { execFileSync } from 'node:child_process'
import { afterAll, expect, test, vi } from 'vitest'
import { type DrivenApp, freshHome, removeHome, startApp } from '../tools/drive'

/**
 * All starts share this folder, so each one meets what the ending before it left behind. Its path
 * also marks the processes that belong to the application.
 */
const home = freshHome()
let app: DrivenApp
afterAll(async () => {
  await app.close()
  removeHome(home)
})

/**
 * The option -ww keeps long command lines whole; cut short, they could lose the path that is
 * searched for.
 */
const processesOf = (text: string) =>
  execFileSync('ps', ['-ww', '-eo', 'pid,args'], { encoding: 'utf8' })
    .split('\n')
    .filter(line => line.includes(text))
const nothingRuns = () => vi.waitFor(() => expect(processesOf(home)).toEqual([]))
/**
 * Child processes of the browser carry "--type=" in their arguments, the main one does not. The
 * first column of its line is the process id.
 */
const browserPid = () =>
  Number(
    processesOf(home)
      .find(line => line.includes('--remote-debugging-pipe') && !line.includes('--type='))!
      .trim()
      .split(' ')[0],
  )

const endings: [string, (app: DrivenApp) => Promise<unknown> | void][] = [
  ['the core is killed', app => app.kill()],
  ['the browser crashes', () => void process.kill(browserPid(), 'SIGKILL')],
  ['the member closes the window', app => app.page.evaluate('window.close()').catch(() => {})],
  ['the system asks it to end', app => app.close()],
]

test('each way to end leaves nothing running, and the next start works', async () => {
  app = await startApp({ home })
  for (const [how, end] of endings) {
    // The name of the ending is stored in the page, to be looked up after the next start.
    await app.page.evaluate(text => localStorage.setItem('lumaquill.test', text), how)
    await end(app)
    await app.exited
    await nothingRuns()
    // The application started here is also the one that the next round ends; the last of them is
    // closed after the loop.
    app = await startApp({ home })
    const kept = await app.page.evaluate(`localStorage.getItem('lumaquill.test')`)
    // A crash may cost the last seconds of the page's storage, an orderly end nothing.
    if (/closes|asks/.test(how)) expect(kept).toBe(how)
  }
  await app.close()
  await nothingRuns()
})
