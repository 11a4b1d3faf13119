import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../../shared/narrow'
import { createHands, type HandsMachine } from './hands'
import { clearOldTurns } from './turnManifest'
import { workspaceParts } from './workspacePaths'

/**
 * `dir` holds the workspace and whatever must lie outside it, such as the Trash and the targets of
 * links. Only `root` is given to the hands.
 */
let dir: string
let root: string
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'hands-'))
  root = join(dir, 'root')
  mkdirSync(root)
  vi.stubEnv('HOME', dir) // the profile of whoever runs the tests may do anything
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(dir, { recursive: true, force: true })
})

const put = (path: string, text: string | Buffer = '') => {
  mkdirSync(dirname(join(root, path)), { recursive: true })
  writeFileSync(join(root, path), text)
}
const textOf = (path: string) => readFileSync(join(root, path), 'utf8')

/** Every file, folder and link below the root, but for the backups. */
function tree(folder = root): JsonRecord {
  // The backups grow with each change and stay after an undo, so with them no tree would equal the
  // one taken before.
  const entries = readdirSync(folder).filter(name => name !== '.lumaquill')
  return Object.fromEntries(
    entries.sort().map(name => {
      const path = join(folder, name)
      const stats = lstatSync(path)
      // Links are told by where they point and are not followed. That shows a link replaced by a
      // file of the same content, and keeps a link to a folder above from running in circles.
      if (stats.isSymbolicLink()) return [name, `-> ${readlinkSync(path)}`]
      // Latin-1 gives one character for each byte, so files that are not UTF-8 are compared
      // exactly.
      return [name, stats.isDirectory() ? tree(path) : readFileSync(path, 'latin1')]
    }),
  )
}

function open(more: Partial<HandsMachine> = {}) {
  const trash = join(dir, 'trash')
  mkdirSync(trash, { recursive: true })
  const hands = createHands(() => root, {
    // The number of things already in the Trash serves as the name, so two files of the same name
    // do not collide there.
    trash: async path => renameSync(path, join(trash, String(readdirSync(trash).length))),
    canRunCommands: async () => true,
    askFirst: () => false,
    ask: async () => false,
    shell: '/bin/bash',
    ...more,
  })
  // Each call gets an id of its own, while the turn is `chat:1` unless a test names another. Calls
  // without a turn are therefore undone together.
  let count = 0
  return {
    ...hands,
    undo: hands.restore,
    // Most tests need only the paths that came back. `undo` gives the whole answer, with those
    // that are lost.
    restore: async (turn: string) => (await hands.restore(turn)).restored,
    call: (tool: string, input: JsonRecord = {}, turn = 'chat:1') =>
      hands.run({ id: `t${++count}`, run: 'a_1', tool, input, turn }),
  }
}

test('a workspace path is read one way only', () => {
  // Gives either the parts or the message of the error, so that one table can hold both outcomes.
  const refusal = (path: unknown, windows = false) => {
    try {
      return workspaceParts(path, windows)
    } catch (error) {
      return (error as Error).message
    }
  }
  // The third value asks for the rules of Windows. Empty parts and single dots fall away, folders
  // of others are recognised in any case of letters, and `console` shows that a device name counts
  // only as a whole.
  const cases: [unknown, string[] | string, boolean?][] = [
    ['./a//b/./c/', ['a', 'b', 'c']],
    ['', []],
    ['/', []],
    [7, 'a path must be text'],
    ['/etc', '/etc is not relative to the workspace'],
    ['~notes.txt', '~notes.txt is not relative to the workspace'],
    ['a/../b', 'a/../b leaves the workspace'],
    ['a\\b', 'a\\b leaves the workspace'],
    ['Admin/page.tsx', "admin/ is the admin's own"],
    ['.LUMAQUILL/turns', ".lumaquill/ is Lumaquill's own"],
    ['C:x', 'C:x is not relative to the workspace', true],
    ['a/con.txt', 'a/con.txt: con.txt is a device name on Windows', true],
    ['COM¹', 'COM¹: COM¹ is a device name on Windows', true],
    ['report.', 'report.: a name on Windows cannot end in a dot or a space', true],
    ['a?', 'a?: a name on Windows cannot have < > : " | ? *', true],
    ['console', ['console'], true],
  ]
  // Rows without a third value fall back to false, so the result does not depend on the system the
  // tests run on.
  for (const [path, wanted, windows] of cases) expect(refusal(path, windows)).toEqual(wanted)
})

