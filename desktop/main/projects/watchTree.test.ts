/*
 * Runs watchTree on a real temporary folder, gathering the names it tells and waiting for each
 * expected path.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { watchTree } from './watchTree'

test('changes are told at any depth, in new and renamed folders too', async () => {
  const root = mkdtempSync(join(tmpdir(), 'watch-'))
  mkdirSync(join(root, 'a/b'), { recursive: true })
  const names = new Set<string | null>()
  const watcher = watchTree(
    root,
    name => names.add(name),
    () => {},
  )
  onTestFinished(() => {
    watcher.close()
    rmSync(root, { recursive: true })
  })
  const heard = (path: string, act: () => void) =>
    vi.waitFor(() => {
      // Repeated on every try, since on Linux a folder's watch may start only after the first
      // write.
      act()
      expect(names).toContain(path)
    })
  await heard(join('a', 'b', 'file'), () => writeFileSync(join(root, 'a/b/file'), 'x'))
  mkdirSync(join(root, 'new/deep'), { recursive: true })
  writeFileSync(join(root, 'new/deep/first'), '')
  // Writes nothing more, so a file made before its folder was watched must still be told.
  await heard(join('new', 'deep', 'first'), () => {})
  renameSync(join(root, 'new'), join(root, 'a/moved'))
  // Must come under the new path, not as new/deep/later.
  await heard(join('a', 'moved', 'deep', 'later'), () => writeFileSync(join(root, 'a/moved/deep/later'), 'x'))
})
