/*
 * Plays agent events into an AgentRecorder and checks the rows and the answer that come out.
 * Events are fed in order by recorded(), and rowsOf() flattens the result into short strings that
 * a table can list. The cases with an outcome go through storedTurn instead, which takes the whole
 * list of events at once.
 */
import { expect, test } from 'vitest'
import { AgentRecorder, storedTurn } from './agentRecorder'
import type { RecorderWords } from './turnRecorder'

/**
 * Fixed words, so that expected rows can be written out. A value that is missing stays visible: a
 * retry without a delay reads "retry 1 in undefined".
 */
const words: RecorderWords = {
  rowTitle: kind => kind,
  stepTitle: () => 'Step',
  retrying: ({ attempt, seconds }) => `retry ${attempt} in ${seconds}`,
  retried: attempts => `back after ${attempts}`,
}
type Told = [kind: string, text: string | object]
/**
 * Objects are sent as JSON and strings as they are, which lets a case send a broken step such as
 * "{".
 */
function recorded(...events: Told[]) {
  const recorder = new AgentRecorder(words)
  for (const [kind, text] of events)
    recorder.progress(kind, typeof text === 'string' ? text : JSON.stringify(text))
  return recorder
}
/**
 * A row reads as its kind and its body, or its summary if it has no body. The answer comes last,
 * marked with "=", and is left out when empty.
 */
const rowsOf = (recorder: AgentRecorder) => {
  const { process, answer } = recorder.view()
  return [
    ...process.map(({ kind, body, summary }) => `${kind}:${body ?? summary}`),
    ...(answer ? [`=${answer}`] : []),
  ]
}
/**
 * A small valid report. What is passed in comes last, so it can replace the text as well as add an
 * id or a status.
 */
const step = (more: object = {}) => ({ kind: 'edit', text: 'a.ts', tool: 'edit_file', ...more })

// The first cases show what parts a text: a status between "Hel" and "lo" still leaves one answer,
// whereas an error or a broken step turns the words before it into a text row. In the case of the
// tries, the delta rewrites the retry row to "back after 2", and the next retry gets a row of its
// own.
test.each<{ name: string; told: Told[]; rows: string[] }>([
  {
    name: 'a word in two pieces',
    told: [
      ['delta', 'Hel'],
      ['delta', 'lo'],
    ],
    rows: ['=Hello'],
  },
  {
    name: 'a status between them',
    told: [
      ['delta', 'Hel'],
      ['status', 'x'],
      ['delta', 'lo'],
    ],
    rows: ['status:x', '=Hello'],
  },
  {
    name: 'an error between them',
    told: [
      ['delta', 'a'],
      ['error', 'x'],
      ['delta', 'b'],
    ],
    rows: ['text:a', 'error:x', '=b'],
  },
  {
    name: 'a broken step between them',
    told: [
      ['delta', 'a'],
      ['step', '{'],
      ['delta', 'b'],
    ],
    rows: ['text:a', '=b'],
  },
  {
    name: 'snapshots',
    told: [
      ['assistant', 'a'],
      ['assistant', 'ab'],
      ['assistant', 'c'],
      ['assistant', 'abc'],
    ],
    rows: ['=abc'],
  },
  {
    name: 'thoughts that go on',
    told: [
      ['thinkingDelta', 'I '],
      ['thinkingDelta', 'see'],
      ['thinking', '!'],
    ],
    rows: ['thinking:I see!'],
  },
  {
    name: 'the same status twice',
    told: [
      ['status', 'a'],
      ['status', 'a '],
      ['status', 'b'],
    ],
    rows: ['status:a', 'status:b'],
  },
  {
    name: 'tries until the connection is back',
    told: [
      ['retry', { attempt: 1 }],
      ['retry', { attempt: 2, maxRetries: 3, delayMs: 1200 }],
      ['delta', 'a'],
      ['retry', { attempt: 1 }],
    ],
    rows: ['status:back after 2', 'status:retry 1 in undefined', '=a'],
  },
  {
    name: 'words before work are no answer',
    told: [
      ['message', 'a'],
      ['step', step()],
    ],
    rows: ['text:a', 'step:a.ts'],
  },
])('$name', ({ told, rows }) => expect(rowsOf(recorded(...told))).toEqual(rows))

