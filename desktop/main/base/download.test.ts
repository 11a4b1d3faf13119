/*
 * Makes one download fail for want of room and one for a broken connection, and checks that the
 * error which comes out still tells the two apart.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { SYSTEM } from '../../../shared/node/platform'
import { download, isDiskFull } from './download'

const dir = mkdtempSync(join(tmpdir(), 'download-'))
afterAll(() => rmSync(dir, { recursive: true, force: true }))

const sent = async () => new Response('hello').body!
const onReceived = () => {}

test.runIf(SYSTEM === 'linux')('a full disk can be told from a broken connection', async () => {
  const error = await download('/dev/full', sent, { onReceived }).catch(error => error)
  expect(isDiskFull(error)).toBe(true)
  // The stream fails at its first pull, before any silence, so `download` passes this very error
  // on.
  const cut = new ReadableStream({ pull: stream => stream.error(new Error('terminated')) })
  const other = await download(join(dir, 'cut'), async () => cut, { onReceived }).catch(error => error)
  expect([other.message, isDiskFull(other)]).toEqual(['terminated', false])
})
