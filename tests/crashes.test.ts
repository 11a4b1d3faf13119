// The short form of `tools/crash.ts`: each kind of write is cut short where that would cost most.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Crashes, openCrashes } from '../tools/crashes/crashing'
import { kinds } from '../tools/crashes/writes'

let member: Crashes
beforeAll(async () => {
  member = await openCrashes()
})
afterAll(() => member?.close())

const moments = Object.entries(kinds).flatMap(([kind, { weakAt }]) => weakAt.map(at => ({ kind, at })))

// A test for each: all of these starts together take a busy machine longer than a single test may.
test.each(moments)(
  'the core ends as $kind: the member has all of it or what was there before',
  ({ kind, at }) => expect(member.crash(kind, at)).resolves.toBe(true),
)
