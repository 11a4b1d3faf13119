// The short form of `tools/crash.ts`: each kind of write is cut short where that would cost most.

import { expect, test } from 'vitest'
import { withCrashes } from '../tools/crashes/crashing'
import { kinds } from '../tools/crashes/writes'

test('whatever the core was writing when it ended, the member has all of it or what was there before', () =>
  withCrashes(async member => {
    for (const [kind, { weakAt }] of Object.entries(kinds))
      for (const at of weakAt) expect(await member.crash(kind, at), `${kind}: ${at.moment}`).toBe(true)
  }))