test('no link leads out of the workspace or into what is not the agent’s', async () => {
  const { call } = open()
  put('admin/page.tsx', 'own')
  put('a.txt', 'here')
  mkdirSync(join(dir, 'outside'))
  // Three ways out: a link to a folder outside, one into the admin's folder, and one to a place
  // that does not exist.
  symlinkSync(join(dir, 'outside'), join(root, 'out'))
  symlinkSync('admin', join(root, 'pages'))
  symlinkSync(join(dir, 'nowhere'), join(root, 'broken'))
  const errors = await Promise.all(
    ['out/x', 'pages/page.tsx', 'broken'].map(
      async path => (await call('write_file', { path, content: 'x' })).error,
    ),
  )
  expect(errors).toEqual([
    'out/x is outside the workspace',
    "admin/ is the admin's own",
    'broken goes through a broken link',
  ])
  // Writing through a broken link would create its target, here outside the workspace.
  expect(existsSync(join(dir, 'nowhere'))).toBe(false)
  rmSync(join(root, 'admin'), { recursive: true })
  symlinkSync('.', join(root, 'here')) // the way to own folders that are still to be made
  // The admin's folder is gone now and `here` is the workspace itself. The name must be checked
  // after following the link, or the tool would create the folder.
  expect((await call('write_file', { path: 'here/admin/page.tsx' })).error).toBe("admin/ is the admin's own")
  // Dots as name and group must not climb out: the new folder lies below `Effects`, and its name
  // does not begin with a dot.
  expect((await call('new_effect', { name: '..', group: '..' })).json).toMatchObject({
    folder: expect.stringMatching(/^Effects\/[^.]/),
  })
  expect((await call('trash', { path: '' })).error).toBe('the workspace itself cannot be changed')
  expect((await call('dance')).error).toBe('unknown tool dance')
  expect((await call('write_file', { path: 'b', content: '' }, 'Chat:1')).error).toBe('bad turn Chat:1')
})

