/*
 * Runs the task reports against a temporary folder, a fake clock and a pretend server that records
 * each post. `reportsWith` waits until the files of an earlier run are taken up, then hands back
 * the posts and a `state` whose member a test can switch. That take-up ends by setting the send
 * timer, so advancing the clock by 2000 ms brings the first send. Calling it twice in one test
 * shares the folder, which plays a quit and the next start.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HOWTO, partOf } from '../../../shared/projectIds'
import { createTaskReports, newTaskId, TASK_ID, type TaskEvent, type TaskMeta } from './taskReports'

type Post = { task: TaskMeta; state: string; stuck: unknown; events: TaskEvent[] }

let userDataDir = ''
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'reports-'))
  // setImmediate is not in the list because the take-up of old files awaits a turn of it for each
  // report.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(userDataDir, { recursive: true, force: true })
})

async function reportsWith(answer: (post: Post) => number | Promise<number> = () => 200) {
  const posts: Post[] = []
  const state = { member: 'ann' as string | null }
  const reports = createTaskReports({
    userDataDir,
    homeDir: '/home/ann',
    call: async (_method: string, _path: string, body?: unknown) => {
      // The task object in the body is the record's own, so a copy keeps the post as it was when
      // sent.
      posts.push(structuredClone(body) as Post)
      return { status: await answer(body as Post), json: {} }
    },
    member: () => state.member,
    app: '1.0',
    os: 'macOS 26',
    device: 'desk',
  })
  await reports.ready
  return { reports, posts, state }
}

test('ids are made of equally likely letters, and a style names its part', () => {
  // 255 and 240 are skipped; 0 and 30 both give the first letter, 29 and 239 both the last (239 %
  // 30 = 29), then 1 and 2 give 3 and 4.
  const bytes = [255, 240, 0, 29, 30, 239, 1, 2]
  expect(newTaskId(() => Uint8Array.from(bytes))).toBe('LQ-2Z2Z34')
  for (let count = 0; count < 200; count++) expect(newTaskId()).toMatch(TASK_ID)
  expect(['S01', 'S007', 'S120', 'S999', 'S0', 'S1000', 'T1'].map(partOf)).toEqual([
    1,
    7,
    120,
    999,
    null,
    null,
    null,
  ])
})

test('spans become events that are cleaned, sent in order and kept until the server has them', async () => {
  const { reports, posts } = await reportsWith()
  const id = reports.openTask({ kind: 'get', projectId: 'p1', projectName: 'Trip' })
  const span = reports.taskSpan(id, 'stills')
  span.log('/home/ann/a and /home/ann/b')
  // An empty log takes no number, which is why the failed end below has seq 3. Once the span has
  // ended, a second end and a late log add nothing either.
  span.log('')
  span.end('failed', 'x'.repeat(20_000))
  span.end('ok')
  span.log('too late')
  reports.setTaskState(id, 'failed', { place: 'computer', step: 'stills', part: null, text: '/home/ann' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(posts).toHaveLength(1)
  expect(posts[0]).toMatchObject({
    task: { id, kind: 'get', projectId: 'p1', projectName: 'Trip', title: '', device: 'desk' },
    state: 'failed',
    stuck: { text: '~' },
    events: [
      { seq: 1, span: 1, state: 'start', place: 'computer', step: 'stills', text: '' },
      { seq: 2, span: 1, state: 'log', text: '~/a and ~/b' },
      { seq: 3, span: 1, state: 'failed', text: 'x'.repeat(16_000) },
    ],
  })
  // The text is cleaned before it is compared with the stored "~", so this repeat changes nothing
  // and causes no second post.
  reports.setTaskState(id, 'failed', { place: 'computer', step: 'stills', part: null, text: '/home/ann' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(posts).toHaveLength(1)
})

test('events added during a send are not lost; after a failure everything waits 30 seconds', async () => {
  // Declared ahead because the answer callback uses the reports that the same call creates; it
  // first runs during a send, after the assignment below.
  let reports: Awaited<ReturnType<typeof reportsWith>>['reports']
  const statuses = [200, 0, 200, 200]
  const made = await reportsWith(post => {
    // Added while the 200 events are under way, this one gets seq 201. The answer removes only
    // numbers up to 200, so it stays and goes out in a second post.
    if (post.events.length === 200) reports.taskSpan(post.task.id, 'added meanwhile')
    return statuses.shift() ?? 200
  })
  reports = made.reports
  const first = reports.openTask({ kind: 'add' })
  for (let count = 0; count < 199; count++) reports.taskSpan(first, 'step')
  reports.taskSpan(first, 'last')
  const second = reports.openTask({ kind: 'add' })
  await vi.advanceTimersByTimeAsync(2000)
  // The second post gets status 0, which ends the whole round: the other task is not tried before
  // the retry.
  expect(made.posts.map(post => post.events.length)).toEqual([200, 1])
  await vi.advanceTimersByTimeAsync(29_000)
  expect(made.posts).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(1000)
  expect(made.posts.slice(2).map(post => post.task.id)).toEqual([first, second])
  expect(made.posts[2]!.events).toMatchObject([{ seq: 201, step: 'added meanwhile' }])
})

test('no more than 5000 events wait, and the gap shows in their numbers', async () => {
  const { reports, state, posts } = await reportsWith(() => 413)
  // A report opened with nobody signed in has member null and may later be sent for whoever is.
  state.member = null
  const id = reports.openTask({ kind: 'add' })
  for (let count = 0; count < 5001; count++) reports.taskSpan(id, 'step')
  expect(reports.taskOf(id)).toMatchObject({ seq: 5001, pending: { length: 5000 } })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(posts).toEqual([]) // nobody to send it for
  state.member = 'ann'
  // The timer that fired without a member set no new one, so sending has to be asked for again.
  reports.sendTasks()
  await vi.advanceTimersByTimeAsync(2000)
  expect(posts).toHaveLength(1)
  // A 413 drops all 5000 waiting events, not just the 200 that were posted, and is not retried.
  expect(reports.taskOf(id)!.pending).toEqual([])
  reports.taskSpan(id, 'next')
  expect(reports.taskOf(id)!.pending).toMatchObject([{ seq: 5002 }])
})

test('what ran at the quit is reported as failed at the next start, and old files go', async () => {
  const before = await reportsWith(() => new Promise(() => {}))
  const running = before.reports.openTask({ kind: 'project-mp4', title: 'Trip' })
  const ended = before.reports.openTask({ kind: 'add' })
  before.reports.setTaskState(ended, 'done')
  // The save after 500 ms has already written both reports as dirty. The send then hangs, so the
  // files still say that there is news.
  await vi.advanceTimersByTimeAsync(2000) // the server never answers
  before.reports.saveNow()
  const old = {
    meta: { id: 'LQ-222222' },
    seq: 3,
    state: 'done',
    stuck: null,
    dirty: false,
    pending: [],
    member: 'ann',
  }
  const oldFile = join(userDataDir, 'tasks', 'LQ-222222.json')
  writeFileSync(oldFile, JSON.stringify(old))
  // Times are in seconds, so the file dates from 1970, far past the 30 days for which a report
  // without news is kept.
  utimesSync(oldFile, 1, 1)
  // A file cut off in the middle must be passed over without stopping the take-up of the others.
  writeFileSync(join(userDataDir, 'tasks', 'LQ-333333.json'), '{"meta":')

  const { reports, posts } = await reportsWith()
  const stuck = { place: 'computer', step: 'quit', part: null, text: 'Lumaquill quit before it was done' }
  expect(reports.taskOf(running)).toMatchObject({ state: 'failed', stuck })
  await vi.advanceTimersByTimeAsync(2000)
  // Ids are random and the files are taken up in the order of the folder listing, so both sides
  // are sorted.
  expect(posts.map(({ task, state }) => [task.id, state]).sort()).toEqual(
    [
      [running, 'failed'],
      [ended, 'done'],
    ].sort(),
  )
  expect(readdirSync(join(userDataDir, 'tasks'))).not.toContain('LQ-222222.json')
  // The answered send has only scheduled its save; this writes it at once, now with dirty false.
  reports.saveNow()
  expect(JSON.parse(readFileSync(join(userDataDir, 'tasks', `${running}.json`), 'utf8')).dirty).toBe(false)
})

test("another member's report waits for that member; the tutorial has none", async () => {
  const { reports, posts, state } = await reportsWith()
  const id = reports.openTask({ kind: 'get' })
  const tutorial = reports.openTask({ kind: 'get', projectId: HOWTO })
  // The tutorial still gets a valid id, so callers need no special case; without a record its
  // spans do nothing.
  expect(tutorial).toMatch(TASK_ID)
  reports.taskSpan(tutorial, 'open').end('ok')
  expect(reports.taskOf(tutorial)).toBeNull()
  state.member = 'bob'
  // The round for bob finds nothing to send and sets no further timer, hence the sendTasks call
  // once ann is back.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(posts).toEqual([])
  state.member = 'ann'
  reports.sendTasks()
  await vi.advanceTimersByTimeAsync(2000)
  expect(posts.map(post => post.task.id)).toEqual([id])
})
