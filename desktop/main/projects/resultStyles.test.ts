/*
 * Checks the edits of a project's styles against a real result file in a temporary folder, which
 * is made anew for each test. One test covers edits that change the file, the other those that
 * must leave it alone.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addStyle, dropStyles, linkStyle } from './resultStyles'

let dir = ''
const file = () => join(dir, 'result.json')
const kept = () => JSON.parse(readFileSync(file(), 'utf8'))
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'styles-'))
  // S7 is the highest number, so the next style becomes S8. X has no number and counts as 0.
  const styles = [{ id: 'S1', note: 'kept' }, { id: 'S7' }, { id: 'X' }]
  writeFileSync(file(), JSON.stringify({ result: { kind: 'get', styles }, choices: { own: 1 } }))
})
afterEach(() => rmSync(dir, { recursive: true, force: true }))

test('a style is added, linked and dropped, and all else in the file stays', () => {
  expect(addStyle(dir, { kind: 'flower', title: 'New' })).toBe('S8')
  linkStyle(dir, 'S1', 'fx:aa#Title')
  dropStyles(dir, ['S7', 'gone'])
  expect(kept()).toEqual({
    result: {
      kind: 'get',
      styles: [
        { id: 'S1', note: 'kept', effect: 'fx:aa#Title' },
        { id: 'X' },
        { id: 'S8', kind: 'flower', title: 'New', note: '', tags: [], frame: null, frames: [] },
      ],
    },
    choices: { own: 1 },
  })
})

test('nothing is written when nothing changes or there is no result', () => {
  linkStyle(dir, 'S1', 'fx:aa#Title')
  // The time in nanoseconds shows even a rewrite with the same content, and comes only with
  // `bigint`.
  const before = statSync(file(), { bigint: true })
  linkStyle(dir, 'S1', 'fx:aa#Title')
  linkStyle(dir, 'S99', 'fx:aa#Title')
  dropStyles(dir, ['S99'])
  const after = statSync(file(), { bigint: true })
  expect([after.ino, after.mtimeNs]).toEqual([before.ino, before.mtimeNs])
  // Torn JSON holds no list of styles, so no id is given out.
  writeFileSync(file(), '{"result": {"kind": "ad')
  expect(addStyle(dir, { kind: 'other', title: 'New' })).toBeNull()
})
