/*
 * Checks what becomes of the records of runs: which are kept as files, when they are sent and to
 * whom. Each test has a folder of its own and fake timers, so that minutes of waiting pass at
 * once. Opening createCliRuns twice on the same folder plays a restart of the application.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CliCall } from './cliCalls'
import { type CliRun, createCliRuns } from './cliRuns'

let dir: string
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'cli-runs-'))
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(dir, { recursive: true })
})

const call = { model: 'claude-x' } as CliCall
const about = { kind: 'make', title: 'T', project: 'p', task: null, part: null, effort: 'low' } as const

/** The application from one start to the next. */
function open(member: string | null, statuses: number[] = []) {
  const app = { member, sent: [] as CliRun[] }
  const runs = createCliRuns({
    dir,
    // Read anew each time, so a test can change the member while the application is open.
    member: () => app.member,
    async send(run) {
      app.sent.push(run)
      // Answers are used up in order; after the last, each send succeeds.
      return statuses.shift() ?? 200
    },
  })
  return { app, runs }
}
/**
 * Moves no time on, but lets work that is already due finish.
 */
const settled = () => vi.advanceTimersByTimeAsync(0)

test('what the application’s end cut off is sent as stopped by the next start, to its own member', async () => {
  const { runs, app } = open('ada')
  const cut = runs.start(about)
  cut.keep([])
  expect(readdirSync(dir)).toEqual([])
  cut.keep([call])
  // Neither a run without a member nor a failed one without calls leaves a file. The one file left
  // is that of the cut run.
  open(null).runs.start(about).end('done', [call])
  runs.start(about).end('failed', [])
  await settled()
  expect([readdirSync(dir).length, app.sent]).toEqual([1, []])

  writeFileSync(join(dir, 'broken.json'), '{')
  const later = open('mei')
  await later.runs.flush()
  // The broken file is gone, while ada's record waits: it must not be sent for mei.
  expect([readdirSync(dir).length, later.app.sent]).toEqual([1, []])
  later.app.member = 'ada'
  await later.runs.flush()
  expect(later.app.sent).toMatchObject([{ member: 'ada', state: 'stopped', error: '', calls: [call] }])
  expect(readdirSync(dir)).toEqual([])
})

// The first record gets 413 and is given up; the second gets 404 and is kept for another try.
test('a refused record is dropped, and an old server is asked again after ten minutes', async () => {
  const { runs, app } = open('ada', [413, 404])
  const [huge, next] = [runs.start(about), runs.start({ ...about, title: 'Next' })]
  huge.end('done', [call])
  next.end('failed', [call], 'no answer')
  // Ending a run a second time must not send it again.
  huge.end('done', [call])
  await settled()
  expect(app.sent.map(({ title }) => title)).toEqual(['T', 'Next'])
  // After 590 seconds nothing new may have been sent; the next 20 pass the 600 of ten minutes.
  await vi.advanceTimersByTimeAsync(590_000)
  expect(app.sent).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(app.sent.at(-1)).toMatchObject({ title: 'Next', state: 'failed', error: 'no answer' })
  expect(readdirSync(dir)).toEqual([])
})