describe('undo', () => {
  test('brings a turn back as it was, once', async () => {
    const { call, restore } = open()
    put('a/y', 'old')
    put('kept', 'kept')
    symlinkSync('a/y', join(root, 'link'))
    const before = tree()
    await call('write_file', { path: 'a/x', content: 'new' })
    await call('edit_file', { path: 'link', old: 'old', new: 'changed' }) // the file behind the link
    expect(textOf('a/y')).toBe('changed')
    await call('trash', { path: 'a' })
    // A file now stands where the folder was. Undo has to clear it away before the folder can
    // return.
    await call('write_file', { path: 'a', content: 'a file now' })
    await call('move', { from: 'kept', to: 'moved/kept' })
    // The five calls touch a/x, a/y, a, kept and moved/kept. `a` is touched twice, by the trash
    // and by the write, but counts as one place.
    expect(await restore('chat:1')).toHaveLength(5)
    const after = tree()
    expect(after.moved).toEqual({}) // folders made on the way stay
    delete after.moved
    expect(after).toEqual(before)
    // A turn that was undone has nothing left to bring back, so a second undo must not overwrite
    // later work.
    put('a/y', 'by hand')
    expect(await restore('chat:1')).toEqual([])
    expect(textOf('a/y')).toBe('by hand')
    // The same turn can be used again after an undo, and then starts from what is there now, `by
    // hand` and not `old`.
    await call('write_file', { path: 'a/y', content: 'tried again' })
    expect(await restore('chat:1')).toEqual(['a/y'])
    expect(textOf('a/y')).toBe('by hand')
  })

  test('loses no entry of tools that work side by side', async () => {
    const { call, restore } = open()
    const paths = Array.from({ length: 50 }, (_, index) => `f/${index}`)
    for (const path of paths) put(path, path)
    // All fifty calls note their file in the list of one turn at the same time. If one wrote the
    // list without knowing of another, fewer than fifty would come back.
    await Promise.all(paths.map(path => call('write_file', { path, content: 'x' })))
    expect(await restore('chat:1')).toHaveLength(50)
    // Each file holds its own path, so copies that were mixed up would show as well.
    expect(paths.map(textOf)).toEqual(paths)
  })

  test('never pours a copy into what a crash left, and keeps copies whose list was lost', async () => {
    const { call, restore } = open()
    const turn = join(root, '.lumaquill/turns/chat-1')
    put('folder/a', 'a')
    // A folder stands where the first copy of this turn would go. Were the trashed folder copied
    // into it, `leftover` would come back along with `a`.
    mkdirSync(join(turn, 'files/1'), { recursive: true })
    writeFileSync(join(turn, 'files/1/leftover'), '')
    await call('trash', { path: 'folder' })
    await restore('chat:1')
    expect(tree()).toEqual({ folder: { a: 'a' } })

    await call('write_file', { path: 'folder/a', content: 'b' }, 'chat:2')
    const second = join(root, '.lumaquill/turns/chat-2')
    // A list cut off in the middle, as a crash may leave it. The next change must start a new list
    // without overwriting the copies of the old one.
    writeFileSync(join(second, 'manifest.json'), '{"entr')
    await call('write_file', { path: 'folder/a', content: 'c' }, 'chat:2')
    const aside = readdirSync(second).find(name => name.startsWith('files-before'))!
    // The first copy of the turn still holds `a`, the text from before both writes, under the name
    // it was set aside with.
    expect(readFileSync(join(second, aside, '1'), 'utf8')).toBe('a')
  })

  test('throws nothing away when a copy is gone', async () => {
    const { call, restore } = open()
    put('a', 'old')
    await call('write_file', { path: 'a', content: 'new' })
    // The list still names the file but its copy is missing. Undo has to notice that before it
    // removes the new text, which would otherwise be lost as well.
    rmSync(join(root, '.lumaquill/turns/chat-1/files'), { recursive: true })
    await expect(restore('chat:1')).rejects.toThrow('the backup of "a" is gone')
    expect(textOf('a')).toBe('new')
  })

  test('finds its way where links and folders took each other’s places', async () => {
    const { call, restore } = open()
    const outside = join(dir, 'elsewhere')
    put('real/x', 'old')
    put('folder/in', 'in')
    put('film', 'film')
    symlinkSync('real', join(root, 'link'))
    const before = tree()
    await call('move', { from: 'link', to: 'other' })
    // `other` is the link under its new name, so both this command and the trash after it reach
    // `real/x`.
    await call('run_command', { command: 'echo new > x', cwd: 'other' }) // changes real/x
    await call('trash', { path: 'other/x' })
    // Each thing changes its kind: a folder becomes a file, a file becomes a link to where it was
    // moved, and a broken link appears.
    const command = `rm -r folder; echo file > folder; mv film ${outside}; ln -s ${outside} film; ln -s /no/where l`
    await call('run_command', { command })
    await restore('chat:1')
    expect(tree()).toEqual(before)
    // Undo must replace the link and not write through it, so the file outside stays as the
    // command left it.
    expect(readFileSync(outside, 'utf8')).toBe('film')
  })

  test('brings back files that are too large to copy, and names those that nobody can bring back', async () => {
    const { call, undo } = open()
    const films = ['deleted', 'renamed', 'replaced', 'changed']
    for (const name of films) {
      put(name, name)
      // Truncating to more than the length fills the file up with zeros, so 65 MiB are made
      // without writing them.
      truncateSync(join(root, name), 65 * 1024 * 1024)
    }
    // The longest name, `replaced`, has just eight letters. Behind shorter ones the zeros of the
    // filling are dropped.
    const startOf = (name: string) =>
      readFileSync(join(root, name)).subarray(0, 8).toString().replaceAll('\0', '')
    // Four fates for a large file: removed, renamed, replaced by another file, and overwritten in
    // place. `conv=notrunc` keeps its length, and only this last one overwrites the old bytes
    // themselves.
    const command = [
      ...['rm deleted', 'mv renamed other', 'echo new > new; mv new replaced'],
      'printf CHANGED | dd of=changed conv=notrunc status=none',
    ].join('; ')
    await call('run_command', { command })
    const { lost } = await undo('chat:1')
    // Disks that can share the storage of copies lose nothing.
    expect([[], ['changed']]).toContainEqual(lost)
    // The first three must come back on every disk. The fourth is either restored or named as
    // lost, and then still begins with what the command wrote.
    expect(films.map(startOf)).toEqual([...films.slice(0, 3), lost.length > 0 ? 'CHANGED' : 'changed'])
    expect(existsSync(join(root, 'other'))).toBe(false)
    expect((await undo('chat:1')).lost).toEqual(lost) // the answer may not have arrived
  })

  test('takes back what a command did to the admin’s pages', async () => {
    const { call, restore } = open()
    put('admin/p.tsx', 'page')
    const before = tree()
    // The file tools refuse this folder, but a command can reach it, so undo has to cover it: one
    // page removed and one made.
    await call('run_command', { command: 'rm admin/p.tsx; echo > admin/q.tsx' })
    expect(await restore('chat:1')).toHaveLength(2)
    expect(tree()).toEqual(before)
  })

  test('of an old turn is refused: its copies are gone', async () => {
    const { call, restore } = open()
    put('a', 'old')
    for (const turn of ['chat:1', 'chat:2']) await call('write_file', { path: 'a', content: turn }, turn)
    const turns = join(root, '.lumaquill/turns')
    // A list last changed in 1970 makes its turn an old one, while `chat:2` stays recent.
    utimesSync(join(turns, 'chat-1/manifest.json'), 0, 0)
    await clearOldTurns(root)
    // The list outlives the copies, so that undo can say what is gone where an empty answer would
    // look like success.
    expect(readdirSync(join(turns, 'chat-1'))).toEqual(['manifest.json'])
    await expect(restore('chat:1')).rejects.toThrow('the backup of "a" is gone')
    expect(await restore('chat:2')).toEqual(['a'])
  })

  test('fails when the list of what changed cannot be read', async () => {
    const { call, restore } = open()
    put('a', 'old')
    await call('write_file', { path: 'a', content: 'new' })
    // An unreadable list must not pass for an empty one, or undo would claim that there was
    // nothing to do.
    writeFileSync(join(root, '.lumaquill/turns/chat-1/manifest.json'), '{"entr')
    await expect(restore('chat:1')).rejects.toThrow('cannot be read')
  })
})

