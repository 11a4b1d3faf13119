/*
 * Drives a whole agent against a server played by `open`, with real files and commands in a
 * temporary folder. `wakeHands` starts the polling, `give` answers one poll with a task and the
 * live runs, and the agent's answers land in `posted`. A run that an answer does not name counts
 * as stopped, so the tests steer runs by leaving them out. Each test ends its polling with an
 * answer that has no task and no runs, or with a 401.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../../shared/narrow'
import type { ServerAnswer } from '../../bridge/account'
import type { CommandAsk } from '../../bridge/agent'
import { createAgent, type RunVersions } from './createAgent'

let home: string
let root: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'agent-'))
  root = join(home, 'root')
  mkdirSync(root)
  vi.stubEnv('HOME', root)
})
// Runs after a failed test too, so that neither fake timers nor the stubbed HOME reach the next
// one.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})

/**
 * What one poll is told. Left out, the status is 200 and there is neither a task nor a live run,
 * which ends the agent's pass.
 */
type Next = { status?: number; task?: JsonRecord | null; runs?: string[] }

/** A server that hands out what a test gives it, and notes the answers. */
function open({
  ask = false,
  versions,
  right,
}: {
  ask?: boolean
  versions?: RunVersions
  /** The server tells the member's rights only then. */
  right?: Promise<void>
} = {}) {
  // Polls that wait for an answer. At most one of `nexts` and `given` holds something: a poll
  // takes a stored answer first, and `give` stores one only when no poll waits.
  const nexts: ((next: Next) => void)[] = []
  const given: Next[] = []
  const posted = new Map<string, JsonRecord>()
  const paths: string[] = []
  const asks: CommandAsk[][] = []
  // Statuses for the coming posts, used up one by one; after them each post gets 200. Polls and
  // `/api/me` do not draw from it.
  const statuses: number[] = []
  const agent = createAgent({
    kit: () => Promise.reject(new Error('nobody measures here')),
    async call(method: string, path: string, body?: unknown): Promise<ServerAnswer> {
      paths.push(`${method} ${path}`)
      if (path === '/api/me') {
        await right
        return { status: 200, json: { member: { runCommands: true } } }
      }
      if (path.startsWith('/api/agent/next')) {
        const next = given.shift() ?? (await new Promise<Next>(resolve => nexts.push(resolve)))
        const { status = 200, task = null, runs = [] } = next
        return { status, json: { task, runs: runs.map(run => ({ run })) } }
      }
      const status = statuses.shift() ?? 200
      // Only an accepted answer is noted, so `posted` shows what the server took, while `paths`
      // shows every try.
      if (status === 200 && path.startsWith('/api/agent/tasks/')) {
        posted.set(path.split('/').at(-1)!, body as JsonRecord)
      }
      return { status, json: {} }
    },
    projectsRoot: () => root,
    trash: async path => rmSync(path, { recursive: true }),
    askBeforeCommands: () => ask,
    push: (_name, list) => asks.push(list as CommandAsk[]),
    userDataDir: home,
    versions,
    openOffscreen: async () => {
      throw new Error('no pages here')
    },
    enqueueExport: () => ({ id: '', done: Promise.resolve({ ok: false, error: '' }) }),
    effects: {
      buildEffect: async () => ({ ok: true, errors: [] }),
      ensureBuilt: async () => ({ ok: true, errors: [] }),
      effectMoves: async () => null,
      effectAtDir: () => null,
      effectNameOf: () => null,
      readGallery: () => null,
      openStage: async () => {
        throw new Error('no stage here')
      },
    },
  })
  const give = (next: Next) => {
    const waiting = nexts.shift()
    if (waiting) waiting(next)
    else given.push(next)
  }
  return { agent, give, posted, paths, asks, statuses }
}
/**
 * All tasks share the turn `chat:7`, whatever their run, so one `restoreTurn` covers everything a
 * test did.
 */
const task = (id: string, tool: string, input: JsonRecord, run = 'a') => ({
  id,
  run,
  tool,
  input,
  turn: 'chat:7',
})

test('tools run side by side, a command alone, and the answers find their way', async () => {
  const { agent, give, posted } = open()
  agent.wakeHands()
  // The pause leaves time for the second task to arrive while the command runs. Had `read_file`
  // not waited for it, `a` would not exist yet or would be empty.
  give({ task: task('1', 'run_command', { command: 'sleep 0.3; echo done > a' }), runs: ['a'] })
  give({ task: task('2', 'read_file', { path: 'a' }), runs: ['a'] })
  await vi.waitFor(() => expect(posted.get('2')).toEqual({ ok: true, text: 'done\n' }))
  expect(posted.get('1')).toMatchObject({ ok: true, changes: [{ path: 'a', change: 'created' }] })
  // Has to be asked before the next answer: that answer, which no longer names `a`, is what
  // settles the promise.
  const gone = agent.runGone('a')
  give({ runs: [] })
  await gone
  expect(await agent.restoreTurn('/api/projects/p/chat', 12, 'chat:7')).toEqual({ ok: true, lost: [] })
  expect(existsSync(join(root, 'a'))).toBe(false)
  // One wrong argument in each: a message number given as text, a path that goes on after `chat`,
  // and a turn that is neither `chat` nor `pack`.
  for (const [path, message, turn] of [
    ['/api/projects/p/chat', '12', 'chat:7'],
    ['/api/projects/p/chat/x', 12, 'chat:7'],
    ['/api/projects/p/chat', 12, 'work:7'],
  ]) {
    expect((await agent.restoreTurn(path, message, turn)).ok).toBe(false)
  }
})

