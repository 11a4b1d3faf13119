/*
 * Runs the project file functions against real folders in the temporary directory, so that links,
 * inodes, dates and overlapping writes behave as they do on disk. Most tests build a project with
 * `project()`, put it into an awkward state, call one or two functions and then read the disk
 * back, because an answer alone would not show a stray or damaged file. The listings compared with
 * `readdirSync` also catch leftover part files. No state is shared: each project has a home of its
 * own, removed when its test ends.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SYSTEM } from '../../../shared/node/platform'
import {
  addFiles,
  changeable,
  duplicateFile,
  inside,
  listFiles,
  mediaFile,
  openable,
  readDoc,
  readTextFile,
  renameFile,
  tidyProject,
  writeDoc,
  writeTextFile,
} from './projectFiles'

/**
 * The project lies one level down in `home`, which leaves room beside it for files that must stay
 * out of reach. Its folder name matters: the document expected throughout is `Clip.md`. Files
 * passed in are spread last, so they can replace the two default ones.
 */
function project(files: Record<string, string> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'files-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const dir = join(home, 'Clip')
  for (const [path, text] of Object.entries({ 'project.json': '{}', 'source/a.mp4': 'video', ...files })) {
    // `join` resolves the `..`, which leaves the folder of the file: `sub/b` makes `sub`.
    // `writeFileSync` would fail without it.
    mkdirSync(join(dir, path, '..'), { recursive: true })
    writeFileSync(join(dir, path), text)
  }
  return { home, dir }
}

test.each(['../x', '/etc/passwd', 'a//b', '.git/x', 'a\\b', 'a/..', '', 'out/secret', 'a\0', null])(
  'the guard refuses %j',
  path => {
    // These files exist, so `a//b` and `.git/x` are refused for their form and not because nothing
    // is there.
    const { home, dir } = project({ 'a/b': '', '.git/x': '' })
    mkdirSync(join(home, 'elsewhere'))
    writeFileSync(join(home, 'elsewhere/secret'), '')
    symlinkSync(join(home, 'elsewhere'), join(dir, 'out'))
    expect(inside(dir, path)).toBeNull()
    // A guard that refused everything would pass the line above, so a good path must still get
    // through.
    expect(inside(dir, 'a/b')).toBe(join(dir, 'a/b'))
  },
)

test('a link in place of the document is never written through', async () => {
  const { home, dir } = project()
  // The link first points at nothing: a write that followed it would create `outside.md`. Later
  // the target exists, and a read that followed the link would answer `secret`.
  symlinkSync(join(home, 'outside.md'), join(dir, 'Clip.md'))
  expect(await writeDoc(dir, 'text')).toBe(false)
  expect(existsSync(join(home, 'outside.md'))).toBe(false)
  writeFileSync(join(home, 'outside.md'), 'secret')
  expect(await readTextFile(dir, 'Clip.md')).toBeNull()
  expect(await writeTextFile(dir, 'Clip.md', 'text')).toBe(false)
  expect(readFileSync(join(home, 'outside.md'), 'utf8')).toBe('secret')
})

test('the document is made with its first letter, and an unchanged text is not written', async () => {
  const { dir } = project()
  expect(await readDoc(dir)).toBe('')
  expect(await writeDoc(dir, '')).toBe(true)
  expect(await readdirSync(dir)).toEqual(['project.json', 'source'])
  expect(await writeDoc(dir, 'a longer text')).toBe(true)
  // `utimesSync` takes seconds and `mtimeMs` gives milliseconds, hence 5 and 5000. A second write
  // of the same text would move the date to now.
  utimesSync(join(dir, 'Clip.md'), 5, 5)
  expect(await writeDoc(dir, 'a longer text')).toBe(true)
  expect(statSync(join(dir, 'Clip.md')).mtimeMs).toBe(5000)
  // Shorter than the text before it, three bytes after thirteen, so a rest that was not cut off
  // would show.
  expect(await writeDoc(dir, '短')).toBe(true)
  expect(await readDoc(dir)).toBe('短')
  // Only the document may come into being by a save: `writeTextFile` refuses a path where no file
  // is yet, as well as the locked `project.json`.
  expect(await writeTextFile(dir, 'project.json', 'x')).toBe(false)
  expect(await writeTextFile(dir, 'new.md', 'x')).toBe(false)
})

