import { expect, test, vi } from 'vitest'
import type { OffscreenPage, Worker } from '../../../shell/shell'
import type { KitMessage, StartMessage } from '../protocol'
import { createKit, type Kit } from './runKit'

vi.mock('node:os', async original => ({
  ...(await original<typeof import('node:os')>()),
  availableParallelism: () => 3, // one kit at a time
}))

/** A core with kits that say what the test has them say. */
function testHost() {
  const workers: {
    say: (message: KitMessage) => void
    exit: (code: number | null) => void
    heard: unknown[]
  }[] = []
  const pages: string[] = []
  const startWorker = (): Worker => {
    let say = (_: unknown) => {}
    let exit = (_: number | null) => {}
    const heard: unknown[] = []
    workers.push({ say: message => say(message), exit: code => exit(code), heard })
    return {
      send: message => void heard.push(message),
      onMessage: listener => {
        say = listener
        return () => {}
      },
      onExit: listener => {
        exit = listener
        return () => {}
      },
      kill: () => void heard.push('killed'),
    }
  }
  const openOffscreen = async () =>
    ({
      load: async (address: string) => void pages.push(address),
      onGone: () => () => {},
      close: async () => void pages.push('closed'),
    }) as unknown as OffscreenPage
  const kit = createKit({
    shell: { startWorker, openOffscreen },
    effects: {} as never,
    settings: () => ({ appDir: '/app', fontDirs: [] }),
  }) as unknown as (command: string, args: unknown, signal?: AbortSignal) => ReturnType<Kit>
  return { kit, workers, pages }
}
const started = {
  start: { settings: { appDir: '/app', fontDirs: [] }, command: 'fit', args: 1 },
} satisfies StartMessage

test('a run is told once its process is gone, and its pages are closed', async () => {
  const { kit, workers, pages } = testHost()
  const told = vi.fn()
  const run = kit('fit', 1).then(told)
  await vi.waitFor(() => expect(workers[0]?.heard).toEqual([started]))
  const { say, exit, heard } = workers[0]!
  say({ ask: 1, what: 'open', args: { html: '', files: {}, texts: {}, dirs: {} } })
  say({ ask: 2, what: 'constructor', args: {} })
  await vi.waitFor(() => expect(heard).toHaveLength(3))
  expect(heard).toContainEqual({ answer: 2, error: 'the core has no service constructor' })
  say({ done: 'measured' })
  say({ failed: 'too late' })
  say({ ask: 3, what: 'open', args: {} })
  await new Promise(setImmediate)
  expect(heard.slice(3)).toEqual(['killed'])
  expect(told).not.toHaveBeenCalled()
  exit(null)
  await run
  expect(told).toHaveBeenCalledWith('measured')
  expect(pages).toEqual([expect.stringMatching(/^ry:\/\/k\d+\/$/), 'closed'])
})

test.each([
  { what: 'a failure', end: { failed: 'no frames' }, error: 'no frames' },
  { what: 'an early end', end: 7, error: 'the effect kit stopped (7)' },
])('$what of the kit is the run’s', async ({ end, error }) => {
  const { kit, workers } = testHost()
  const run = kit('fit', 1)
  run.catch(() => {})
  await vi.waitFor(() => expect(workers).toHaveLength(1))
  if (typeof end === 'number') workers[0]!.exit(end)
  else {
    workers[0]!.say(end)
    workers[0]!.exit(null)
  }
  await expect(run).rejects.toThrow(error)
})

test('a command stopped in line starts no process, and the next one runs', async () => {
  const { kit, workers } = testHost()
  const [first, second] = [new AbortController(), new AbortController()]
  const runs = [kit('fit', 1, first.signal), kit('fit', 2, second.signal), kit('fit', 3)]
  const ends = Promise.allSettled(runs)
  await vi.waitFor(() => expect(workers).toHaveLength(1))
  second.abort()
  first.abort()
  workers[0]!.exit(null)
  await vi.waitFor(() => expect(workers).toHaveLength(2))
  expect(workers[1]!.heard).toMatchObject([{ start: { args: 3 } }])
  workers[1]!.say({ done: 3 })
  workers[1]!.exit(null)
  expect((await ends).map(end => (end.status === 'rejected' ? end.reason.message : end.value))).toEqual([
    'cancelled',
    'cancelled',
    3,
  ])
})
