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
import { expect, onTestFinished, test } from 'vitest'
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
  writeDoc,
  writeTextFile,
} from './projectFiles'

function project(files: Record<string, string> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'files-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const dir = join(home, 'Clip')
  for (const [path, text] of Object.entries({ 'project.json': '{}', 'source/a.mp4': 'video', ...files })) {
    mkdirSync(join(dir, path, '..'), { recursive: true })
    writeFileSync(join(dir, path), text)
  }
  return { home, dir }
}

test.each(['../x', '/etc/passwd', 'a//b', '.git/x', 'a\\b', 'a/..', '', 'out/secret', 'a\0', null])(
  'the guard refuses %j',
  path => {
    const { home, dir } = project({ 'a/b': '', '.git/x': '' })
    mkdirSync(join(home, 'elsewhere'))
    writeFileSync(join(home, 'elsewhere/secret'), '')
    symlinkSync(join(home, 'elsewhere'), join(dir, 'out'))
    expect(inside(dir, path)).toBeNull()
    expect(inside(dir, 'a/b')).toBe(join(dir, 'a/b'))
  },
)

test('a link in place of the document is never written through', () => {
  const { home, dir } = project()
  symlinkSync(join(home, 'outside.md'), join(dir, 'Clip.md'))
  expect(writeDoc(dir, 'text')).toBe(false)
  expect(existsSync(join(home, 'outside.md'))).toBe(false)
  writeFileSync(join(home, 'outside.md'), 'secret')
  expect(readTextFile(dir, 'Clip.md')).toBeNull()
  expect(writeTextFile(dir, 'Clip.md', 'text')).toBe(false)
  expect(readFileSync(join(home, 'outside.md'), 'utf8')).toBe('secret')
})

test('the document is made with its first letter, and an unchanged text is not written', () => {
  const { dir } = project()
  expect(readDoc(dir)).toBe('')
  expect(writeDoc(dir, '')).toBe(true)
  expect(readdirSync(dir)).toEqual(['project.json', 'source'])
  expect(writeDoc(dir, 'a longer text')).toBe(true)
  utimesSync(join(dir, 'Clip.md'), 5, 5)
  expect(writeDoc(dir, 'a longer text')).toBe(true)
  expect(statSync(join(dir, 'Clip.md')).mtimeMs).toBe(5000)
  expect(writeDoc(dir, '短')).toBe(true)
  expect(readDoc(dir)).toBe('短')
  expect(writeTextFile(dir, 'project.json', 'x')).toBe(false)
  expect(writeTextFile(dir, 'new.md', 'x')).toBe(false)
})

test.each([
  { encoding: 'UTF-16', text: '你好', bytes: Buffer.from('\uFEFF你好', 'utf16le') },
  { encoding: 'GB18030', text: '你好', bytes: Buffer.from([0xc4, 0xe3, 0xba, 0xc3]) },
  { encoding: 'Latin-1', text: 'café\n', bytes: Buffer.from('café\n', 'latin1') },
])('a note in $encoding keeps its letters', ({ text, bytes }) => {
  const { dir } = project()
  writeFileSync(join(dir, 'Clip.md'), bytes)
  expect(readDoc(dir)).toBe(text)
  expect(writeDoc(dir, text)).toBe(true)
  expect(readFileSync(join(dir, 'Clip.md'))).toEqual(bytes)
  expect(writeDoc(dir, `${text}!`)).toBe(true)
  expect(readDoc(dir)).toBe(`${text}!`)
})

test('the listing shows the unwritten document and what may not be changed', () => {
  const { dir } = project({ 'notes/a.txt': 'abc', '.hidden': '' })
  symlinkSync('/', join(dir, 'link'))
  const { entries, ...rest } = listFiles(dir)
  expect(rest).toEqual({
    name: 'Clip',
    doc: 'Clip.md',
    locked: expect.arrayContaining(['project.json', 'source', 'source/a.mp4', 'Clip.md']),
  })
  expect(entries.map(entry => entry.name).sort()).toEqual(['Clip.md', 'notes', 'project.json', 'source'])
  expect(entries.at(-1)).toEqual({ name: 'Clip.md', path: 'Clip.md', isDirectory: false, size: 0 })
  const notes = entries.find(entry => entry.name === 'notes')
  expect(notes).toMatchObject({ isDirectory: true, children: [{ path: 'notes/a.txt', size: 3 }] })
  writeFileSync(join(dir, 'a.md'), '')
  expect(listFiles(dir).doc).toBe('a.md')
})

test('what the application keeps cannot be changed, not even through a link', () => {
  const { dir } = project({ 'notes/project.json': '' })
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
  expect(await addFiles(dir, '', [join(home, 'a.png'), join(home, 'a.png'), join(home, 'none')])).toEqual([
    'none',
  ])
  expect(readFileSync(join(dir, 'a.png'), 'utf8')).toBe('1')
  expect(readFileSync(join(dir, 'a 3.png'), 'utf8')).toBe('2')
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
  if (SYSTEM === 'linux') {
    writeFileSync(join(dir, 'Notes.md'), 'another')
    expect(renameFile(dir, 'notes.md', 'Notes.md')).toBe('taken')
    expect(readFileSync(join(dir, 'Notes.md'), 'utf8')).toBe('another')
    rmSync(join(dir, 'Notes.md'))
  }
  expect(renameFile(dir, 'notes.md', 'Notes.md')).toBe('ok')
})

test('programs are never opened, whatever the link to them is called', () => {
  const { dir } = project({ 'run.command': '', 'a.txt': '', 'run.EXE. ': '', plain: '' })
  symlinkSync(join(dir, 'run.command'), join(dir, 'notes.txt'))
  const opened = ['run.command', 'notes.txt', 'run.EXE. ', 'plain', 'a.txt', 'source'].filter(name =>
    openable(join(dir, name)),
  )
  expect(opened).toEqual(['a.txt', 'source'])
  expect(mediaFile(dir, 'source/a.mp4')?.type).toBe('video/mp4')
  expect(mediaFile(dir, 'a.txt')).toBeNull()
})