test('tools that change one place side by side do not undo each other’s work', async () => {
  const { call } = open()
  put('text', 'a b c')
  // Each edit reads the whole file and writes it back. Without taking turns, the last one would
  // write its own letter over the work of the others.
  await Promise.all(['a', 'b', 'c'].map(old => call('edit_file', { path: 'text', old, new: `${old}!` })))
  expect(textOf('text')).toBe('a! b! c!')
  put('one', '1')
  put('two', '2')
  const moves = await Promise.all(['one', 'two'].map(from => call('move', { from, to: 'three' })))
  // The second move finds the place taken only because it checks after the first has finished. Its
  // own file stays where it was.
  expect(moves.map(move => move.error)).toEqual([undefined, 'three already exists'])
  expect([textOf('two'), textOf('three')]).toEqual(['2', '1'])
})

test('a refused move leaves nothing behind, and a script can still be run after an edit', async () => {
  const { call } = open()
  put('folder/run.sh', 'echo a')
  chmodSync(join(root, 'folder/run.sh'), 0o755)
  const before = tree()
  expect((await call('move', { from: 'folder', to: 'folder/new/in' })).error).toBe(
    'folder/new/in lies in folder',
  )
  // Not even `folder/new` may be there, although a move makes the folders on the way to its
  // target.
  expect(tree()).toEqual(before)
  await call('edit_file', { path: 'folder/run.sh', old: 'a', new: 'b' })
  expect(statSync(join(root, 'folder/run.sh')).mode & 0o777).toBe(0o755)
})

