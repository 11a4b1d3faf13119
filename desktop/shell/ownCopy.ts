/*
 * Fills a replacement for the installed copy in a part folder, renames it to `nextHome` once it is
 * whole, and later hands it to `copies.replace`. `prepare` first waits for a removal that
 * `clearLeft` began. What counts as prepared is kept in memory only, so a folder from an earlier
 * run is not installed.
 */
import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { unfinished } from '../../shared/node/wholeFile'
import type { OwnCopy } from './shell'
import type { Copies } from './system/system'

export function createOwnCopy(copies: Copies | null): OwnCopy {
  const home = copies?.home() ?? null
  let isPrepared = false
  let clearing = Promise.resolve()

  function place() {
    if (!copies || !home) throw new Error('This copy cannot be replaced')
    const nextHome = copies.nextHome(home)
    return { copies, home, nextHome, partHome: unfinished(nextHome), formerHome: `${nextHome}.former` }
  }

  return {
    canBeReplaced: () => home !== null,
    isSigned: async () => copies !== null && home !== null && copies.isSigned(home),
    async prepare(fill) {
      const { nextHome, partHome, formerHome } = place()
      const clear = () => removeAll([partHome, formerHome])
      // A removal that failed does not stop the preparation, since `allSettled` does not reject.
      await Promise.allSettled([clearing])
      await clear()
      mkdirSync(partHome)
      try {
        await fill(partHome)
        // In one turn: what was prepared before counts until then, and the application may end at any time.
        if (existsSync(nextHome)) renameSync(nextHome, formerHome)
        renameSync(partHome, nextHome)
        isPrepared = true
      } finally {
        // After success this removes the former copy, after a failed `fill` the part folder.
        await clear()
      }
    },
    async replace() {
      if (!isPrepared) return
      const { copies, home, nextHome } = place()
      await copies.replace(home, nextHome)
      // Not reached when the replacement throws, so it can be tried again.
      isPrepared = false
    },
    clearLeft() {
      if (!home) return clearing
      const { nextHome, partHome, formerHome } = place()
      clearing = removeAll([nextHome, partHome, formerHome])
      return clearing
    },
  }
}

async function removeAll(paths: string[]) {
  await Promise.all(paths.map(path => rm(path, { recursive: true, force: true })))
}
