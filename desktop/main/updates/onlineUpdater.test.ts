/*
 * These tests drive the online updater and the quiet view of it that members get, over a pretend
 * copy, server and restart. Calls on `online` play the part of background checks, and calls on
 * `member` that of somebody asking, so comparing the two statuses shows what is kept hidden. Each
 * test sets the offered version, moves the download along and ends it by hand, which makes the
 * states in between visible.
 */
import { expect, test, vi } from 'vitest'
import type { Release } from '../../../shared/releases'
import { createOnlineUpdater } from './onlineUpdater'
import { quietUpdates } from './quietUpdates'
import { NoAnswer } from './releases'

/** An installed 1.0.0 that the server offers `newest`, and downloads that end when the test says so. */
function installed({ isSigned = true } = {}) {
  const offer = { newest: '1.0.0' as string | Error }
  // Replaced by each `unpack`, so it ends the latest download; before the first one it does
  // nothing.
  let end: (error?: Error) => void = () => {}
  let advance: (fraction: number) => void = () => {}
  const copy = {
    canBeReplaced: () => true,
    isSigned: async () => isSigned,
    prepare: vi.fn(async (fill: (dir: string) => Promise<void>) => fill('')),
    replace: vi.fn(async () => {}),
    clearLeft: async () => {},
  }
  const restart = vi.fn(async () => {})
  const online = createOnlineUpdater({
    version: '1.0.0',
    copy,
    restart,
    releases: {
      async newest() {
        if (offer.newest instanceof Error) throw offer.newest
        return { version: offer.newest } as Release
      },
      unpack: (_release, _dir, onProgress) => {
        advance = onProgress
        return new Promise((resolve, reject) => {
          end = error => (error ? reject(error) : resolve())
        })
      },
    },
    // `member` is declared further down. That works because the updater calls this on a change of
    // status, not while it is being created.
    onChange: () => member.changed(),
  })
  const member = quietUpdates(online)
  return {
    offer,
    copy,
    restart,
    online,
    member,
    // Looks `end` up at the time of the call. Handing out the variable itself would pass on the
    // empty function it holds now.
    end: (error?: Error) => end(error),
    advance: (f: number) => advance(f),
  }
}

test('a download in the background shows once it is ready, or from when the member asks', async () => {
  const { offer, copy, restart, online, member, end, advance } = installed()
  expect(await member.checkNow()).toEqual({ kind: 'latest', version: '1.0.0' })
  offer.newest = '1.10.0'
  await online.checkNow()
  expect([online.status().kind, member.status().kind]).toEqual(['downloading', 'idle'])
  // 42.6 percent is rounded to 43.
  advance(0.426)
  const downloading = { kind: 'downloading', version: '1.10.0', percent: 43 }
  expect(await member.checkNow()).toEqual({ kind: 'status', status: downloading })
  expect(member.status()).toEqual(downloading)
  end()
  await vi.waitFor(() => expect(member.status()).toEqual({ kind: 'ready', version: '1.10.0' }))

  copy.replace.mockRejectedValueOnce(new Error('The disk is full'))
  // Installing counts as asking, so the failure that follows is shown to the member and not turned
  // into `idle`.
  await member.install()
  expect(member.status()).toEqual({ kind: 'failed', version: '1.10.0', message: 'The disk is full' })
  expect(restart).not.toHaveBeenCalled()
})

test('a failed download stays in the background too, and the next check begins anew', async () => {
  const { offer, copy, online, member, end } = installed()
  offer.newest = '2.0.0'
  await online.checkNow()
  end(new Error('cut'))
  await vi.waitFor(() => expect(online.status().kind).toBe('failed'))
  expect(member.status()).toEqual({ kind: 'idle' })
  // A failed download does not answer for the check as a running one would: the server is asked
  // anew and `prepare` runs a second time.
  expect(await member.checkNow()).toEqual({ kind: 'available', version: '2.0.0', canInstall: true })
  expect(copy.prepare).toHaveBeenCalledTimes(2)
  end()
  await vi.waitFor(() => expect(member.status().kind).toBe('ready'))
})

test('a version that is ready stays on offer when the download of a newer one fails', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval'] })
  const { offer, copy, online, member, end, advance } = installed()
  online.startChecks()
  offer.newest = '2.0.0'
  await online.checkNow()
  end()
  const ready = (version: string) => ({ kind: 'ready', version })
  await vi.waitFor(() => expect(member.status()).toEqual(ready('2.0.0')))

  offer.newest = '3.0.0'
  for (const error of [new Error('cut'), undefined]) {
    copy.prepare.mockClear()
    // In the first round the check after 30 seconds begins the download, and the hourly one finds
    // it running and leaves it. In the second round the hourly check begins it again. Either way
    // there is one `prepare`.
    await vi.advanceTimersByTimeAsync(60 * 60 * 1000)
    expect(copy.prepare).toHaveBeenCalledTimes(1)
    advance(0.5)
    expect(member.status()).toEqual(ready('2.0.0'))
    end(error)
    // Moves no time; it lets the promises that hang on the ended download settle.
    await vi.advanceTimersByTimeAsync(0)
  }
  expect(member.status()).toEqual(ready('3.0.0'))
  vi.useRealTimers()
})

test('a copy that the maker did not sign is offered the installer', async () => {
  const { offer, copy, member } = installed({ isSigned: false })
  offer.newest = new NoAnswer()
  // The empty message is the sign for a server that gave no answer.
  expect(await member.checkNow()).toEqual({ kind: 'failed', message: '' })
  offer.newest = '2.0.0'
  await member.checkNow()
  expect(member.status()).toEqual({ kind: 'manual', version: '2.0.0' })
  expect(copy.prepare).not.toHaveBeenCalled()
})
