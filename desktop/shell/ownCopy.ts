import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { unfinished } from '../../shared/node/wholeFile'
import type { OwnCopy } from './shell'
import type { Copies } from './system/system'

export function createOwnCopy(copies: Copies | null): OwnCopy {
  const home = copies?.home() ?? null
  let isPrepared = false

  function place() {
    if (!copies || !home) throw new Error('This copy cannot be replaced')
    return { copies, home, nextHome: copies.nextHome(home) }
  }

  return {
    canBeReplaced: () => home !== null,
    isSigned: async () => copies !== null && home !== null && copies.isSigned(home),
    async prepare(fill) {
      const { copies, nextHome } = place()
      const partHome = unfinished(nextHome)
      const formerHome = `${nextHome}.former`
      const clear = () =>
        Promise.all([partHome, formerHome].map(path => rm(path, { recursive: true, force: true })))
      await clear()
      mkdirSync(partHome)
      try {
        await fill(partHome)
        // In one turn: what was prepared before counts until then, and the application may end at any time.
        if (existsSync(nextHome)) renameSync(nextHome, formerHome)
        renameSync(partHome, nextHome)
        isPrepared = true
      } finally {
        await clear()
      }
    },
    async replace() {
      if (!isPrepared) return
      const { copies, home, nextHome } = place()
      await copies.replace(home, nextHome)
      isPrepared = false
    },
  }
}
