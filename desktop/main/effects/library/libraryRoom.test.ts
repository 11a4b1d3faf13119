/*
 * Runs the wrapped runner against a real temporary folder and checks which error comes out. The
 * library is first writable, then replaced by a plain file, and stays so for the later calls, so
 * their order matters.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Runner, RunnerContext } from '../../jobs/exportQueue'
import { withLibraryRoom } from './libraryRoom'

test('a library that cannot be written is named as the reason, before the work and after it', async () => {
  const root = mkdtempSync(join(tmpdir(), 'room-'))
  const library = join(root, 'Effects')
  const context = { signal: new AbortController().signal } as RunnerContext
  const run = (make: Runner, folder: string | null = root) => withLibraryRoom(() => folder, make)([], context)
  const close = () => {
    rmSync(library, { recursive: true, force: true })
    writeFileSync(library, '') // closed to everybody, an administrator too
  }
  const fails: Runner = async () => ({ ok: false, error: 'extract-unfinished' })

  expect(await run(fails)).toEqual({ ok: false, error: 'extract-unfinished' })
  // The trial file is gone again after both tries; only the empty folder remains.
  expect(readdirSync(library)).toEqual([])
  const closed = { ok: false, error: expect.stringMatching(/EEXIST|ENOTDIR/) }
  // Closing happens inside the runner, after the first try passed, so only the second try can
  // replace `extract-unfinished`.
  expect(await run(async (...run) => (close(), fails(...run)))).toEqual(closed)
  // Still closed from the call above: the first try fails and this runner is never reached.
  expect(await run(async () => ({ ok: true }))).toEqual(closed)
  expect(await run(fails, null)).toEqual({ ok: false, error: 'no-root' })
  rmSync(root, { recursive: true })
})
