/*
 * Checks how the outcome of a question follows from what the program prints and from its exit
 * code. Each case puts a small shell script in the place of Claude Code, asks through
 * createFolderQuestions, and compares both the answer and what the run was told at its end. An
 * answer needs a good result and exit code 0 together.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createFolderQuestions } from './askAboutFolder'

const result = { type: 'result', is_error: false, result: 'Fine.', modelUsage: { m: { outputTokens: 5 } } }

test.each([
  { prints: result, code: 0, answer: 'Fine.', ended: ['done', 1, ''] },
  {
    prints: { ...result, is_error: true, result: 'No credits' },
    code: 0,
    answer: null,
    ended: ['failed', 1, 'No credits'],
  },
  { prints: result, code: 3, answer: null, ended: ['failed', 1, 'Fine.'] },
  { prints: 'Please sign in', code: 0, answer: null, ended: ['failed', 0, ''] },
])('$prints with exit code $code', async ({ prints, code, answer, ended }) => {
  const folder = mkdtempSync(join(tmpdir(), 'asked-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const command = join(folder, 'claude')
  // It answers only who asked it in the folder, and says nothing before it has heard all.
  writeFileSync(command, `#!/bin/sh\n[ "$(cat)" = Who ] && cat "$(pwd)/prints"\nexit ${code}\n`)
  chmodSync(command, 0o755)
  // A bare text is written as it stands and is no JSON, so no result can be read from it: the run
  // ends with no calls and an empty error.
  writeFileSync(join(folder, 'prints'), typeof prints === 'string' ? prints : JSON.stringify(prints))
  const told: unknown[] = []
  const ask = createFolderQuestions({
    command: () => command,
    runs: {
      start: () => ({
        keep() {},
        end: (state, calls, error = '') => void told.push(state, calls.length, error),
      }),
    },
  })
  expect(await ask({ folder, title: 'T', prompt: 'Who', model: '', effort: '' })).toBe(answer)
  expect(told).toEqual(ended)
})
