/*
 * Runs one export to its end and then lays out by hand what a crash would leave, to see what the
 * next start removes.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { clearLeftParts, exportedFile } from './leftParts'

test('half an export is removed by the next start, and nothing else', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'left-'))
  const [film, other, notes] = ['a.mov', 'b.mov.part', 'unfinished.json'].map(name => join(dir, name))
  // This also sets where the list is kept: before it, an export is noted nowhere.
  await clearLeftParts(dir)
  let noted = ''
  await exportedFile(film!, async part => {
    writeFileSync(part, 'half')
    noted = readFileSync(notes!, 'utf8')
  })
  expect([JSON.parse(noted), JSON.parse(readFileSync(notes!, 'utf8'))]).toEqual([[`${film}.part`], []])

  for (const file of [`${film}.part`, other!]) writeFileSync(file, 'half')
  // The list names the finished film too, but only texts with an unfinished file's ending count.
  writeFileSync(notes!, JSON.stringify([`${film}.part`, film, 7])) // as a crash amid the export leaves it
  await clearLeftParts(dir)
  expect([`${film}.part`, film!, other!].map(existsSync)).toEqual([false, true, true])
  rmSync(dir, { recursive: true })
})
