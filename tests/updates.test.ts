// An installed copy, from the offer of a newer version to its first start. The server's control path breaks the first
// download: the copy that runs must outlive that.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { readRunning } from '../desktop/shell/instance'
import { withServer } from '../devserver/testServer'
import { archiveName, releasePath } from '../shared/releases'
import { attachApp, freshHome, removeHome, startApp } from '../tools/drive'
import { installCopy } from '../tools/installCopy'
import { offerRelease, releaseKeys } from '../tools/offerRelease'

const home = freshHome()
afterAll(() => removeHome(home))

test('a newer version is downloaded, checked, put in place and started', () =>
  withServer(async server => {
    const copy = join(home, 'Lumaquill')
    const releasesDir = join(home, 'releases')
    // The installed copy and the offered release both take their key from this one object, so that
    // they belong together.
    const keys = releaseKeys(join(home, 'keys.json'))
    mkdirSync(copy)
    await installCopy(copy, { name: 'Lumaquill', version: '7.1.0', releaseKey: keys.publicKey })
    await offerRelease(releasesDir, '7.2.0', keys)
    await server.control('settings', { releasesDir })
    // The fault is matched by method and path. It names the archive for the platform that runs the
    // test, so other requests stay whole.
    const archive = `GET ${releasePath(archiveName('7.2.0', process))}`
    // Has to be set before the application starts, because that looks for a newer version by
    // itself and might fetch the archive unbroken.
    await server.control('fault', { match: archive, cutAfterBytes: 1_000_000 })

    const app = await startApp({
      home,
      entry: join(copy, 'current/.build/core/main.js'),
      installedAs: 'Lumaquill',
      env: { LUMAQUILL_SERVER: server.address },
    })
    const version = 'window.lumaquill.prefs().then(({ version }) => version)'
    const status = 'window.lumaquill.updateStatus().then(({ kind }) => kind)'
    expect(await app.page.evaluate(version)).toBe('7.1')
    const found = { kind: 'available', version: '7.2.0', canInstall: true }
    // The application looks by itself, too, half a minute after its start.
    const check = `window.lumaquill.checkUpdate().then(answer => answer.kind !== 'status' && answer)`
    // An answer of the kind 'status' becomes false and the wait goes on. The first other answer
    // ends it and is what waitFor returns.
    expect(await app.page.waitFor(check)).toEqual(found)
    await app.page.waitFor(`${status}.then(kind => kind === 'failed')`)

    // Cleared only after the failure was seen, or the first download could still succeed.
    await server.control('clear-faults')
    // Only 'ready' ends this wait. On 'failed' it asks for another check, and the final false
    // keeps it waiting whatever that check answers.
    await app.page.waitFor(
      `${status}.then(kind => kind === 'ready' || (kind === 'failed' && ${check} && false))`,
    )
    // Read before the click, while the old process still runs, to tell the new one from it.
    const before = readRunning(app.userDataDir)?.pid
    await app.page.click('update-entry')
    await app.exited
    await vi.waitFor(() => {
      // No entry and the old process number both mean that the new copy is not up yet, so the
      // block is tried again.
      const after = readRunning(app.userDataDir)?.pid
      expect(after !== undefined && after !== before).toBe(true)
    })
    // The update has started this process, not the test, so it is found through the data directory
    // that both copies share.
    const updated = await attachApp(app.userDataDir)
    expect(await updated.page.evaluate(version)).toBe('7.2')
    expect(await updated.page.evaluate('window.lumaquill.checkUpdate()')).toEqual({
      kind: 'latest',
      version: '7.2.0',
    })
    await updated.close()
  }))
