/*
 * Runs whole makes of an effect in a temporary home, with two small test programs in the place of
 * the workspace's script and of Claude Code. Before a test a workspace, a library, a video and a
 * result.json are laid out, and `open` builds a maker over them with a server that answers from a
 * plan. `run` starts a make without waiting for it and gathers what it reports, so that a test can
 * end it midway. What the programs were told is read back from commands.jsonl and words.jsonl in
 * the workspace.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../../../shared/narrow'
import type { ServerAnswer } from '../../../bridge/account'
import { describedByMaker } from '../../effects/library/descriptions'
import { readMeta } from '../../effects/library/effectFiles'
import { scaffold } from '../../effects/library/newEffect'
import { createLocalMake, type LocalMakeContext } from './makeEffectLocal'

/**
 * Begins with a dash and holds a command substitution and both kinds of quotes: pasted into a
 * shell line it would split, count as an option or create the file `pwned`.
 */
const TITLE = `-x "$(touch pwned)" 'SALE'`
let home: string
let workspace: string
let library: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'local-make-'))
  vi.stubEnv('HOME', home) // a shell's own beginnings take a second
  workspace = join(home, 'workspace')
  library = join(home, 'root/Effects')
  const engine = join(workspace, 'apps/reelyard/engine')
  for (const dir of [library, engine]) mkdirSync(dir, { recursive: true })
  // The script is started by this path relative to the workspace, so the link has to carry exactly
  // this name.
  symlinkSync(resolve('tests/standInHub.mjs'), join(engine, 'sceneforge.mjs'))
  scaffold(join(workspace, 'scaffold'))
  writeFileSync(join(home, 'v.mp4'), 'video')
  // One title under two ids, so that the folders can only be told apart by their owner, `p#S1` or
  // `p#S2`.
  const styles = [
    { id: 'S1', title: TITLE },
    { id: 'S2', title: TITLE },
  ]
  writeFileSync(join(home, 'result.json'), JSON.stringify({ result: { styles } }))
})
afterEach(async () => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  // What a make leaves to the workspace's script goes on after it, and writes here.
  await vi.waitFor(() => rmSync(home, { recursive: true, force: true }), 30_000)
})

type Plan = JsonRecord[] | null
/**
 * A plan takes the place of the ordinary words: `[{ say: 'No.' }]` is sent as
 * `plan:[{"say":"No."}]`, and null leaves the words as they are.
 */
const told = (plan: Plan, words: string) => (plan ? `plan:${JSON.stringify(plan)}` : words)

/**
 * Each of the three texts from the server can have a plan of its own, so a test decides apart what
 * happens on a first request, on going on and after a failed check. `ended` receives the arguments
 * with which each run was closed.
 */
function open(plans: { request?: Plan; goOn?: Plan; check?: Plan } = {}) {
  const ended: unknown[][] = []
  const make = createLocalMake({
    async call(_method: string, path: string, body?: unknown): Promise<ServerAnswer> {
      expect(path).toBe('/api/local-ai/make-words')
      const { hub } = body as { hub: string }
      const { request = null, goOn = null, check = null } = plans
      const begin = `Make it in the folder ${JSON.stringify(hub)}`
      return {
        status: 200,
        json: { request: told(request, begin), goOn: told(goOn, begin), check: told(check, begin) },
      }
    },
    localAiOn: () => true,
    videoPathOf: () => join(home, 'v.mp4'),
    folderOf: () => home,
    projectsRoot: () => join(home, 'root'),
    // The span from 0.5 to 2 comes back as `0.5-2` among the arguments of `brief`.
    savedSegments: () => [{ title: TITLE, spans: [{ from: 0.5, to: 2 }] }],
    names: () => 'en',
    // Reads the library at each call, because effects are added while a make runs, and compares
    // the id in the meta, as the folder is named after the title.
    effectDir: id =>
      readdirSync(library)
        .map(name => join(library, name))
        .find(dir => readMeta(dir)?.id === id) ?? null,
    describedByMaker,
    // Has to give a promise, since the maker hangs a `catch` on it.
    madeHere: async () => {},
    runs: { start: () => ({ keep: () => {}, end: (...how) => void ended.push(how) }) },
    command: () => resolve('tests/standInClaude.mjs'),
    workspace: () => workspace,
  })
  return { make, ended }
}
/**
 * Hands out the promise of the answer together with `stop`, so that the signal can be aborted
 * while the make is under way.
 */
