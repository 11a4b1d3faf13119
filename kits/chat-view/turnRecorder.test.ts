/*
 * Feeds a TurnRecorder the JSON events of a turn and checks the rows that come out: which calls
 * share one, what a shared row adds up, when there is news to save, and what is left once the turn
 * ends. The words are stubs that echo their input, so expected rows stay short.
 */
import { expect, test } from 'vitest'
import { type RecorderOptions, TurnRecorder } from './turnRecorder'

const words: RecorderOptions['words'] = {
  rowTitle: kind => kind,
  stepTitle: ({ kind }) => kind,
  retrying: ({ attempt, max, seconds }) => `try ${attempt} of ${max} in ${seconds}`,
  retried: attempts => `back after ${attempts}`,
}
type Told = Record<string, unknown>
function recorded(steps: Told[], options: Partial<RecorderOptions> = {}) {
  const recorder = new TurnRecorder({ words, ...options })
  // The text is only a default: a told step that has its own replaces it.
  const step = (told: Told) => recorder.progress('step', JSON.stringify({ text: 'a.ts', ...told }))
  for (const told of steps) step(told)
  return { recorder, step }
}
const toldRows = ({ recorder }: ReturnType<typeof recorded>) =>
  recorder.snapshot().map(({ body, summary, step }) => `${step?.count} ${body ?? summary}`)

test('like calls in a row share one', () => {
  const read = (text: string, more: Told = {}) => ({ kind: 'read', text, ...more })
  // The second joins the first with its first line only. The picture keeps "d" apart, and "e"
  // cannot join a row that has one.
  const reads = [read('a'), read('b\nc', { tool: 'grep' }), read('d', { image: '/1' }), read('e')]
  expect(toldRows(recorded(reads))).toEqual(['2 a\nb', '1 d', '1 e'])
  expect(toldRows(recorded(reads, { family: tool => tool ?? '' }))).toHaveLength(4)
  // A row with its own line can still be joined: having no body, it gives its summary as the first
  // line.
  expect(toldRows(recorded(reads, { ownLine: (_, text) => (text === 'a' ? 'own' : null) }))[0]).toBe(
    '2 own\nb',
  )
  // Browse calls with the same text merge, run calls never do, and a read of blank text adds no
  // row.
  const others = [{ kind: 'browse' }, { kind: 'browse' }, { kind: 'run' }, { kind: 'run' }, read(' ')]
  expect(toldRows(recorded(others))).toEqual(['2 a.ts', '1 a.ts', '1 a.ts'])
})

test('a shared row sums what its calls changed, however often each is told, and shows the newest', () => {
  const edit = (id: string, more: Told) => ({ kind: 'edit', id, ...more })
  const { recorder, step } = recorded([
    edit('1', { add: 2, status: 'running' }),
    edit('2', { add: 3, del: 1, status: 'running' }),
    edit('1', { add: 5, status: 'failed', outputTail: 'old' }),
    edit('1', { status: 'failed' }),
    edit('2', { status: 'ok', outputTail: 'new' }),
  ])
  // A new report replaces what its call gave before: 2 + 3 is 5, then 5 - 2 + 5 is 8. The repeated
  // failure counts once, and "old" stays out because call 2 is the newest.
  const info = { kind: 'edit', count: 2, add: 8, del: 1, failed: 1, status: 'ok', output: 'new' }
  expect(recorder.snapshot()).toMatchObject([{ state: 'error', step: info }])
  step({ kind: 'edit', text: 'b.ts', id: '3' })
  expect(recorder.snapshot()).toHaveLength(2)
})

test('whoever saves a turn now and then learns whether there is news, and what it has used', () => {
  const { recorder } = recorded([{ kind: 'run' }])
  expect([recorder.takeIfDirty()?.length, recorder.takeIfDirty()]).toEqual([1, null])
  const before = recorder.version
  // The second usage adds up to zero and is ignored, so the first stays, fraction and all.
  for (const inputTokens of [1.5, 0])
    recorder.progress('usage', JSON.stringify({ inputTokens, outputTokens: 0 }))
  expect(recorder.usage()).toEqual({ inputTokens: 1.5, outputTokens: 0 })
  // Usage raises the version but does not make the rows dirty.
  expect([recorder.version > before, recorder.takeIfDirty()]).toEqual([true, null])

  recorder.progress('delta', 'May I')
  // The pushed row ends the open paragraph; otherwise "Thanks" would be added to "May I".
  recorder.push({ id: 'own', kind: 'approval', title: '', summary: 'Allowed' })
  recorder.progress('delta', 'Thanks')
  expect(recorder.takeIfDirty()?.map(({ summary }) => summary)).toEqual([
    'a.ts',
    'May I',
    'Allowed',
    'Thanks',
  ])
})

test('a kept turn has the outputs of its newest steps and of failed ones, each with an end', () => {
  // With one digit more, each output is exactly the 4000 characters that parsing lets through.
  const long = 'x'.repeat(3999)
  const steps = Array.from({ length: 25 }, (_, at) => ({
    kind: 'run',
    outputTail: `${long}${at % 10}`,
    diff: `${at % 10}${long}${long}`,
    status: at === 1 ? 'failed' : 'ok',
  }))
  const { recorder, step } = recorded(steps)
  step({ kind: 'run', status: 'running' })
  recorder.progress('delta', 'Half an ans')
  const outputs = (rows: readonly { step?: { output?: string } }[]) =>
    rows.map(row => row.step?.output?.length)
  const { process, answer } = recorder.settle()
  // Of 25 outputs the newest 20 are kept, cut to 2000, and also the failed one at index 1. The
  // last row never had any.
  const kept = [undefined, 2000, undefined, undefined, undefined, ...Array(20).fill(2000), undefined]
  expect([outputs(process), answer]).toEqual([kept, 'Half an ans'])
  // The digit shows which end survives: an output keeps its tail, a diff its head.
  expect(process[7]!.step).toMatchObject({
    output: expect.stringMatching(/7$/),
    diff: expect.stringMatching(/^7x{3999}$/),
  })
  expect(process.at(-1)!.step).not.toHaveProperty('status')

  expect(outputs(recorder.finish('Done').process)).toEqual(kept)
  // Full length after two capped views shows that capping leaves the recorder's own rows alone.
  expect(outputs(recorder.whole('Done').process)).toEqual([...Array(25).fill(4000), undefined])
})