test('the question of a stopped run goes, and holds nobody back', async () => {
  const { agent, give, posted, asks } = open({ ask: true })
  writeFileSync(join(root, 'f'), 'text')
  agent.wakeHands()
  give({ task: task('1', 'run_command', { command: 'rm f' }), runs: ['a'] })
  await vi.waitFor(() =>
    expect(agent.currentAsks()).toEqual([{ task: '1', run: 'a', command: 'rm f', cwd: '' }]),
  )
  agent.answerAsk('other', true)
  expect(agent.currentAsks()).toHaveLength(1)
  // The member pressed Stop; the next chat wants to read.
  give({ task: task('2', 'read_file', { path: 'f' }, 'b'), runs: ['b'] })
  await vi.waitFor(() => expect(posted.get('2')).toEqual({ ok: true, text: 'text' }))
  expect(asks.at(-1)).toEqual([])
  // The stop refuses the question, but the answer is not posted or owed, since the signal of its
  // run is aborted.
  expect(posted.has('1')).toBe(false)

  give({ task: task('3', 'run_command', { command: 'rm f' }, 'b'), runs: ['b'] })
  await vi.waitFor(() => expect(agent.currentAsks()).toHaveLength(1))
  // Only the boolean `true` allows a command; the text `'true'` is a no.
  agent.answerAsk('3', 'true')
  await vi.waitFor(() => expect(posted.get('3')?.error).toBe('the member refused to run this command'))
  expect(existsSync(join(root, 'f'))).toBe(true)
  give({ runs: [] })
})

test('a stopped run begins no command, and what one still does is undone with its turn', async () => {
  let tellRight = () => {}
  const { agent, give, posted, paths } = open({ right: new Promise(resolve => (tellRight = resolve)) })
  agent.wakeHands()
  give({ task: task('1', 'run_command', { command: 'echo > late' }), runs: ['a'] })
  await vi.waitFor(() => expect(paths).toContain('GET /api/me'))
  give({ task: task('2', 'list_files', {}, 'b'), runs: ['b'] })
  // The third poll goes out only after the answer without `a` was worked through. Task 1 is thus
  // surely stopped before the server tells the member's right.
  await vi.waitFor(() => expect(paths.filter(path => path.includes('next'))).toHaveLength(3))
  tellRight()
  await vi.waitFor(() => expect(posted.get('2')).toEqual({ ok: true, text: '(empty)' }))

  const command = 'echo > begun; while [ ! -e go ]; do sleep 0.02; done; echo > end'
  give({ task: task('3', 'run_command', { command }, 'b'), runs: ['b'] })
  await vi.waitFor(() => expect(existsSync(join(root, 'begun'))).toBe(true))
  give({ runs: [] })
  // Begun while the command still loops, so that it has to wait for it. `go` then lets the command
  // write `end`, and both files vanish with the turn, as the folder is compared only once the
  // command is over.
  const undone = agent.restoreTurn('/api/projects/p/chat', 12, 'chat:7')
  writeFileSync(join(root, 'go'), '')
  expect((await undone).ok).toBe(true)
  expect(readdirSync(root)).toEqual(['.lumaquill'])
})

test('the next start answers for a tool that the application’s end cut off', async () => {
  writeFileSync(join(root, 'a'), 'old')
  const first = open()
  first.agent.wakeHands()
  const command = 'rm a; echo > b; while [ ! -e end ]; do sleep 0.02; done'
  first.give({ task: task('1', 'run_command', { command }), runs: ['a'] })
  await vi.waitFor(() => expect(existsSync(join(root, 'b'))).toBe(true))

  // Shares the home folder with the first agent, whose command is still running, and so finds task
  // 1 in `agent-tasks.json` as cut off.
  const second = open()
  second.agent.wakeHands()
  // The owed answer is posted before the first poll, so this reply only keeps the run live.
  second.give({ runs: ['a'] })
  await vi.waitFor(() => expect(second.posted.get('1')).toMatchObject({ ok: false }))
  const changes = second.posted.get('1')!.changes as object[]
  expect(changes).toEqual([
    { path: 'a', change: 'trashed' },
    { path: 'b', change: 'created' },
  ])
  await second.agent.restoreTurn('/api/projects/p/chat', 12, 'chat:7')
  expect(readdirSync(root)).toEqual(['.lumaquill', 'a'])
  second.give({ runs: [] })
  await vi.waitFor(() => expect(readFileSync(join(home, 'agent-tasks.json'), 'utf8')).toBe('[]'))
  // Frees the first agent's command, which would otherwise loop on after the test and its folder
  // are gone.
  writeFileSync(join(root, 'end'), '')
  await vi.waitFor(() => expect(first.posted.has('1')).toBe(true))
  first.give({ runs: [] })
})