function run({ make }: ReturnType<typeof open>, style = 'S1', { onMade = () => {} } = {}) {
  const stop = new AbortController()
  const steps: string[] = []
  const log: string[] = []
  const made: string[] = []
  const context: LocalMakeContext = {
    signal: stop.signal,
    step: step => steps.push(step),
    progress: () => {},
    made(id, dir) {
      // The meta is read at this moment, because the final publishing rewrites it in the same
      // folder.
      made.push(`${id} ${readMeta(dir)?.unfinished === true ? 'unfinished' : 'final'}`)
      onMade()
    },
    span: { log: text => log.push(text), end: () => {} },
    taskId: null,
    taskPart: null,
  }
  // Arguments in the order of the queued task: project, style, names, words, AI pick.
  return { answer: make.makeEffectLocal(['p', style, 'en', '', null], context), stop, steps, log, made }
}
/**
 * A file that does not exist yet counts as no lines, which lets a test wait for the first one.
 */
const linesOf = <Line = JsonRecord>(name: string): Line[] =>
  existsSync(join(workspace, name))
    ? readFileSync(join(workspace, name), 'utf8')
        .trim()
        .split('\n')
        .map(line => JSON.parse(line))
    : []
const commands = () => linesOf<string[]>('commands.jsonl').map(([command]) => command)
const effects = () => readdirSync(library).filter(name => !name.startsWith('.'))

test('a style becomes an effect, unfinished first, and its title stays one argument', async () => {
  // Makes the check complain: the second 'refine' among the steps below is the turn that answers
  // it.
  writeFileSync(join(workspace, 'complaint'), 'The badge is too red.')
  const opened = open({ check: [{ say: 'Right now.' }] })
  const { answer, steps, log, made } = run(opened)
  expect(await answer).toEqual({ ok: true, path: expect.stringContaining(library) })
  // 'look', 'check' and 'serve' are set by the maker itself, the others come from the turns. The
  // mending turn starts at 'refine' at once, because the effect is written by then.
  expect(steps).toEqual(['look', 'write', 'refine', 'check', 'refine', 'serve'])
  const [id] = made[0]!.split(' ')
  // The same id twice: nobody touched the published files in between, so the final effect replaces
  // the unfinished one.
  expect(made).toEqual([`${id} unfinished`, `${id} final`])
  expect(readMeta(join(library, effects()[0]!))).toMatchObject({
    keywords: ['标题'],
    origin: { style: 'S1' },
  })
  expect(readFileSync(join(home, 'result.json'), 'utf8')).toContain(`fx:${id}#badge`)
  expect(log.join('\n')).toContain('Done.')
  expect(log.join('\n')).not.toContain('tagsEn')

  // Neither command is waited for by the make, so they may come after its answer and in either
  // order.
  await vi.waitFor(() => expect(commands().slice(4).sort()).toEqual(['log', 'preview']))
  expect(commands().slice(0, 4)).toEqual(['new', 'brief', 'compare', 'check'])
  const [, brief] = linesOf<string[]>('commands.jsonl')
  // The title must arrive as one argument with its quotes and dollar sign intact.
  expect(brief!.slice(4)).toEqual(['--title', TITLE, '--spans', '0.5-2'])
  expect(existsSync(join(workspace, 'pwned'))).toBe(false)
  const [first, second] = linesOf('words.jsonl')
  expect(first!.words).toContain(`\n\nMeasured: ${TITLE}`)
  expect(second).toMatchObject({ session: first!.session })
  // The list has to hold exactly six calls; the empty objects accept whatever the four in the
  // middle are. Only the first begins a conversation, and the last, of the mending turn, goes on
  // in it.
  expect(opened.ended).toMatchObject([['done', [{ fresh: true }, {}, {}, {}, {}, { fresh: false }], '']])
})