test('edit_file replaces exact text and leaves every other byte alone', async () => {
  const { call } = open()
  const gbk = Buffer.from([0xc4, 0xe3, 0x20, 0x61, 0x20, 0xba, 0xc3]) // "你 a 好" in GBK
  put('gbk', gbk)
  // The three bytes of ` a ` become four, since é takes two in UTF-8. The GBK bytes on both sides
  // are no valid UTF-8 and would be spoiled by decoding the file.
  await call('edit_file', { path: 'gbk', old: ' a ', new: ' é ' })
  expect(readFileSync(join(root, 'gbk'))).toEqual(
    Buffer.concat([gbk.subarray(0, 2), Buffer.from(' é '), gbk.subarray(5)]),
  )
  put('crlf', 'one\r\ntwo\r\nend')
  // Line feeds in the request match the CRLF of the file, and the new text gets CRLF too. `$&`
  // must arrive as it is, which a plain `replace` would turn into the text found.
  await call('edit_file', { path: 'crlf', old: 'one\ntwo', new: '$&\n1' })
  expect(textOf('crlf')).toBe('$&\r\n1\r\nend')
  put('twice', 'a a')
  expect((await call('edit_file', { path: 'twice', old: 'a', new: 'b' })).error).toBe(
    'old was found 2 times in twice; give more of the text around it, or all: true',
  )
  expect((await call('edit_file', { path: 'twice', old: 'a', new: 'b', all: true })).text).toBe(
    'edited twice (2 places)',
  )
  expect((await call('edit_file', { path: 'twice', old: '', new: 'b' })).error).toBe('old is empty')
})

test('files are read whole, in lines, or as pictures, and listed without rubbish', async () => {
  const { call } = open()
  put('five', '1\n2\n3\n4\n5')
  put('a.PNG', Buffer.from([137, 0, 1]))
  // This zero is the 101st byte and is seen by the probe of 8192 bytes. The one in the next file
  // comes after 9000 others, so that file counts as text.
  put('binary', Buffer.concat([Buffer.alloc(100, 65), Buffer.alloc(1)]))
  put('late zero', Buffer.concat([Buffer.alloc(9000, 65), Buffer.alloc(1)]))
  expect((await call('read_file', { path: 'five', offset: 3, limit: 2 })).text).toBe('3\n4')
  expect((await call('read_file', { path: 'five', limit: '2' })).text).toBe('1\n2')
  expect((await call('read_file', { path: 'five', offset: 4 })).text).toBe('4\n5')
  expect((await call('read_file', { path: 'five', offset: 6, limit: 1 })).text).toBe('')
  // With up to 16 bytes a line this makes more than 4 MB, so it is read in several pieces and both
  // the count of lines and the characters have to survive the borders.
  put('long', Array.from({ length: 300_000 }, (_, index) => `第 ${index + 1} 行`).join('\r\n'))
  const far = await call('read_file', { path: 'long', offset: 250_000, limit: 2 })
  // Only the line feed that ends the last line is cut off. The carriage return before it belongs
  // to the text.
  expect(far.text).toBe('第 250000 行\r\n第 250001 行\r')
  expect((await call('read_file', { path: 'a.PNG' })).images).toEqual([
    { type: 'image/png', data: 'iQAB', label: 'a.PNG' },
  ])
  expect((await call('read_file', { path: 'binary' })).error).toBe('binary is a binary file')
  expect((await call('read_file', { path: 'late zero' })).ok).toBe(true)

  put('Effects/E/live/live.js')
  put('Effects/E/src/a.ts', 'abc')
  put('Effects/E/node_modules/x/y')
  // `up` leads back to `Effects`, which is being listed already. It is shown as a folder but not
  // entered, or the listing would not end.
  symlinkSync('..', join(root, 'Effects/E/up'))
  expect((await call('list_files', { path: 'Effects', recursive: true })).text?.split('\n')).toEqual([
    'Effects/E/',
    'Effects/E/live/',
    'Effects/E/src/',
    'Effects/E/src/a.ts 3',
    'Effects/E/up/',
  ])
  put('empty/node_modules/x')
  expect((await call('list_files', { path: 'empty' })).text).toBe('(empty)')
})

