/*
 * Starts several copies of the application within one process, each with a real loopback server,
 * all on one temporary user-data folder, and checks which of them gets to run. `startCopy` joins
 * the pieces: it claims the folder with its server's port and, if that succeeds, lets the server
 * answer later starts. Arguments handed over gather in the shared `received`, while each start
 * keeps what it was told in its own `told`.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Loopback, openLoopback } from './chromium/loopback'
import { createControlSite } from './controlSite'
import { claimInstance, leaveInstance, readRunning } from './instance'

let userDataDir = ''
const servers: Loopback[] = []
let received: string[][] = []
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'instance-'))
  received = []
})
afterEach(() => {
  for (const server of servers.splice(0)) server.close()
  rmSync(userDataDir, { recursive: true, force: true })
})

/** A start up to the point where it knows whether it is the one that runs. */
async function startCopy(args: string[], ending = () => false) {
  const server = await openLoopback(null)
  servers.push(server)
  const told: string[] = []
  const own = await claimInstance({ userDataDir, args, port: server.port, tell: text => told.push(text) })
  if (own) {
    const onStart = (given: string[]) => {
      if (ending()) return { ending: true }
      received.push(given)
      return { text: 'runs at 1' }
    }
    // The site needs the key that the claim made, and the claim needs the port, hence the order:
    // server, claim, site.
    server.addSite(createControlSite({ key: own.key, onStart, driver: null }))
  }
  return { own, told }
}

test('of many starts at once one runs and gets the arguments of the others', async () => {
  // What a crash leaves: its port belongs to nobody, or by now to another program.
  const stranger = await openLoopback(null)
  servers.push(stranger)
  stranger.addSite(() => ({ answer: (_request, response) => void response.end('hello') }))
  writeFileSync(
    join(userDataDir, 'running.json'),
    JSON.stringify({ pid: 1, port: stranger.port, key: 'old' }),
  )

  const copies = await Promise.all(['a', 'b', 'c', 'd'].map(name => startCopy([name])))
  expect(copies.filter(copy => copy.own)).toHaveLength(1)
  // Four starts and one winner leave three that hand over one list of arguments each.
  expect(received).toHaveLength(3)
  expect(copies.flatMap(copy => copy.told)).toEqual(Array(3).fill('runs at 1'))
  expect(readdirSync(userDataDir)).toEqual(['running.json'])
})

test('a start while the last copy ends waits for it and runs itself', async () => {
  const first = await startCopy([], () => true)
  const second = startCopy(['later'])
  // Longer than the 100 ms that a start waits after the answer `ending`, so the second has time to
  // meet that answer before the first leaves.
  await new Promise(resolve => setTimeout(resolve, 150))
  leaveInstance(userDataDir, first.own!)
  const { own } = await second
  expect(own).not.toBeNull()
  expect(readRunning(userDataDir)).toEqual(own)
  // The file carries the second copy's key by now, so leaving again with the first key must not
  // remove it.
  leaveInstance(userDataDir, first.own!)
  expect(readRunning(userDataDir)).toEqual(own)
})

test('a file cut off in mid-write stops nobody', async () => {
  writeFileSync(join(userDataDir, 'running.json'), '{"pid": 12')
  expect((await startCopy([])).own).not.toBeNull()
})

test('a port that another program holds is left to it', async () => {
  const first = await openLoopback(null)
  servers.push(first)
  const other = await openLoopback(first.port)
  servers.push(other)
  expect(other.port).not.toBe(first.port)
})