test('a make that was ended goes on in its conversation, or anew where that is gone', async () => {
  const first = run(open({ request: [{ hang: 'tool' }] }))
  await vi.waitFor(() => expect(linesOf('words.jsonl')).toHaveLength(1))
  // Without the conversation's id in the draft the next make would have nothing to go on with, so
  // the abort waits for it.
  await vi.waitFor(() => expect(readFileSync(draft(), 'utf8')).toContain('talk-'))
  first.stop.abort()
  expect(await first.answer).toEqual({ ok: false, error: 'cancelled' })

  // The draft has a session now, so the `goOn` words are sent. The answer leaves no effect
  // written, and publishing finds nothing to deliver.
  const stuck = run(open({ goOn: [{ say: 'No.' }] }))
  expect(await stuck.answer).toMatchObject({
    ok: false,
    error: expect.stringContaining('has no finished effect'),
  })
  // `new` and `brief` are the first make's: one that goes on does not study the video again.
  expect(commands()).toEqual(['new', 'brief', 'check'])
  expect(linesOf('words.jsonl')[1]!.session).toBe(linesOf('words.jsonl')[0]!.session)

  // The draft still names the conversation, but the program no longer knows it. The maker then
  // studies again and sends the request without a session.
  rmSync(join(workspace, 'sessions'))
  expect(await run(open()).answer).toMatchObject({ ok: true })
  expect(commands().slice(3, 5)).toEqual(['brief', 'compare'])
})
/**
 * Takes the first folder of the group, so it fits tests in which a single style was made.
 */
function draft() {
  const [name] = readdirSync(join(workspace, 'files/reelyard/sceneforge/Lumaquill'))
  return join(workspace, 'files/reelyard/sceneforge/Lumaquill', name!, '.lumaquill-make-draft.json')
}

test('two styles of one title, and what was changed by hand, each have a folder of their own', async () => {
  const opened = open()
  const edit = () => {
    for (const name of effects()) writeFileSync(join(library, name, 'content.json'), '{"cues": []}')
  }
  let isEdited = false
  // The edit falls between the unfinished and the final publishing. The hash no longer agrees, so
  // the final effect gets a folder beside the edited one, which makes two. `isEdited` keeps the
  // second report from changing that one as well.
  const one = run(opened, 'S1', {
    onMade() {
      if (!isEdited) edit()
      isEdited = true
    },
  })
  expect(await one.answer).toMatchObject({ ok: true })
  expect(effects()).toHaveLength(2)
  // Both go through one maker, because the folders in use are known only within it.
  const both = [run(opened, 'S1'), run(opened, 'S2')]
  expect(await Promise.all(both.map(({ answer }) => answer))).toMatchObject([{ ok: true }, { ok: true }])
  expect(readdirSync(join(workspace, 'files/reelyard/sceneforge/Lumaquill'))).toHaveLength(2)
  // Two effects from the first make and one from each of the later two: a delivered make forgets
  // its effect's id, so S1 gets a new one although its workspace folder is taken up again.
  expect(new Set(effects().map(name => readMeta(join(library, name))!.id)).size).toBe(4)
})

test('a silent program is ended and asked to go on, three times at most', async () => {
  // `setTimeout` stays real, so that the programs and their files can be waited for while the
  // clock for silence is moved by hand.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  // Waits until the given number of programs have had their words and the conversation is noted,
  // then lets 95 seconds pass at once.
  const silence = async (programs: number) => {
    await vi.waitFor(() => expect(linesOf('words.jsonl')).toHaveLength(programs))
    await vi.waitFor(() => expect(readFileSync(draft(), 'utf8')).toContain('talk-'))
    await vi.advanceTimersByTimeAsync(95_000)
  }
  const { answer } = run(open({ request: [{ hang: true }], goOn: [{ hang: true }] }))
  // The first program and three that were asked to go on; after the fourth silence the make gives
  // up.
  for (const programs of [1, 2, 3, 4]) await silence(programs)
  expect(await answer).toMatchObject({
    error: expect.stringMatching(/^Claude Code: no answer from Claude \(log: /),
  })

  // A program that is busy with a tool may be silent for longer: after the same 95 seconds the
  // make still runs, ends only by the abort, and no sixth program was started.
  const busy = run(open({ goOn: [{ hang: 'tool' }] }))
  await silence(5)
  busy.stop.abort()
  expect(await busy.answer).toEqual({ ok: false, error: 'cancelled' })
  expect(linesOf('words.jsonl')).toHaveLength(5)
})
