/*
 * Feeds made-up lines of Claude Code's output to its two readers, the log and the summary of model
 * calls. The small builders below shape messages, tool calls and results as they come in the
 * stream. The log tests look at what each single line gives back, while the test of the calls
 * plays one conversation in order, with a clock set by hand, and looks at the sum at the end.
 */
import { expect, test } from 'vitest'
import type { JsonRecord } from '../../../shared/narrow'
import { createClaudeLog } from './claudeLog'
import { createCliCalls } from './cliCalls'

/**
 * `more` is spread last, so a test can add fields to the line or replace the whole message.
 */
const assistant = (content: unknown, more: JsonRecord = {}) => ({
  type: 'assistant',
  message: { id: 'm1', model: 'claude-x', content },
  ...more,
})
const user = (...content: JsonRecord[]) => ({ type: 'user', message: { content } })
const use = (id: string, name: string, input: JsonRecord) => ({ type: 'tool_use', id, name, input })
const result = (id: string, content: unknown, is_error = false) => ({
  type: 'tool_result',
  tool_use_id: id,
  content,
  is_error,
})

// For a failed command the exit code comes from the output's first line, and is 1 where the output
// names none. Paths inside of /w are shortened, others stay whole.
test.each([
  {
    name: 'Bash',
    input: { command: 'ls' },
    output: 'Exit code 2\nno',
    failed: true,
    log: '[run] ls (failed, exit 2)\nExit code 2\nno',
  },
  {
    name: 'Bash',
    input: { command: 'ls' },
    output: 'killed',
    failed: true,
    log: '[run] ls (failed, exit 1)\nkilled',
  },
  { name: 'Bash', input: { command: 'ls' }, output: 'a \n', log: '[run] ls\na' },
  {
    name: 'Read',
    input: { file_path: '/w/a' },
    output: 'gone',
    failed: true,
    log: '[read] a (failed)\ngone',
  },
  { name: 'Read', input: { file_path: '/elsewhere/a' }, output: 'text', log: '[read] /elsewhere/a' },
  { name: 'Glob', input: { pattern: '*.ts' }, output: '', log: '[read] *.ts' },
  { name: 'Grep', input: {}, output: '', log: '[read] .' },
  { name: 'WebFetch', input: { url: 'https://a' }, output: 'page', log: '[other] https://a' },
])('the log tells of $name: $log', ({ name, input, output, failed, log }) => {
  const logOf = createClaudeLog('/w')
  // The call alone tells nothing, its result tells the step, and a second result with the same id
  // tells nothing again.
  expect(logOf(assistant([use('t', name, input)]))).toEqual([])
  expect(logOf(user(result('t', [{ type: 'text', text: output }], failed)))).toEqual([log])
  expect(logOf(user(result('t', 'again')))).toEqual([])
})

test('the log keeps what was said and thought, and leaves out moments', () => {
  const logOf = createClaudeLog('/w')
  const blank = { type: 'thinking', thinking: '' }
  expect(logOf(assistant('Hi.'))).toEqual(['Hi.'])
  expect(
    logOf(
      assistant([
        { type: 'thinking', thinking: 'Hm' },
        { type: 'text', text: ' ' },
      ]),
    ),
  ).toEqual(['[thinking] Hm'])
  // The length is rounded to whole seconds: 1.499 becomes 1, and 0.4 becomes 0, which is left out.
  expect(logOf(assistant([blank], { thinking_duration_ms: 1499 }))).toEqual(['[thought for 1 s]'])
  expect(logOf(assistant([blank], { thinking_duration_ms: 400 }))).toEqual([])
})

test('the calls of a model are summed up from its stream', () => {
  let nowMs = 1000
  const calls = createCliCalls({ workspace: '/w', now: () => nowMs })
  const line = (value: unknown) => calls.line(JSON.stringify(value))
  const event = (event: JsonRecord) => line({ type: 'stream_event', event })
  calls.begin('Make it', true, 1)
  nowMs = 1500
  // True marks a piece of a message; the whole lines that follow answer false.
  expect(
    event({
      type: 'message_start',
      message: { id: 'm1', model: 'claude-x', usage: { input_tokens: 7, output_tokens: 1 } },
    }),
  ).toBe(true)
  expect(line(assistant([{ type: 'text', text: 'One' }]))).toBe(false)
  // Has the same message id as the line before, so its block joins the same call.
  line(assistant([use('t', 'Edit', { file_path: '/w/a', old_string: 'x', new_string: 'y', all: true })]))
  // Replaces the whole message. Its model name marks words that came from no model, so they must
  // not show up as a call.
  line(assistant('Signed out', { message: { id: 'm9', model: '<synthetic>', content: 'Signed out' } }))
  // The call was sent at 1000 and is last heard of at 3000, which makes its 2000 ms. The input
  // count of 0 in this event must not wipe out the 7 from the start, while the output of 40
  // replaces the 1.
  nowMs = 3000
  event({
    type: 'message_delta',
    delta: { stop_reason: 'tool_use' },
    usage: { input_tokens: 0, output_tokens: 40 },
  })
  // Arrives at 3000, which becomes the time the next call is sent. Its long text must be cut and
  // its picture reduced to a mere mark.
  line(
    user(
      result('t', [
        { type: 'text', text: 'a'.repeat(30_000) },
        { type: 'image', source: {} },
      ]),
    ),
  )
  // No message_start came for m2, so its tokens have to be taken from the whole line.
  line({
    type: 'assistant',
    message: { id: 'm2', model: 'claude-x', content: [], usage: { input_tokens: 9 } },
  })

  const [first, second, ...others] = calls.calls()
  expect(others).toEqual([])
  expect(first).toEqual({
    model: 'claude-x',
    fresh: true,
    at: 1000,
    ms: 2000,
    stop: 'tool_use',
    sent: [{ type: 'image' }, { type: 'text', text: 'Make it' }],
    answer: [
      { type: 'text', text: 'One' },
      { type: 'tool_use', id: 't', name: 'edit_file', input: { path: 'a', old: 'x', new: 'y', all: true } },
    ],
    usage: { input: 7, output: 40, cacheRead: 0, cacheWrite: 0 },
  })
  // Not fresh, as only the first call after begin can be. No message_delta came for it, so its
  // stop stays null.
  expect(second).toMatchObject({ fresh: false, at: 3000, stop: null, usage: { input: 9 } })
  const [given] = second!.sent as { content: JsonRecord[] }[]
  expect(given!.content).toEqual([{ type: 'text', text: 'a'.repeat(20_000) }, { type: 'image' }])
})