test('failures are waited out, and a wake during a pass gives one more', async () => {
  vi.useFakeTimers()
  const { agent, give, paths, posted, statuses } = open()
  const asked = () => paths.filter(path => path.startsWith('GET /api/agent/next')).length
  agent.wakeHands()
  give({ status: 0 })
  // A failed poll is repeated after 3000 ms: at 2900 there is still one, at 3100 there are two.
  await vi.advanceTimersByTimeAsync(2900)
  expect(asked()).toBe(1)
  await vi.advanceTimersByTimeAsync(200)
  expect(asked()).toBe(2)
  // 502 and 0 are tried again, after 2 and 4 seconds. 409 counts as delivered, so the posts stop
  // at three although nothing was accepted.
  statuses.push(502, 0, 409)
  give({ task: task('1', 'list_files', {}), runs: ['a'] })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(paths.filter(path => path === 'POST /api/agent/tasks/1')).toHaveLength(3)
  expect(posted.size).toBe(0)
  // Two wakes set the same flag, so they bring one further pass: poll 3 ends the current one and
  // poll 4 opens the next.
  agent.wakeHands()
  agent.wakeHands()
  give({ runs: [] })
  await vi.advanceTimersByTimeAsync(0)
  expect(asked()).toBe(4)
  give({ status: 401 })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(asked()).toBe(4)
})

test('an answer that does not get through is owed, and never carried out twice', async () => {
  vi.useFakeTimers()
  const { agent, give, paths, posted, statuses } = open()
  agent.wakeHands()
  // As many failures as `post` makes tries. Its pauses of 2, 4, 6 and 8 seconds fit into the
  // minute below, after which the answer is owed.
  statuses.push(...Array<number>(5).fill(502))
  give({ task: task('1', 'write_file', { path: 'a', content: '' }), runs: ['a'] })
  await vi.waitFor(() => expect(statuses).toHaveLength(4))
  await vi.advanceTimersByTimeAsync(60_000)
  // It stays known as taken, so that the server does not hand it out again.
  expect(paths.findLast(path => path.startsWith('GET'))).toMatch(/have=1$/)
  give({ runs: ['a'] })
  await vi.waitFor(() => expect(paths.at(-1)).toMatch(/have=$/))
  // The file was written, yet the late answer says `ok: false`: it is the short substitute, which
  // keeps the changes and drops the rest.
  expect(posted.get('1')).toMatchObject({ ok: false, changes: [{ path: 'a', change: 'created' }] })
  give({ runs: [] })
})

test('effects are kept before a run changes them, and noted after', async () => {
  const notes: string[] = []
  const name = (dir: string) => dir.split('/').at(-1)
  const atWork = new Set<string>()
  const { agent, give, posted } = open({
    versions: {
      beforeRun: async (_run, dir) => void notes.push(`before ${name(dir)}`),
      // The set plays the part of the version store: a run is at work from its first change until
      // `runOver`. Were it not removed there, the end of the polling would report it once more.
      changedInRun: (run, dir) => {
        atWork.add(run)
        notes.push(`changed ${name(dir)}`)
      },
      runsAtWork: () => [...atWork],
      runOver: async run => {
        atWork.delete(run)
        notes.push(`over ${run}`)
      },
    },
  })
  // `Group` holds no `effect.json`, so the search for the effect goes one folder deeper and finds
  // `Two`.
  for (const effect of ['One', 'Group/Two']) {
    mkdirSync(join(root, 'Effects', effect), { recursive: true })
    writeFileSync(join(root, 'Effects', effect, 'effect.json'), '{}')
  }
  writeFileSync(join(root, 'Effects/One/x'), '')
  agent.wakeHands()
  give({ task: task('1', 'move', { from: 'Effects/One/x', to: 'Effects/Group/Two/x' }), runs: ['a'] })
  await vi.waitFor(() => expect(posted.has('1')).toBe(true))
  give({ runs: [] })
  // A move touches both effects beforehand, but its change carries only the new path, so `One` is
  // not noted as changed.
  await vi.waitFor(() => expect(notes).toEqual(['before One', 'before Two', 'changed Two', 'over a']))

  // A study writes a first draft into an effect that has no parts yet.
  notes.length = 0
  agent.wakeHands()
  give({ task: task('2', 'study', { effect: 'Effects/One', project: 'gone' }, 'b'), runs: ['b'] })
  await vi.waitFor(() => expect(posted.has('2')).toBe(true))
  give({ runs: [] })
  // The effect is kept before the tool starts, so this note comes first whatever the study
  // answers.
  expect(notes[0]).toBe('before One')
})