test('a note keeps its mark and the date of its making, and one in another encoding is left alone', async () => {
  const { dir } = project({ 'Clip.md': '\uFEFFnote', 'sub/old.md': '' })
  const { ino, birthtimeMs } = statSync(join(dir, 'Clip.md'))
  expect(await readDoc(dir)).toBe('note')
  expect(await writeDoc(dir, 'note!')).toBe(true)
  expect(readFileSync(join(dir, 'Clip.md'), 'utf8')).toBe('\uFEFFnote!')
  // The same inode means that the note was written in place. A new file renamed over it would have
  // another inode and lose the date.
  expect(statSync(join(dir, 'Clip.md'))).toMatchObject({ ino, birthtimeMs })

  // Not valid UTF-8: 0xc4 must be followed by a continuation byte, and 0xe3 is none. Read
  // leniently, the bytes would turn into replacement characters, and the next save would destroy
  // the note.
  const gb18030 = Buffer.from([0xc4, 0xe3, 0xba, 0xc3]) // 你好
  writeFileSync(join(dir, 'sub/old.md'), gb18030)
  expect(await readTextFile(dir, 'sub/old.md')).toBeNull()
  expect(await writeTextFile(dir, 'sub/old.md', 'x')).toBe(false)
  expect(readFileSync(join(dir, 'sub/old.md'))).toEqual(gb18030)
})

test('saves that overlap end with the last text, and nothing stays beside the note', async () => {
  const { dir } = project({ 'Clip.md': '' })
  // Lengths fall from 20000 to 1000, so an earlier save that ends late, or a tail left standing,
  // makes the result differ from the last text.
  const texts = Array.from({ length: 20 }, (_, index) => 'x'.repeat(1000 * (20 - index)))
  await Promise.all(texts.map(text => writeDoc(dir, text)))
  expect(readFileSync(join(dir, 'Clip.md'), 'utf8')).toBe(texts.at(-1))
  expect(readdirSync(dir)).toEqual(['Clip.md', 'project.json', 'source'])
})

test('what another program writes right after a save keeps its length', async () => {
  const { dir } = project({ 'Clip.md': 'old' })
  const note = join(dir, 'Clip.md')
  const saving = writeDoc(dir, 'a longer text')
  const isSeen = () => readFileSync(note, 'utf8') === 'a longer text'
  while (!isSeen()) {
    // Gives the save one turn to start its next step. The busy loop then holds the thread for up
    // to 20 ms, so the new text is seen before the save can react to its own write. Were it to set
    // the length to 13 afterwards, the six bytes of `theirs` would be padded with zeros.
    await new Promise(setImmediate)
    for (const endMs = performance.now() + 20; !isSeen() && performance.now() < endMs; ); // the save cannot go on meanwhile
  }
  writeFileSync(note, 'theirs')
  await saving
  expect(await readDoc(dir)).toBe('theirs')
})

// The old text has 17 bytes and the new one 3. Cutting first leaves `the`; writing first leaves
// `new` followed by the old tail. `newer` also begins with the new text, but its tail is not the
// old one, so it must stay.
test.each([
  { state: 'was not begun', now: 'the long old text', after: 'new' },
  { state: 'had cut off the rest, and not written', now: 'the', after: 'new' },
  { state: 'had written, and not cut off the rest', now: 'new long old text', after: 'new' },
  { state: 'was done', now: 'new', after: 'new' },
  { state: 'was followed by another program’s', now: 'newer', after: 'newer' },
])('a save that a crash ended is finished when it $state', async ({ now, after }) => {
  const { dir } = project({ 'sub/a.md': now })
  const [was, will] = ['the long old text', 'new'].map(text => Buffer.from(text).toString('base64'))
  // The record holds both texts, which lets `tidyProject` tell a half-done save from a later
  // change. It has to be gone afterwards, too.
  writeFileSync(join(dir, '.note.part'), JSON.stringify({ path: 'sub/a.md', was, will }))
  await tidyProject(dir)
  expect(readFileSync(join(dir, 'sub/a.md'), 'utf8')).toBe(after)
  expect(readdirSync(dir)).toEqual(['project.json', 'source', 'sub'])
})

test('a file has its name only once it is whole, and what a crash left goes', async () => {
  const { home, dir } = project({ 'sub/b': '' })
  writeFileSync(join(home, 'film.mov'), Buffer.alloc(50_000_000))
  const left = join(dir, '.01234567-89ab-cdef-0123-456789abcdef.part')
  mkdirSync(left)
  let isDone = false
  const adding = addFiles(dir, 'sub', [join(home, 'film.mov')]).finally(() => (isDone = true))
  await tidyProject(dir) // takes nothing from the copy under way
  while (!isDone) {
    // While the name is missing this is undefined, so the two allowed values are no file and the
    // full size.
    const bytes = statSync(join(dir, 'sub/film.mov'), { throwIfNoEntry: false })?.size
    expect([undefined, 50_000_000]).toContain(bytes)
    await new Promise(setImmediate)
  }
  expect(await adding).toEqual([])
  await vi.waitFor(() => expect(readdirSync(dir)).toEqual(['project.json', 'source', 'sub']))
})

