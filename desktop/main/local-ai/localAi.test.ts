/*
 * Tests the local sessions, the tool server, the telling of the switch and the environment for
 * Claude Code, with a scripted program as the command and a fresh temporary directory per test.
 * What the program should do travels inside the job itself, as a text block of "plan:" and JSON.
 * Rounds with the same session id belong to one conversation, so the order of the awaits within a
 * test matters.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { JsonRecord } from '../../../shared/narrow'
import { claudeEnv } from './claudeCode'
import { createLocalAi } from './localAi'
import { jobOf, type LocalAiJob } from './localAiJob'
import { createLocalSessions } from './localSessions'
import { startToolServer, type ToolResult } from './toolServer'

/**
 * Resolved against the working directory, so the tests must be started from the folder that holds
 * "tests".
 */
const standIn = resolve('tests/standInClaude.mjs')
let dir: string
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'local-ai-'))
})
// Without "force" this throws when the directory is gone, so a test may empty it but must not
// remove it.
afterEach(() => rmSync(dir, { recursive: true }))

/**
 * A plan makes a first round and null makes a later one without content. What is in "more" comes
 * last and wins, so { first: false } sends a plan into a conversation that is already open.
 */
const jobFor = (session: string, plan: JsonRecord[] | null, more: JsonRecord = {}): LocalAiJob =>
  jobOf({
    id: 'j',
    session,
    first: plan !== null,
    keep: true,
    system: 'Be brief.',
    tools: [{ name: 'look' }],
    content: plan ? [{ type: 'text', text: `plan:${JSON.stringify(plan)}` }] : [],
    ...more,
  })!
const textOf = (blocks: JsonRecord[]) => blocks.map(({ text }) => text).join('|')
const open = (image = async () => ({ type: 'image/png', data: 'aGk=' })) =>
  createLocalSessions({ command: standIn, dir: join(dir, 'local-ai'), image })
const folders = () => readdirSync(join(dir, 'local-ai'))

test('a conversation goes through cut messages, calls in any order and turns that follow at once', async () => {
  const sessions = open()
  const pieces: string[] = []
  const heard = (kind: string, text: string) => pieces.push(`${kind}:${text}`)
  const cut = [{ cut: 'One, ' }, { say: 'two three.' }]
  const first = await sessions.answer(jobFor('s1', cut), heard)
  expect(textOf(first.content)).toBe('One, |two three.')
  expect(first).toMatchObject({ stop_reason: 'end_turn', usage: { input_tokens: 3, output_tokens: 5 } })
  // Pieces are finer than blocks: the second block, "two three.", is heard in two pieces, while
  // the answer holds it whole.
  expect(pieces).toEqual(['text:One, ', 'text:two ', 'text:three.'])

  // The closing line of the turn before comes only now.
  const twoCalls = [
    { tool: 'look', input: { at: 1 } },
    { tool: 'look', raw: '{broken' },
    { say: 'Saw {heard}' },
  ]
  // Works only because the first round left "s1" open; with "first" false an unknown session would
  // be refused.
  const next = jobFor('s1', twoCalls, { first: false })
  const { content } = await sessions.answer(next, heard)
  // Input that does not parse as JSON becomes {}, and the call keeps its place and its id.
  expect(content).toEqual([
    { type: 'tool_use', id: 'toolu_2_0', name: 'look', input: { at: 1 } },
    { type: 'tool_use', id: 'toolu_2_1', name: 'look', input: {} },
  ])
  // Given in reverse on purpose: results are matched by id, so the picture for toolu_2_0 is still
  // heard first below, and the empty failed result second.
  const results = [
    { id: 'toolu_2_1', content: [], isError: true },
    { id: 'toolu_2_0', content: [{ type: 'image', source: { type: 'file', file_id: 'local:7' } }] },
  ]
  const last = await sessions.answer(jobFor('s1', null, { results }), heard)
  expect(textOf(last.content)).toBe('Saw (image/png) / failed: (nothing)')

  expect(folders()).toEqual(['s1'])
  sessions.keepOnly(['other'])
  // Nothing is awaited after keepOnly, so both the id and the folder must be gone by the time it
  // returns.
  expect([sessions.ids(), folders()]).toEqual([[], []])
})

