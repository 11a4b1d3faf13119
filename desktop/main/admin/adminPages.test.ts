/*
 * Builds real page folders in a temporary directory and checks what the list and the served
 * scripts say about them. The tests share one instance, so the second read also shows how earlier
 * builds are replaced. The directory is removed at the end.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { createAdminPages } from './adminPages'

const root = mkdtempSync(join(tmpdir(), 'admin-pages-'))
afterAll(() => rmSync(root, { recursive: true, force: true }))
const pages = createAdminPages()

/**
 * Without a third argument no Page.tsx is written; an empty string still creates the file.
 */
function put(folder: string, facts: string, page?: string) {
  const dir = join(root, 'admin', folder)
  mkdirSync(dir, { recursive: true })
  writeFileSync(join(dir, 'page.json'), facts)
  if (page !== undefined) writeFileSync(join(dir, 'Page.tsx'), page)
}

test('each folder is a page, with a readable reason where it cannot be shown', async () => {
  writeFileSync(join(root, 'secret.json'), '{"key": "very secret"}')
  put('stats-2', '{"name": {"zh": "统计"}, "order": 2}', 'export default () => <b>Hello</b>')
  put('broken', '{', '')
  put('empty', '{"name": "  ", "order": "3"}')
  put('foreign', '{}', "import 'left-pad'\nexport default () => null")
  // Two levels up from admin/thief is the root, where secret.json lies.
  put('thief', '{}', "import secret from '../../secret.json'\nexport default () => <b>{secret.key}</b>")
  // The capital letter breaks the folder pattern, so this one is missing from the list instead of
  // showing an error.
  put('Tools', '{}', '')
  const list = await pages.read(root)
  // stats-2 leads with order 2; the others fall back to 1000, the text "3" included, and follow by
  // name.
  expect(list.map(({ folder, name, error }) => [folder, name.en, error])).toEqual([
    ['stats-2', '统计', null],
    ['broken', 'broken', expect.stringMatching(/^page\.json: /)],
    ['empty', 'empty', 'Page.tsx is missing'],
    ['foreign', 'foreign', expect.stringContaining('"left-pad" is not available to an Admin page')],
    ['thief', 'thief', expect.stringContaining('outside of the page')],
  ])
  expect(list[0]!.src).toMatch(/^ry:\/\/admin\/stats-2\.js\?v=[0-9a-f]{16}$/)
  expect(pages.code(root, '/stats-2.js')).toContain('register("stats-2"')
  expect(pages.code(root, '/thief.js')).toBeNull()

  // Both files change in size, so the key differs even if the timestamps were equal.
  put('stats-2', '{}', 'export default () => <i>Changed</i>')
  const [changed] = (await pages.read(root)).filter(({ folder }) => folder === 'stats-2')
  expect(changed!.src).not.toBe(list[0]!.src)
})
