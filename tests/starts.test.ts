/*
 * Follows one sign-in through several processes that share a home directory. The approval link
 * goes to a second start, which exits while the first instance moves on to the signed-in frame.
 * The application is then started again beside a damaged prefs.json and must still be signed in,
 * until signing out empties the session file. The variable app is replaced at that restart, so the
 * last block closes the newest instance.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type TestServer, withServer } from '../devserver/testServer'
import type { JsonRecord } from '../shared/narrow'
import { buildDir } from '../tools/build'
import { type DrivenApp, freshHome, homeEnvironment, removeHome, startApp } from '../tools/drive'

const shows = (app: DrivenApp, uiId: string) =>
  app.page.waitFor(`document.querySelector('[data-ui-id="${uiId}"]') !== null`, uiId)

/**
 * Approves as the browser page would. The newest opened link carries the request that ties the
 * answer to this sign-in, and asking for JSON brings back the code together with the link.
 */
async function approve(app: DrivenApp, server: TestServer): Promise<{ code: string; link: string }> {
  const page = (await app.opened()).findLast(({ kind }) => kind === 'link')!.target
  const request = new URL(page).searchParams.get('request')!
  const answer = await fetch(`${server.address}/desktop`, {
    method: 'POST',
    headers: { accept: 'application/json' },
    body: new URLSearchParams({ request, account: 'm_mei' }),
  })
  return (await answer.json()) as { code: string; link: string }
}

test('a sign-in comes back by link through a second start, and lasts until the member signs out', () =>
  withServer(async server => {
    const home = freshHome()
    const env = { LUMAQUILL_SERVER: server.address }
    let app = await startApp({ home, env })
    try {
      await app.page.click('login-web')
      await shows(app, 'login-waiting')
      const { link } = await approve(app, server)
      const secondStart = spawn(process.execPath, [join(buildDir, 'core/main.js'), link], {
        env: { ...homeEnvironment(home), ...env, LUMAQUILL_HEADLESS: '1' },
        stdio: 'ignore',
      })
      // The pair is exit code and signal: the second start must end by itself, not be killed.
      expect(await once(secondStart, 'exit')).toEqual([0, null])
      await shows(app, 'places')
      await app.close()

      // Cut off in mid-write by an older version: the file is made anew, the session is not lost.
      writeFileSync(join(app.userDataDir, 'prefs.json'), '{"lang": "en", "devi')
      app = await startApp({ home, env })
      await shows(app, 'places')
      const { calls } = (await server.control('calls')) as { calls: JsonRecord[] }
      expect(calls.length).toBeGreaterThan(0)
      // Both storages of the page are copied into one text, so that a token under any key or
      // inside any value would be found.
      const pageKeeps = await app.page.evaluate(() =>
        JSON.stringify([{ ...localStorage }, { ...sessionStorage }]),
      )
      expect(pageKeeps).not.toMatch(/token/i)

      await app.page.click('account')
      await app.page.click('sign-out')
      await shows(app, 'login-web')
      // The file stays, with no bytes in it; were it deleted, reading it would throw.
      expect(readFileSync(join(app.userDataDir, 'session.bin'))).toHaveLength(0)
      await expect.poll(() => app.page.errors).toEqual([])
    } finally {
      await app.close()
      removeHome(home)
    }
  }))
