/*
 * Checks how names become folder names, which paths count as inside a folder, and how project
 * folders and left-over empty ones are found. The tests that touch the disk build real folders in
 * one temporary directory, each under a top folder of its own, so that none meets another's files.
 * The directory is removed at the end, so whatever a test locks must be open again by then.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { isInside } from '../base/folders'
import { freeDir, safeName } from '../base/safeName'
import { leftovers, readMeta, scan } from './projectFolders'

const dir = mkdtempSync(join(tmpdir(), 'folders-'))
afterAll(() => rmSync(dir, { recursive: true }))
const folder = (path: string, files: Record<string, string> = {}) => {
  mkdirSync(join(dir, path), { recursive: true })
  for (const [name, text] of Object.entries(files)) writeFileSync(join(dir, path, name), text)
  return join(dir, path)
}

test.each([
  { name: 'a/b:c\\d', safe: 'a-b-c-d' },
  { name: '...', safe: 'Untitled' },
  { name: ' .x ', safe: 'x' },
  { name: `${'x'.repeat(119)}😀`, safe: 'x'.repeat(119) }, // no half emoji
  { name: `${'x'.repeat(119)} y`, safe: 'x'.repeat(119) },
  { name: 'what?', safe: 'what?', onWindows: 'what-' },
  { name: 'CON', safe: 'CON', onWindows: 'CON_' },
  { name: 'nul.txt', safe: 'nul.txt', onWindows: 'nul_.txt' },
  { name: 'Console', safe: 'Console', onWindows: 'Console' },
  { name: 'a. .', safe: 'a. .', onWindows: 'a' },
])('"$name" is stored as "$safe"', ({ name, safe, onWindows }) => {
  expect(safeName(name, false)).toBe(safe)
  expect(safeName(name, true)).toBe(onWindows ?? safe)
})

test('a long Chinese name fits on the disk, with a number too', () => {
  const parent = folder('names')
  // These 150 letters take 450 bytes in UTF-8, more than common file systems allow in a name.
  // mkdirSync throws when a name is too long or taken, so finishing three rounds is the check.
  for (let n = 0; n < 3; n++) mkdirSync(freeDir(parent, '很'.repeat(150)))
})

test.each([
  { path: '.', is: false },
  { path: 'a/../..', is: false },
  { path: 'a/../b', is: true },
  { path: '/elsewhere', is: false },
])('$path lies inside: $is', ({ path, is }) => expect(isInside('/root', path)).toBe(is))

test('only a readable project.json makes a project, and nothing in it leads out', () => {
  const project = (json: object) => readMeta(folder('meta', { 'project.json': JSON.stringify(json) }))
  expect(project({ lumaquill: '1', hub: 'get' })).toBeNull()
  expect(project({ lumaquill: 1, hub: 'constructor' })).toBeNull()
  expect(project({ lumaquill: 1, hub: 'add', id: '../x', video: '../../etc/passwd', group: ' a ' })).toEqual({
    lumaquill: 1,
    id: null,
    hub: 'add',
    video: null,
    group: 'a',
  })
})

test('projects are found six folders deep', async () => {
  const root = folder('deep')
  const project = { 'project.json': '{"lumaquill":1,"hub":"get"}' }
  // Counted from level 0, `six` stands on level 5 and is still looked at; `f` stands there too but
  // is not opened, so `seven` stays unseen. `in it` lies within a project, where the search stops.
  for (const path of ['a/b/c/d/e/six', 'a/b/c/d/e/f/seven', 'Effects/no', 'a/six/in it', 'a/six', '.x/no']) {
    folder(`deep/${path}`, project)
  }
  const { items } = await scan(root)
  expect(items.map(item => relative(root, item.dir))).toEqual(['a/b/c/d/e/six', 'a/six'])
})

test('empty folders are left over; what cannot be read is not empty', async () => {
  const root = folder('left')
  folder('left/Plumcast/a/b', { '.DS_Store': '' })
  folder('left/Plumcast/c/d', { file: '' })
  folder('left/Effects/empty')
  writeFileSync(join(root, 'file'), '')
  expect(await leftovers(root)).toEqual([join(root, 'Plumcast/a/b'), join(root, 'Plumcast/a')])
  // Nothing was deleted in between: `c/d` holds a file, and `a` still holds `b`, which is no start
  // here.
  expect(await leftovers(root, [join(root, 'Plumcast/c/d'), join(root, 'Plumcast/a')])).toEqual([])
})

test('a folder that may not be read is not empty, and nothing in it counts as gone', async () => {
  const root = folder('closed')
  const closed = folder('closed/Plumcast/closed', { file: '' })
  // mkdtemp lets only the owner in, and the other user below has to pass through here.
  chmodSync(dir, 0o755)
  chmodSync(closed, 0)
  const isRoot = process.getuid?.() === 0
  if (isRoot) process.seteuid?.(65534) // the superuser may read everything
  try {
    expect(await leftovers(root)).toEqual([])
    expect((await scan(root)).complete).toBe(false)
  } finally {
    // The superuser comes back first, as the other user could not change the rights of a folder it
    // does not own.
    if (isRoot) process.seteuid?.(0)
    chmodSync(closed, 0o755)
  }
})
