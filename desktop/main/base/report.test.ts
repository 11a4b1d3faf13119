/*
 * Checks both promises of the reports: that a description keeps the programs' words without the
 * member's, and that the log neither repeats itself nor grows without end. The first tests call
 * `describeError` on real failures, the last one sends errors through `report` into a folder of
 * its own.
 */
import { mkdtempSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { describeError, keepReports, report } from './report'

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))
afterEach(() => vi.restoreAllMocks())

/**
 * The work is called inside the `try`, so what it throws at once is caught like a rejected
 * promise.
 */
const failure = async (work: () => unknown) => {
  try {
    await work()
  } catch (error) {
    return error
  }
}

test.each([
  {
    error: () => readFile("/home/anna/Anna's film.mp4"),
    says: 'Error ENOENT: no such file or directory, open …',
  },
  { error: () => JSON.parse('anna was here'), says: 'SyntaxError Unexpected token …' },
  {
    error: () => JSON.parse('{"name": "anna'),
    says: 'SyntaxError Unterminated string in JSON at position 14',
  },
  {
    // The address that refused stands in the cause, which is described after the error itself.
    error: () => fetch('http://127.0.0.1:2/?token=anna'),
    says: 'because of Error ECONNREFUSED …',
  },
  {
    error: () => {
      throw new Error(
        '[in#0 @ 0x55d0c8] Error opening input: No such file or directory\nError opening input file C:\\anna\\a.mp4.',
      )
    },
    says: 'Error opening input: No such file or directory Error opening input file …',
  },
  { error: () => Promise.reject(new Error('Annas Film.mp4: Invalid data')), says: 'Error …' },
  {
    // The token is no plain word, and "Bearer" goes with it, back to the colon.
    error: () => Promise.reject(new Error('refused: Bearer anna1234567890anna1234567890')),
    says: 'Error refused:…',
  },
  { error: () => Promise.reject(new Error('cannot letter 安娜 anna')), says: 'Error …' },
])('a report of "$says" has no word of the member', async ({ error, says }) => {
  const text = describeError(await failure(error))
  expect(text).toContain(says)
  expect(text).not.toMatch(/anna|安/i)
})

test('a report names the place in the code but not the folder that the code lies in', () => {
  const text = describeError(new Error('lost'))
  expect(text).toMatch(/^Error lost\n {4}at report\.test\.ts:\d+/)
  expect(text).not.toContain(import.meta.dirname)
})

test('the log holds each failure once an hour, and stays small', () => {
  const folder = join(mkdtempSync(join(tmpdir(), 'reports-')), 'logs')
  const stop = keepReports(folder)
  const log = join(folder, 'errors.log')
  // Only the date is faked, as the hour of quiet is measured by it alone.
  vi.useFakeTimers({ toFake: ['Date'] })
  try {
    // One error for all calls: the stack is part of the text that repeats are known by.
    const error = new Error('the same')
    for (let i = 0; i < 3; i++) report('A pass', error)
    expect(readFileSync(log, 'utf8').match(/A pass/g)).toHaveLength(1)
    vi.advanceTimersByTime(61 * 60 * 1000)
    report('A pass', error)
    expect(readFileSync(log, 'utf8').match(/A pass/g)).toHaveLength(2)

    for (let i = 0; i < 5000; i++) report(`Pass ${i}`, error)
    expect(readFileSync(log, 'utf8')).toContain('Pass 4999')
    const sizes = readdirSync(folder).map(name => statSync(join(folder, name)).size)
    // The full log is renamed over the older one, so there are never more than two.
    expect(sizes).toHaveLength(2)
    expect(Math.max(...sizes)).toBeLessThanOrEqual(256 * 1024)
  } finally {
    vi.useRealTimers()
    stop()
  }
})
