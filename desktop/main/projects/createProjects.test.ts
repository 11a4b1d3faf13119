import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { SYSTEM } from '../../../shared/node/platform'
import { createPlanFile, finishMove } from './movePlan'
import { moveContents, rootsRelation } from './moveRoot'
import { readDoc } from './projectFiles'
import { testProjects } from './testProjects'

/**
 * Creates missing parent folders first, so a test can name a deep path without preparing it.
 */
const write = (file: string, text = 'x') => {
  mkdirSync(join(file, '..'), { recursive: true })
  writeFileSync(file, text)
}

// Each refused name breaks one rule: a separator, a dot at the end, a dot at the start, or 121
// characters where 120 are allowed.
test.each([
  { name: ' Trip ', answer: 'ok' },
  { name: 'clip', answer: 'ok' }, // letter case alone
  { name: 'Other', answer: 'taken' },
  ...(SYSTEM === 'linux' ? [{ name: 'CLIP', answer: 'taken' }] : []), // another folder there
  { name: 'a/b', answer: 'failed' },
  { name: 'a.', answer: 'failed' },
  { name: '.a', answer: 'failed' },
  { name: 'x'.repeat(121), answer: 'failed' },
])('renaming a project to "$name": $answer', async ({ name, answer }) => {
  const { root, server, start, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  write(join(putFolder('Plumcast/Clip', id), 'Clip.md'), 'the document')
  // A second .md file beside the document: after the rename readDoc must still return "the
  // document" and not this one's "x".
  write(join(root, 'Plumcast/Clip/Another.md'))
  write(join(root, 'Plumcast', 'Other', 'keep'))
  if (SYSTEM === 'linux') write(join(root, 'Plumcast', 'CLIP', 'keep'))
  const projects = start()
  await projects.reconcile()
  expect(await projects.renameProject(id, name)).toBe(answer)
  // Where letter case does not count, CLIP leads to the project's own folder, which holds no
  // "keep".
  expect(existsSync(join(root, 'Plumcast', 'CLIP', 'keep'))).toBe(SYSTEM === 'linux')
  const now = answer === 'ok' ? name.trim() : 'Clip'
  expect(await readDoc(join(root, 'Plumcast', now))).toBe('the document')
  await projects.reconcile()
  expect(server.projects.get(id)?.name).toBe(now)
})

test('a project is renamed at once while a pass waits for the server', async () => {
  const { root, server, start, putFolder } = testProjects()
  const [first, clip] = [server.add({ name: 'A' }), server.add({ name: 'Clip' })]
  putFolder('Plumcast/A', first.id, { step: 1 })
  putFolder('Plumcast/Clip', clip.id, { step: 1 })
  const projects = start()
  await projects.reconcile()
  // A changed result gives the next pass something to PUT, and that request then hangs until
  // answer() is called.
  putFolder('Plumcast/A', first.id, { step: 2 })
  let answer = () => {}
  server.answerInstead(method =>
    method === 'PUT' ? new Promise<void>(resolve => (answer = resolve)) : undefined,
  )
  const pass = projects.reconcile()
  await vi.waitFor(() => expect(server.calls.at(-1)).toMatch(/^PUT/))
  // The PUT is released only further down, so a rename that waited for the whole pass would never
  // return and the test would time out.
  expect(await projects.renameProject(clip.id, 'Trip')).toBe('ok')
  server.answerInstead()
  answer()
  await pass
  expect(projects.folderOf(clip.id)).toBe(join(root, 'Plumcast', 'Trip'))
  expect(server.projects.get(clip.id)?.name).toBe('Trip')
  expect(server.resultOf(first.id)).toEqual({ step: 2 })
})

test('moving the root joins the libraries, and takes the backups of turns along', async () => {
  const { home, root, keptRoots, server, start, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  putFolder('Plumcast/Clip', id)
  const next = join(home, 'next')
  // The first three exist on both sides and so collide; mine.txt and .hidden exist only in the old
  // root.
  for (const file of ['Effects/Titles/old', 'Fonts/A.ttf', '.lumaquill/turns/t1/a', 'mine.txt', '.hidden']) {
    write(join(root, file))
    if (file !== 'mine.txt' && file !== '.hidden') write(join(next, file), 'there before')
  }
  write(join(root, '.lumaquill/turns/t2/a'))
  write(join(next, 'Plumcast/Clip/other'))
  const projects = start()
  await projects.reconcile()
  expect(await projects.moveRoot(join(root, 'Plumcast', 'in it'))).toBe('nested')
  expect(await projects.moveRoot(next)).toBe('moved')
  expect(keptRoots.at(-1)).toBe(next)
  // The new root already has a Plumcast/Clip, so the project gets a free name and its entry must
  // follow it there.
  expect(projects.folderOf(id)).toBe(join(next, 'Plumcast', 'Clip 2'))
  expect(readdirSync(join(next, 'Effects')).sort()).toEqual(['Titles', 'Titles 2'])
  expect(readdirSync(join(next, 'Fonts')).sort()).toEqual(['A 2.ttf', 'A.ttf'])
  expect(readdirSync(join(next, '.lumaquill/turns')).sort()).toEqual(['t1', 't2'])
  // Turns are not renamed like effects and fonts: t1 is in both roots and the one already there
  // stays, while t2 is added.
  expect(readFileSync(join(next, '.lumaquill/turns/t1/a'), 'utf8')).toBe('there before')
  // Names with a leading dot stay behind, whereas mine.txt has gone along.
  expect(readdirSync(root).sort()).toEqual(['.hidden', '.lumaquill'])
})

test('what the member does while a library is copied to another disk comes along', async () => {
  const { home, root, dataDir } = testProjects()
  const plan = createPlanFile(dataDir)
  for (const file of ['Plumcast/Clip/Clip.md', 'Plumcast/Clip/old.md', 'mine.txt']) write(join(root, file))
  const next = join(home, 'next')
  // EXDEV is the error for renaming across file systems; it forces the move to copy through clone.
  const rename = () => {
    throw new Error('EXDEV')
  }
  async function clone(from: string, to: string) {
    cpSync(from, to, { recursive: true })
    expect(readdirSync(next).every(name => name.startsWith('.'))).toBe(true) // no half library after a crash
    // Edits, adds and deletes files once mine.txt is copied, so the first copy alone cannot give
    // the expected result.
    if (!from.endsWith('mine.txt')) return
    write(join(root, 'Plumcast/Clip/Clip.md'), 'more words')
    write(join(root, 'Plumcast/Clip/new/a.md'))
    write(join(root, 'late.txt'))
    rmSync(join(root, 'Plumcast/Clip/old.md'), { force: true })
  }
  await moveContents(root, next, { plan, keep: () => {}, disk: { rename, clone } })
  await finishMove(plan, async () => {})
  expect(readFileSync(join(next, 'Plumcast/Clip/Clip.md'), 'utf8')).toBe('more words')
  expect(readdirSync(join(next, 'Plumcast/Clip')).sort()).toEqual(['Clip.md', 'new'])
  expect(readdirSync(next).sort()).toEqual(['Dabcast', 'Plumcast', 'late.txt', 'mine.txt'])
})

test('a move that cannot be finished brings everything back', async () => {
  const { home, root, dataDir, keptRoots, server, start, putFolder } = testProjects()
  const plan = createPlanFile(dataDir)
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id)
  write(join(root, 'Effects/Titles/a'))
  const projects = start()
  await projects.reconcile()
  const next = join(home, 'next')
  // Fails after nothing but the choice of root is left to record, so the new root must be emptied
  // again.
  const keep = () => {
    throw new Error('the preferences cannot be written')
  }
  await expect(moveContents(root, next, { plan, keep })).rejects.toThrow('preferences')
  expect(readdirSync(next)).toEqual([])

  // Another volume, which fills up.
  let room = 1
  const disk = {
    rename() {
      throw new Error('EXDEV')
    },
    async clone(from: string, to: string) {
      cpSync(from, to, { recursive: true })
      // With room at 1 the first clone passes and lowers it to 0; the second throws, but only
      // after its files are written, so a partial copy has to be cleared too.
      if (room-- === 0) throw new Error('ENOSPC')
    },
  }
  await expect(moveContents(root, next, { plan, keep: () => {}, disk })).rejects.toThrow('ENOSPC')
  expect(readdirSync(next)).toEqual([])
  expect(projects.folderOf(id)).toBe(dir)
  expect(existsSync(join(root, 'Effects/Titles/a'))).toBe(true)
  expect(keptRoots).toEqual([root])
})

test('roots are compared by their real places', () => {
  const { home, root } = testProjects()
  symlinkSync(join(root, 'Plumcast'), join(home, 'link'))
  symlinkSync(root, join(home, 'same'))
  // The last part of this path does not exist yet, so the link has to be resolved from the part
  // that does.
  expect(rootsRelation(root, join(home, 'link', 'new'))).toBe('nested')
  expect(rootsRelation(root, join(home, 'same'))).toBe('same')
  // Nesting counts in both directions: here the other folder contains the root.
  expect(rootsRelation(root, home)).toBe('nested')
  expect(rootsRelation(root, join(home, 'disk 2'))).toBe('apart')
})
