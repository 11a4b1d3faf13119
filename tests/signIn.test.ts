import { mkdirSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type TestServer, withServer } from '../devserver/testServer'
import { type DrivenApp, withApp } from '../tools/drive'

/** Chooses an account on the browser page that the application opened, and answers the code shown there. */
async function approveInBrowser(app: DrivenApp, server: TestServer, account: string): Promise<string> {
  const link = (await app.opened()).findLast(({ kind }) => kind === 'link')!.target
  const request = new URL(link).searchParams.get('request')!
  const page = await fetch(`${server.address}/desktop`, {
    method: 'POST',
    body: new URLSearchParams({ request, account, lang: 'en' }),
  })
  return /id="code">([\w-]+)</.exec(await page.text())![1]!
}

test('a member signs in with a code, and is told of a lost session and a lost server', () =>
  withServer(server =>
    withApp({ env: { LUMAQUILL_SERVER: server.address } }, async app => {
      const { page } = app
      const shows = (uiId: string) =>
        page.waitFor(`document.querySelector('[data-ui-id="${uiId}"]') !== null`, uiId)

      const inTheWay = join(app.userDataDir, 'session.bin.part')
      mkdirSync(inTheWay)
      await page.click('login-web')
      await page.click('login-web-paste')
      await page.type('login-web-code', await approveInBrowser(app, server, 'm_mei'))
      await page.press('Enter')
      expect(await page.text('login-error')).toBe('Sign-in failed (500).')
      rmdirSync(inTheWay)

      await page.click('login-web')
      await shows('login-web-code')
      await page.type('login-web-code', await approveInBrowser(app, server, 'm_mei'))
      await page.press('Enter')
      await shows('places')
      await shows('credits')

      // The kept member sees the frame at once, until the server says that the session is over.
      await server.control('end-session', { account: 'mei@lumaquill.example', how: 'elsewhere' })
      await page.reload()
      await shows('login-notice')
      expect(await page.text('login-notice')).toContain('You were signed out')

      // The server comes back at another address, so for this application it is gone.
      await server.restart()
      await page.evaluate(() => void dispatchEvent(new Event('offline')))
      await shows('login-error')
      await expect.poll(() => page.errors).toEqual([])
    }),
  ))