test('the listing shows the unwritten document and what may not be changed', () => {
  const { dir } = project({ 'notes/a.txt': 'abc', '.hidden': '' })
  // A listing that followed this link would walk the whole file system.
  symlinkSync('/', join(dir, 'link'))
  const { entries, ...rest } = listFiles(dir)
  expect(rest).toEqual({
    name: 'Clip',
    doc: 'Clip.md',
    locked: expect.arrayContaining(['project.json', 'source', 'source/a.mp4', 'Clip.md']),
  })
  expect(entries.map(entry => entry.name).sort()).toEqual(['Clip.md', 'notes', 'project.json', 'source'])
  // Nothing is on disk under this name yet; the entry is added at the end with size 0. Once `a.md`
  // exists, that becomes the document.
  expect(entries.at(-1)).toEqual({ name: 'Clip.md', path: 'Clip.md', isDirectory: false, size: 0 })
  const notes = entries.find(entry => entry.name === 'notes')
  expect(notes).toMatchObject({ isDirectory: true, children: [{ path: 'notes/a.txt', size: 3 }] })
  writeFileSync(join(dir, 'a.md'), '')
  expect(listFiles(dir).doc).toBe('a.md')
})

test('what the application keeps cannot be changed, not even through a link', () => {
  const { dir } = project({ 'notes/project.json': '' })
  // Gives the locked video a second path, `media/a.mp4`, whose text alone does not reveal it. The
  // nested `project.json` shows the reverse: the name is locked only at the top.
  symlinkSync('source', join(dir, 'media'))
  for (const path of ['project.json', 'source', 'source/a.mp4', 'media/a.mp4']) {
    expect(changeable(dir, path)).toBeNull()
  }
  expect(changeable(dir, 'notes/project.json')).not.toBeNull()
  expect(renameFile(dir, 'project.json', 'x')).toBe('failed')
})

test('files are added beside what is there, and never without end', async () => {
  const { home, dir } = project({ 'a.png': '1', 'sub/b': '' })
  writeFileSync(join(home, 'a.png'), '2')
  writeFileSync(join(home, '.env'), '')
  // The answer lists what could not be added. The same file given twice gets two names, `a 2.png`
  // and then `a 3.png`, since `a.png` is taken.
  expect(await addFiles(dir, '', [join(home, 'a.png'), join(home, 'a.png'), join(home, 'none')])).toEqual([
    'none',
  ])
  expect(readFileSync(join(dir, 'a.png'), 'utf8')).toBe('1')
  expect(readFileSync(join(dir, 'a 3.png'), 'utf8')).toBe('2')
  // `sub` lies inside both `dir` and `home`, so copying either into it would copy the copy again
  // and again.
  expect(await addFiles(dir, 'sub', [dir, home, join(home, '.env')])).toHaveLength(3)
  expect(await addFiles(dir, '', [join(dir, 'sub')])).toEqual([])
  expect(readdirSync(join(dir, 'sub 2'))).toEqual(['b'])
  expect(await duplicateFile(dir, 'a.png', 'a.png')).toBe(true)
  expect(readFileSync(join(dir, 'a 4.png'), 'utf8')).toBe('1')
})

test('renaming never takes the place of another file', () => {
  const { dir } = project({ 'Clip.md': '', 'notes.md': 'mine', 'other.md': 'other' })
  expect(renameFile(dir, 'notes.md', 'other.md')).toBe('taken')
  expect(renameFile(dir, 'notes.md', '../out.md')).toBe('failed')
  // Elsewhere the file system usually takes both spellings for one file, and this write would
  // overwrite `notes.md` itself.
  if (SYSTEM === 'linux') {
    writeFileSync(join(dir, 'Notes.md'), 'another')
    expect(renameFile(dir, 'notes.md', 'Notes.md')).toBe('taken')
    expect(readFileSync(join(dir, 'Notes.md'), 'utf8')).toBe('another')
    rmSync(join(dir, 'Notes.md'))
  }
  // A change of case alone must work even where the new name already seems to exist, being the
  // same file.
  expect(renameFile(dir, 'notes.md', 'Notes.md')).toBe('ok')
})

test('programs are never opened, whatever the link to them is called', () => {
  // Windows ignores a trailing dot and space, so `run.EXE. ` would still run there. `plain` has no
  // ending to judge by and is refused as well.
  const { dir } = project({ 'run.command': '', 'a.txt': '', 'run.EXE. ': '', plain: '' })
  symlinkSync(join(dir, 'run.command'), join(dir, 'notes.txt'))
  const opened = ['run.command', 'notes.txt', 'run.EXE. ', 'plain', 'a.txt', 'source'].filter(name =>
    openable(join(dir, name)),
  )
  expect(opened).toEqual(['a.txt', 'source'])
  // The file holds only the word `video`, so its type cannot come from its content.
  expect(mediaFile(dir, 'source/a.mp4')?.type).toBe('video/mp4')
  expect(mediaFile(dir, 'a.txt')).toBeNull()
})
