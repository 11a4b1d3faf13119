import { mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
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
      isPrepared = false
      await rm(nextHome, { recursive: true, force: true })
      mkdirSync(nextHome)
      try {
        await fill(nextHome)
        isPrepared = true
      } finally {
        if (!isPrepared) await rm(nextHome, { recursive: true, force: true })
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