test('later reports of a call change its row; after a snapshot they are other calls', () => {
  const recorder = recorded(
    ['step', step({ id: '1', status: 'running' })],
    ['step', step({ id: '1', status: 'failed', add: 5 })],
    ['step', step({ id: '1', status: 'failed', add: 3, outputTail: 'x'.repeat(5000) })],
    ['agentTool', { id: '1', args: { path: 'a.ts' } }],
  )
  // All three step reports carry the id 1, so they share this row and the last one wins: add is 3,
  // not 5.
  const [row] = recorder.view().process
  expect(row).toMatchObject({ call: '1', state: 'error', step: { add: 3, status: 'failed' } })
  // Of the 5000 characters sent as outputTail, 4000 are kept.
  expect(row!.step!.output).toHaveLength(4000)
  expect(recorder.facts['1']).toEqual({ id: '1', args: { path: 'a.ts' }, images: [] })
  recorder.progress('runSnapshot', '')
  recorder.progress('step', JSON.stringify(step({ id: '1' })))
  // One row from before the snapshot and one from after it, although both calls have the id 1. The
  // agentTool report filled facts and added no row.
  expect(recorder.view().process).toHaveLength(2)
})

test('all plans share one row that shows the newest', () => {
  // Each flag makes one item, numbered from 0. The cast is needed because the array would not be
  // inferred as a tuple.
  const plan = (id: string, ...done: boolean[]) =>
    [
      'step',
      {
        kind: 'other',
        text: '',
        tool: 'todo',
        id,
        todo: done.map((is, n) => ({ text: `item ${n}`, done: is })),
      },
    ] as Told
  // The plans differ in id and have words between them, yet one row remains. It reads "item 1",
  // since the newer plan has item 0 done.
  const { process } = recorded(plan('1', false, false), ['delta', 'now'], plan('2', true, false)).view()
  expect(process.filter(({ kind }) => kind === 'step').map(({ summary }) => summary)).toEqual(['item 1'])
})

// An outcome that ends the words is split off as the answer, and what came before becomes a row.
// If the words start with it and go on, they stay whole. An unrelated outcome replaces them, and a
// blank one changes nothing.
test.each([
  {
    said: 'First I look. It is red now.',
    outcome: 'It is red now.',
    rows: ['First I look.'],
    answer: 'It is red now.',
  },
  {
    said: 'It is red now. Anything else?',
    outcome: 'It is red now.',
    rows: [],
    answer: 'It is red now. Anything else?',
  },
  { said: 'half', outcome: 'Something else', rows: [], answer: 'Something else' },
  { said: 'only this', outcome: ' ', rows: [], answer: 'only this' },
])('"$said" ends as "$outcome"', ({ said, outcome, rows, answer }) => {
  // The step goes first, because words followed by a step would become a row instead of the
  // answer.
  const events = [
    { kind: 'step', text: JSON.stringify(step({ status: 'running' })) },
    { kind: 'delta', text: said },
  ]
  const { view } = storedTurn(events, words, outcome)
  // The slice skips the row of the step, leaving the text rows to compare.
  expect([view.process.slice(1).map(({ body }) => body), view.answer]).toEqual([rows, answer])
  // The step was last reported as running, and the finished turn no longer carries that status.
  expect(view.process[0]!.step!.status).toBeUndefined()
})

test('a long line is cut between characters', () => {
  // The emoji takes two UTF-16 units, at indexes 119 and 120, so a plain cut to 120 units would
  // leave half of it.
  const [row] = recorded(['step', step({ text: `${'a'.repeat(119)}😀b` })]).view().process
  // Spreading goes by code points, so half an emoji would turn up as a last character of its own
  // and fail the test.
  expect([...row!.summary].at(-1)).toBe('😀')
})
