/*
 * Bundles a one-line module in a temporary folder to check that functionScript keeps a success and
 * forgets a failure.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { functionScript } from './functionScript'

test('a script brings its function, is kept, and is made anew after a failure', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'script-'))
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }))
  await expect(functionScript(dir, 'double')).rejects.toThrow('Could not resolve')
  writeFileSync(join(dir, 'double.ts'), 'export const double = (value: number) => value * 2')
  const script = await functionScript(dir, 'double')
  expect(new Function(`${script}\nreturn double(4)`)()).toBe(8)
  // With the source gone a new bundling would fail, so only the kept promise can still answer.
  rmSync(join(dir, 'double.ts'))
  expect(await functionScript(dir, 'double')).toBe(script)
})
