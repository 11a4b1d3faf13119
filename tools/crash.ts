// Ends the core in the middle of each kind of write, first right before and amid each of its changes, then at random,
// until the time is over:
//   npx tsx tools/crash.ts [--minutes 30] [words of the kinds to try]
//   npx tsx tools/crash.ts --moments

import { messageOf } from '../shared/narrow'
import { buildAll } from './build'
import { Loss, type Moment, withCrashes } from './crashes/crashing'
import { kinds } from './crashes/writes'

const LONGEST_WRITE_MS = 1500

const args = process.argv.slice(2)
const isList = args[0] === '--moments' && args.shift() !== undefined
const minutes = args[0] === '--minutes' ? Number(args.splice(0, 2)[1]) : 10
const endMs = Date.now() + minutes * 60_000
const chosen = Object.keys(kinds).filter(kind => kind.includes(args.join(' ')))

let crashes = 0
let losses = 0

const told = (at: Moment) =>
  'afterMs' in at ? `after ${at.afterMs} ms` : `${at.isHalf ? 'amid' : 'before'} "${at.moment}"`

/** Crashes until the time or the moments are over. A loss gives the next crash a new member. */
async function crashAll(nextMoment: () => { kind: string; at: Moment } | undefined) {
  let isOver = false
  while (!isOver)
    await withCrashes(async member => {
      for (;;) {
        const next = Date.now() < endMs ? nextMoment() : undefined
        isOver = !next
        if (!next) return
        crashes++
        try {
          await member.crash(next.kind, next.at)
        } catch (error) {
          if (!(error instanceof Loss)) throw error
          losses++
          console.log(`\n${next.kind}, ${told(next.at)}\n${messageOf(error)}`)
          return
        }
      }
    })
}

await buildAll()
const moments: { kind: string; at: Moment }[] = []
await withCrashes(async member => {
  for (const kind of chosen) {
    const found = await member.momentsOf(kind)
    console.log(`${kind}: ${found.length} moments`)
    if (isList) console.log(found.map(at => `  ${told(at)}`).join('\n'))
    moments.push(...found.map(at => ({ kind, at })))
  }
})
if (!isList) {
  // Where the time is too short for all, each run tries others.
  moments.sort(() => Math.random() - 0.5)
  await crashAll(() => moments.shift())
  console.log(`${crashes} crashes at exact moments, ${losses} losses, ${moments.length} moments not reached`)
  await crashAll(() => ({
    kind: chosen[Math.floor(Math.random() * chosen.length)]!,
    at: { afterMs: Math.round(Math.random() * LONGEST_WRITE_MS) },
  }))
  console.log(`${crashes} crashes in all, ${losses} losses`)
}
process.exitCode = losses > 0 ? 1 : 0