test('effects of one title that are made at once get folders of their own, each with its undo', async () => {
  const { call, restore } = open()
  const input = { name: 'Big: a/b', canvas: { width: 100.4, height: 200, fps: 25 } }
  const made = await Promise.all(['chat:1', 'chat:2'].map(turn => call('new_effect', input, turn)))
  const folders = made.map(({ json }) => (json as { folder: string }).folder)
  // The slash and the colon become spaces, hence the two in a row. Sorting changes `folders`
  // itself, so `folders[0]` below is the one without a number.
  expect(folders.sort()).toEqual(['Effects/Big  a b', 'Effects/Big  a b 2'])
  const copy = await call('copy', { from: folders[0], to: 'Effects/Copy' }, 'chat:3')
  const { id } = JSON.parse(textOf('Effects/Copy/effect.json')) as { id: string }
  expect((copy.json as { id: string }).id).toBe(id)
  expect(id).not.toBe((made[0]!.json as { id: string }).id)
  symlinkSync('Copy', join(root, 'Effects/link'))
  // Seen through the link, the target lies inside the source, although the two paths do not look
  // like it.
  const inItself = await call('copy', { from: 'Effects/Copy', to: 'Effects/link/src/in' }, 'chat:3')
  expect(inItself.error).toBe('Effects/link/src/in lies in Effects/Copy')
  rmSync(join(root, 'Effects/link'))
  await restore('chat:2')
  // Of three effects, undoing `chat:2` takes away the one it made. The other one and the copy made
  // in `chat:3` stay.
  expect(readdirSync(join(root, 'Effects'))).toHaveLength(2)
})

test('a build tells what is wrong and where, and notes pictures that never move', async () => {
  // The build below hands out this same array and succeeds once it is empty. The first text names
  // a place and has a message over two lines, the second has no place and must arrive whole.
  const errors = ['src/Effect.tsx:3:7 Expected ";"\n    let a b', 'no place']
  const { call } = open({
    build: async () => ({ ok: errors.length === 0, errors }),
    moves: async () => false,
  })
  put('Effects/E/effect.json', '{}')
  // A picture part with a file is what makes the still test apply. Without it the answer to the
  // build would have no `still`.
  put('Effects/E/template.json', '{"parts": {"picture": {"styles": {"file": "a.png"}}}}')
  expect((await call('build', { effect: 'Effects/E' })).json).toMatchObject({
    ok: false,
    errors: [
      { file: 'src/Effect.tsx', line: 3, column: 7, message: 'Expected ";"\n    let a b' },
      { file: '', line: 0, column: 0, message: 'no place' },
    ],
  })
  errors.length = 0
  expect(await call('build', { effect: 'Effects/E' })).toMatchObject({
    json: { ok: true, still: true },
    changes: [{ path: 'Effects/E/template.json', change: 'modified' }],
  })
  expect(JSON.parse(textOf('Effects/E/template.json')).still).toBe(true)
  expect((await call('build', { effect: 'Effects' })).error).toBe('Effects is not an effect folder')
  expect((await call('sheet', {})).error).toBe('sheet is not available here')
})

test('what a study wrote before it failed is told, and can be undone', async () => {
  const { call, restore } = open({
    // Writes first and fails afterwards, as a study that is stopped midway would.
    async video(_tool, _task, { effect }) {
      writeFileSync(join(effect!, 'template.json'), '{}')
      throw new Error('took longer than 8 minutes')
    },
  })
  put('Effects/A/effect.json', '{}')
  put('Video/project.json', '{}')
  expect(await call('study', { effect: 'Effects/A', project: 'Video' })).toEqual({
    ok: false,
    error: 'took longer than 8 minutes',
    changes: [{ path: 'Effects/A/template.json', change: 'created' }],
  })
  // The turn also keeps the other files that a study may write, so the list is only asked to
  // contain this one.
  expect(await restore('chat:1')).toContain('Effects/A/template.json')
})

test('a project that is renamed while an agent works on it is still found under its old name', async () => {
  const folders: Record<string, string> = {}
  const { call } = open({
    folderOf: id => folders[id] ?? null,
    video: async (_tool, _task, { project }) => ({ ok: true, text: project! }),
  })
  put('Plumcast/Trip/project.json', JSON.stringify({ lumaquill: 1, id: 'p_trip', hub: 'get' }))
  // This first look is what ties the old path to the id. Without it the call after the renaming
  // would fail like `Plumcast/Else`.
  expect((await call('frame', { project: 'Plumcast/Trip' })).text).toBe(join(root, 'Plumcast/Trip'))
  folders.p_trip = join(root, 'Plumcast/Holiday')
  renameSync(join(root, 'Plumcast/Trip'), folders.p_trip)
  expect((await call('frame', { project: 'Plumcast/Trip' })).text).toBe(folders.p_trip)
  expect((await call('frame', { project: 'Plumcast/Else' })).error).toBe(
    'Plumcast/Else is not a project folder',
  )
})