test('what goes wrong ends the conversation, in words and without a trace', async () => {
  const sessions = open()
  const quiet = () => {}
  await expect(sessions.answer(jobFor('s1', [{ die: 'Please sign in.' }]), quiet)).rejects.toThrow(
    'Please sign in.',
  )
  // The failed round ended "s1", so a job that is not a first one finds nothing to go on with.
  await expect(sessions.answer(jobFor('s1', null), quiet)).rejects.toThrow('no longer on this computer')

  // Names that say nothing as folders stay apart from each other, and from the folder of them all.
  await Promise.all(['..', '//'].map(id => sessions.answer(jobFor(id, [{ say: 'Hi.' }]), quiet)))
  // Two and not three, because the folder of "s1" went with its failure.
  expect(folders()).toHaveLength(2)
  const held = sessions.answer(jobFor('s2', [{ tool: 'look' }, { say: 'never' }]), quiet)
  await held
  // Not awaited before endAll, so "s3" is still opening and not yet in the map of open sessions.
  // Only the count of stops reaches it, whereas "s2" is open and is ended directly.
  const stopped = sessions.answer(jobFor('s3', [{ tool: 'look' }]), quiet)
  sessions.endAll()
  await expect(stopped).rejects.toThrow()
  expect(folders()).toEqual([])
})

test('the tools answer only whoever knows their address', async () => {
  const answers: ((result: ToolResult) => void)[] = []
  const server = await startToolServer([{ name: 'look', input_schema: { type: 'object' } }], (_id, answer) =>
    answers.push(answer),
  )
  const ask = async (body: string, url = server.url) => {
    const answer = await fetch(url, { method: 'POST', body })
    const text = await answer.text()
    // An empty body stays '' here, as JSON.parse would throw on it.
    return [answer.status, text && JSON.parse(text)]
  }
  const call = (method: string) => JSON.stringify({ jsonrpc: '2.0', id: 1, method })
  expect((await fetch(server.url)).status).toBe(404)
  expect(await ask(call('ping'), new URL('/other', server.url).href)).toEqual([404, ''])
  expect(await ask('{')).toEqual([400, ''])
  expect(await ask('{"method": "notifications/initialized"}')).toEqual([202, ''])
  // An unknown method is an error of JSON-RPC (-32601, method not found) inside an HTTP answer of
  // 200.
  expect(await ask(call('resources/list'))).toMatchObject([200, { error: { code: -32601 } }])
  expect(await ask(call('tools/list'))).toMatchObject([
    200,
    { result: { tools: [{ name: 'look', description: '' }] } },
  ])
  server.close()
})

test('the server learns the last position of the switch, one telling at a time', async () => {
  let wish: boolean | null = null
  let status = 200
  let atOnce = 0
  const told: unknown[] = []
  const answers: (() => void)[] = []
  let changes = 0
  const localAi = createLocalAi({
    async call(method: string, _path: string, body?: unknown) {
      if (method === 'GET') return { status: 403, json: {} }
      told.push((body as JsonRecord).on)
      // Would be 2 if a second PUT began while the first still waits for its answer.
      expect(++atOnce).toBe(1)
      await new Promise<void>(resolve => answers.push(resolve))
      atOnce--
      return { status, json: {} }
    },
    serverFile: async () => null,
    switchedOn: () => wish,
    userDataDir: dir,
    changed: () => changes++,
    command: () => standIn,
  })
  // Waits until one PUT is pending, lets it through, and gives the code behind it a turn of the
  // event loop to act on the answer.
  const answer = async () => {
    await expect.poll(() => answers.length).toBe(1)
    answers.pop()!()
    await new Promise(setImmediate)
  }
  localAi.noteMember({ id: 'm_mei' })
  expect(told).toEqual([])
  localAi.noteMember({ id: 'm_ada', role: 'admin' }) // nobody wished anything: on
  wish = false
  // Returns at once, since the first telling is still unanswered. The loop already running notices
  // the new wish after its answer and sends the second PUT, hence two answers.
  await localAi.applyLocalAi()
  await answer()
  await answer()
  expect(told).toEqual([true, false])
  // "ready" is about the server having accepted the last position, so it is true for "off" as
  // well.
  expect(localAi.localAiState()).toEqual({ on: false, installed: true, ready: true })

  status = 500
  wish = true
  void localAi.applyLocalAi()
  await answer()
  // Taken after the first 500, which did change the state from accepted to not accepted. The
  // second 500 leaves it equal, so "changed" must stay quiet.
  const before = changes
  void localAi.applyLocalAi() // it tries again, but has nothing new to say about it
  await answer()
  expect([told.length, changes, localAi.localAiState().ready]).toEqual([4, before, false])
  // Work is not asked for in this test: the wish was off before the first telling was answered,
  // and a 500 does not count as taken.
  expect(existsSync(join(dir, 'local-ai'))).toBe(false)
})

test('no key of ours goes along', () => {
  const env = {
    ANTHROPIC_API_KEY: 'k',
    CLAUDECODE: '1',
    LUMAQUILL_MOCKUP_ACCOUNT: 'secret',
    PATH: '/bin',
    A: 'a',
  }
  // The folder of the command goes to the front of PATH, and the extra variables are merged in.
  expect(claudeEnv('/home/me/bin/claude', { B: 'b' }, env)).toEqual({
    PATH: '/home/me/bin:/bin',
    A: 'a',
    B: 'b',
  })
})
