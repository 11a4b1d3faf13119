/*
 * Checks that digests of large files are remembered, within a run and across starts, and that
 * films can be read ahead of the first question. Files are given chosen modification times, since
 * a new time is what makes them count as changed. Each test works in a temporary folder of its
 * own.
 */
import { createHash } from 'node:crypto'
import { mkdtempSync, renameSync, rmSync, statSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'

test('a large file is read once, also by later starts, until it changes', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'digests-'))
  const [font, moved, memory] = ['font.otf', 'moved.otf', 'digests.json'].map(name => join(dir, name))
  const start = async () => {
    // Drops the loaded module with its state, so that the new import knows only what `keepDigests`
    // brings back from `digests.json`.
    vi.resetModules()
    const { digestOf, keepDigests } = await import('./fileDigests')
    return { digestOf, end: keepDigests(memory!) }
  }
  const fill = (letter: string, seconds: number) => {
    writeFileSync(font!, letter.repeat(2_500_000))
    utimesSync(font!, seconds, seconds)
  }
  const digest = (letter: string) => createHash('sha256').update(letter.repeat(2_500_000)).digest('hex')

  fill('a', 1000)
  const first = await start()
  expect(first.digestOf(font!)).toBe(digest('a'))
  first.end()
  // Nobody changes bytes and puts the time back: here it shows that they are not read again.
  fill('b', 1000)
  // The digest of `a` is still found after the rename, so it does not hang on the path.
  renameSync(font!, moved!)
  const second = await start()
  expect(second.digestOf(moved!)).toBe(digest('a'))
  // The bytes have been `b` since before the second start; only the new time gets them read.
  utimesSync(moved!, 2000, 2000)
  expect(second.digestOf(moved!)).toBe(digest('b'))
  second.end()
  rmSync(dir, { recursive: true })
})

test('a film is read ahead once, also when it cannot be read', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'digests-'))
  const film = join(dir, 'film.mp4')
  const { digestOf, isUnreadFilm, readAhead } = await import('./fileDigests')
  const bytes = 33 * 1024 * 1024
  const fill = () => {
    writeFileSync(film, '')
    // Growing an empty file fills it with zeros, which is why the digest below is that of a zeroed
    // buffer.
    truncateSync(film, bytes)
    return statSync(film)
  }
  const stats = fill()
  expect(isUnreadFilm(stats)).toBe(true)
  await readAhead(film, stats)
  expect(isUnreadFilm(stats)).toBe(false)
  expect(digestOf(film)).toBe(createHash('sha256').update(Buffer.alloc(bytes)).digest('hex'))

  utimesSync(film, 1000, 1000)
  const closed = statSync(film)
  expect(isUnreadFilm(closed)).toBe(true)
  // The path is missing while the stats are the real film's. The failed attempt still marks it as
  // read, so it is not tried over and over.
  await expect(readAhead(join(dir, 'gone'), closed)).rejects.toThrow()
  expect(isUnreadFilm(closed)).toBe(false)
  rmSync(dir, { recursive: true })
})