describe('run_command', () => {
  test('reports what changed, and undo brings it back', async () => {
    const { call, restore } = open()
    put('w/a', 'a')
    put('w/b', 'b')
    put('w/live/x', '')
    const before = tree()
    const command = 'echo 总图; echo new > c; echo more >> a; rm b; touch live/y; exit 3'
    const answer = await call('run_command', { command, cwd: 'w' })
    // A command that ends with 3 still gives an answer with `ok: true`. The exit code tells how it
    // went.
    expect(answer).toMatchObject({ ok: true, json: { exitCode: 3, output: '总图\n', cwd: 'w' } })
    // `live/y` is missing here although the command made it, since what lies in `live` is not
    // compared.
    expect(answer.changes?.sort((a, b) => a.path.localeCompare(b.path))).toEqual([
      { path: 'w/a', change: 'modified' },
      { path: 'w/b', change: 'trashed' },
      { path: 'w/c', change: 'created' },
    ])
    expect(
      readdirSync(join(root, '.lumaquill/turns/chat-1')).filter(name => name.startsWith('stage')),
    ).toEqual([])
    await restore('chat:1')
    // For the same reason undo leaves this file, and it has to go by hand before the trees can be
    // equal.
    rmSync(join(root, 'w/live/y'))
    expect(tree()).toEqual(before)
  })

  test('is ended with everything it started, and keeps the end of its output', async () => {
    const { call } = open()
    // The loop in the background writes the time every 20 ms, and `sleep 60` keeps the command
    // itself from ending.
    const beating = 'echo begun; (while :; do date +%N > beat; sleep 0.02; done) & sleep 60'
    // Only these two are faked, so the timeout can be set off at once while `setImmediate` goes on
    // working for the wait below.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const killing = call('run_command', { command: beating, timeout: 1 })
    while (!existsSync(join(root, 'beat'))) await new Promise(setImmediate)
    vi.advanceTimersByTime(1000)
    vi.useRealTimers()
    const killed = await killing
    expect(killed.json).toMatchObject({ exitCode: null, output: 'begun\n\n[killed after 1 s]' })
    const last = textOf('beat')
    // 200 ms would be enough for about ten more beats. If the file stays the same, the loop in the
    // background has ended too and not just the shell.
    await new Promise(resolve => setTimeout(resolve, 200))
    expect(textOf('beat')).toBe(last)

    const long = await call('run_command', {
      command: 'for i in {1..9000}; do printf 总图总图总图; done; printf end',
    })
    const text = (long.json as { output: string }).output
    expect(text).toHaveLength(30_000)
    expect(text).toMatch(/^[总图]+end$/)
  })

  test('asks the member, and needs the right to run', async () => {
    const asked: string[] = []
    // `push` gives the new length, so the first question is refused (1 > 1) and later ones are
    // allowed.
    const ask: HandsMachine['ask'] = async (_task, command, cwd) => asked.push(`${command} in ${cwd}`) > 1
    const { call } = open({ askFirst: () => true, ask })
    put('w/a')
    const input = { command: 'rm a', cwd: 'w' }
    expect((await call('run_command', input)).error).toBe('the member refused to run this command')
    expect(existsSync(join(root, 'w/a'))).toBe(true)
    expect((await call('run_command', input)).ok).toBe(true)
    expect(asked).toEqual(['rm a in w', 'rm a in w'])
    const other = open({ canRunCommands: async () => false, askFirst: () => true, ask })
    expect((await other.call('run_command', input)).error).toBe(
      'run_command is not available for this member',
    )
    // Still two: whoever lacks the right is turned away before the member is asked.
    expect(asked).toHaveLength(2)
    expect((await call('run_command', { command: ' ' })).error).toBe('no command')
    expect((await call('run_command', { command: 'ls', cwd: 'nowhere' })).error).toBe(
      'nowhere is not a folder',
    )
  })
})
