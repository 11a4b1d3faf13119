/*
 * Runs the command that `startCommand` prints in a real shell, where a small script in the
 * launcher's place echoes the server address that reached it.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCommand } from './installCopy'

test.skipIf(process.platform === 'win32')(
  'the printed command starts a copy, however its folder is named',
  () => {
    // Unquoted, the spaces would split this path, the apostrophe would open a string and $HOME
    // would be expanded.
    const home = mkdtempSync(join(tmpdir(), "Ada's own copy $HOME "))
    try {
      writeFileSync(join(home, 'lumaquill'), '#!/bin/sh\necho "$LUMAQUILL_SERVER"', { mode: 0o755 })
      const command = startCommand(home).split('\n').at(-1)!
      const said = execFileSync('/bin/sh', ['-c', command], { encoding: 'utf8' })
      expect(said.trim()).toBe('http://127.0.0.1:8800')
    } finally {
      rmSync(home, { recursive: true, force: true })
    }
  },
)
