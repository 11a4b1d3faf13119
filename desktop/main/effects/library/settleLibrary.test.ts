/*
 * Starts the effect library on real folders and checks what settling makes of them: folders with
 * several types that come apart, remains of a crash in the work folder, and effects in the layout
 * of earlier versions. The helpers lay the folders out before the start, or a change is reported
 * afterwards. Settling goes on in the background, so the tests that expect folders to move first
 * wait for pushed ids or a state on disk, and only then compare files, ids and trash.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../../../shared/narrow'
import { readJson, writeJson } from '../../base/jsonFiles'
import { testLibrary } from '../testLibrary'
import { readMeta, splitId } from './effectFiles'
import { sourceHash } from './sourceHash'

/**
 * The id has the form class_number because splitFolder finds the owner of an output file by that
 * prefix: a_1_2024.webm belongs to cue a_1. As more is spread last, it can replace the id too.
 */
const cueOf = (cls: string, number = 1, more: JsonRecord = {}) => ({
  id: `${cls}_${number}`,
  class: cls,
  start: 0,
  end: 1,
  ...more,
})

/**
 * Replaces only the types in template.json, so its other fields stay, but writes content.json
 * anew.
 */
function withTypes(dir: string, types: object[], cues: object[]) {
  writeJson(join(dir, 'template.json'), {
    ...(readJson(join(dir, 'template.json')) as object),
    effects: types,
  })
  // Splitting does not know the field kept, and has to carry it into the pieces.
  writeJson(join(dir, 'content.json'), { cues, kept: 1 })
}
/**
 * The slash in the name of a cannot stay in a folder name, b has no cue in these tests and so gets
 * no effect, and c has no name and falls back to its class.
 */
const types = [{ class: 'a', name: 'Big/title', own: 1 }, { class: 'b', name: 'Unused' }, { class: 'c' }]

test('an effect of several types becomes a group of those that are used', async () => {
  const { start, put, library, trashDir, pushed } = testLibrary()
  const { dir, id } = put('Sale', { meta: { keywords: ['title'], formerly: ['0123456789#old'] } })
  // The last entry has no id and must be filtered out before output is shared out, as a file that
  // matches nothing is compared with the id of every cue.
  withTypes(dir, types, [cueOf('a'), cueOf('c'), cueOf('c', 2), { class: 'a' }])
  mkdirSync(join(dir, 'output'))
  // The third name matches no cue, so that file goes to the piece of the first used type.
  for (const name of ['a_1_2024.webm', 'c_1_2024.webm', 'other.mov'])
    writeFileSync(join(dir, 'output', name), '')

  // One type left over, one effect still being made, one that is somebody's group already: each has its own fate.
  const single = put('Single')
  // With one used type of three, the effect keeps its folder and id and loses the unused types.
  withTypes(single.dir, types, [cueOf('c')])
  const unfinished = put('Unfinished', { meta: { unfinished: true } })
  const grouped = put('Grouped', { group: 'Mine' })
  for (const effect of [unfinished, grouped]) withTypes(effect.dir, types, [cueOf('a'), cueOf('c')])

  const effects = start()
  // The ids are pushed after the split and another scan, so the folders can be compared from here
  // on without waiting.
  await vi.waitFor(() => expect(pushed).toContainEqual([id, single.id]))
  const [first, second] = [join(library, 'Sale', 'Big-title'), join(library, 'Sale', 'c')]
  expect(readdirSync(join(library, 'Sale'))).toEqual(['Big-title', 'c'])
  // A piece keeps the earlier entries of formerly and adds the old id with its class. The keywords
  // are not passed on.
  expect(readMeta(first)).toEqual({
    lumaquill: 1,
    id: splitId(id, 'a'),
    origin: { kind: 'new' },
    formerly: ['0123456789#old', `${id}#a`],
  })
  expect(readJson(join(first, 'template.json'))).toMatchObject({ name: 'Sale', effects: [types[0]] })
  expect(readJson(join(second, 'content.json'))).toEqual({ cues: [cueOf('c'), cueOf('c', 2)], kept: 1 })
  expect(readdirSync(join(first, 'output'))).toEqual(['a_1_2024.webm', 'other.mov'])
  expect(readdirSync(join(second, 'output'))).toEqual(['c_1_2024.webm'])
  // Single is here too, because its reduced version is built as a copy that replaces the old
  // folder.
  expect(readdirSync(trashDir)).toEqual(['1 Sale', '2 Single'])

  expect(effects.effectDir(single.id)).toBe(single.dir)
  expect(readJson(join(single.dir, 'template.json'))).toMatchObject({ effects: [{ class: 'c' }] })
  // Grouped comes first because its group, Mine, is what sorts against Sale and Single.
  expect((await effects.listEffects()).map(view => [view.name, view.effects])).toEqual([
    ...[
      ['Grouped', 3],
      ['Big-title', 1],
      ['c', 1],
    ],
    ...[
      ['Single', 1],
      ['Unfinished', 3],
    ],
  ])
})

test('an effect of several types that is dropped in comes apart once its files rest', async () => {
  const { start, put, library, change } = testLibrary()
  const putPair = (name: string) => withTypes(put(name).dir, types, [cueOf('a'), cueOf('c')])
  const isApart = (name: string) => expect(readdirSync(join(library, name))).toEqual(['Big-title', 'c'])
  putPair('There before')
  start()
  await vi.waitFor(() => isApart('There before'))
  // Added only after the first folder came apart, so that this split depends on the reported
  // change.
  putPair('Sale')
  change('Effects/Sale/template.json')
  // The split begins 5000 ms after the last request, longer than vi.waitFor waits by default.
  await vi.waitFor(() => isApart('Sale'), 30_000)
})

test('a crash or a locked folder in the middle of a split costs nothing', async () => {
  const { start, put, library, trashDir } = testLibrary()
  const work = join(library, '.tmp')
  // Cut short after the first of the two moves …
  const lost = put('Lost')
  mkdirSync(join(work, 'replaced-1'), { recursive: true })
  renameSync(lost.dir, join(work, 'replaced-1', 'Lost'))
  writeFileSync(join(work, 'half a download'), '')
  // … and after the second, before the trash had the old folder.
  const old = put('Old')
  withTypes(old.dir, types, [cueOf('a')])
  mkdirSync(join(work, 'replaced-2'))
  renameSync(old.dir, join(work, 'replaced-2', 'Old'))
  // The replacement is already in place: a group called Old, with a piece whose id derives from
  // the old effect's.
  put('a', { group: 'Old', meta: { id: splitId(old.id, 'a') } })

  const { effectDir } = start()
  await vi.waitFor(() => expect(readdirSync(work)).toEqual([]))
  // Lost goes back to its place because nothing had replaced it, while Old has a successor and
  // goes to the trash.
  expect(effectDir(lost.id)).toBe(join(library, 'Lost'))
  expect(readdirSync(trashDir)).toEqual(['1 Old'])
  expect(readdirSync(library)).toEqual(['.tmp', 'Lost', 'Old'])
})

/**
 * Lays out an effect as earlier versions kept it, with the member's changes in saved.json beside
 * the untouched pack. The options make folders that contradict their own id or lack a template.
 */
function putEarlier(home: string, id: string, { path = 'shop/Title', pack = true, named = id } = {}) {
  const folder = join(home, 'data', 'effects', id)
  mkdirSync(join(folder, 'pack', 'live'), { recursive: true })
  writeJson(join(folder, 'installed.json'), { id: named, path, hash: 'h' })
  const content = { cues: [cueOf('a', 1, { text: 'old' }), cueOf('b', 1, { text: 'old' })] }
  writeJson(join(folder, 'pack', 'content.json'), content)
  writeFileSync(join(folder, 'pack', 'live', 'index.html'), 'window.remotion_staticBase="/x/public";')
  if (pack) writeJson(join(folder, 'pack', 'template.json'), { effects: [{ class: 'a' }] })
  // Changes are keyed by cue id. Only a_1 fits: b_1 names another class than the pack's cue, so
  // its text stays old, and c is no cue at all.
  const changed = { a_1: cueOf('a', 1, { text: 'mine' }), b_1: cueOf('z', 1, { id: 'b_1' }), c: 5 }
  writeJson(join(folder, 'saved.json'), { cues: changed })
  return folder
}

test('effects of earlier versions move into the library with what the member changed', async () => {
  const { start, put, home, library, trashDir, pushed } = testLibrary()
  const id = '0a1b2c3d4e'
  const folder = putEarlier(home, id)
  // The library already holds this id, so the earlier folder only goes to the trash, yet its id is
  // pushed as well.
  const twice = put('Here already', { meta: { id: 'ffffffffff' } })
  putEarlier(home, twice.id)
  const strange = [
    putEarlier(home, 'ABCDEF0123'),
    putEarlier(home, 'aaaaaaaaaa', { named: id }),
    putEarlier(home, 'bbbbbbbbbb', { pack: false }),
  ]
  // Taken before the start, while the pack is still there without the member's changes. As this
  // becomes the base, Title counts as changed below.
  const base = sourceHash(join(folder, 'pack'))
  const effects = start()
  await vi.waitFor(() => expect(pushed).toContainEqual([id, twice.id]))
  expect(readMeta(join(library, 'Title'))).toEqual({
    lumaquill: 1,
    id,
    base,
    origin: { kind: 'library', pack: id, hash: 'h' },
  })
  expect(readJson(join(library, 'Title', 'content.json'))).toMatchObject({
    cues: [{ text: 'mine' }, { text: 'old' }],
  })
  expect(readFileSync(join(library, 'Title', 'live', 'index.html'), 'utf8')).toContain(`"/${id}/public"`)
  expect((await effects.listEffects()).map(view => [view.name, view.changed])).toEqual([
    ['Here already', false],
    ['Title', true],
  ])
  expect(readdirSync(trashDir)).toHaveLength(2)
  expect(strange.every(existsSync)).toBe(true)
})

test('one that cannot move yet is played from where it is', async () => {
  const { start, home, root, opened } = testLibrary()
  const id = '0a1b2c3d4e'
  const folder = putEarlier(home, id)
  rmSync(root, { recursive: true })
  writeFileSync(root, 'no folder') // the disk with the member's work is away
  const effects = start({ rootReady: () => false })
  expect(await effects.listEffects()).toMatchObject([
    { id, name: 'Title', legacy: true, build: { state: 'none' } },
  ])
  const cue = cueOf('b', 1, { text: 'new' })
  // The pack has no cue z_1, so the first is refused, and b_1 is accepted.
  expect([effects.saveGalleryCue(id, cueOf('z')), effects.saveGalleryCue(id, cue)]).toEqual([false, true])
  expect(JSON.parse(effects.readGallery(id)!.content).cues).toMatchObject([{ text: 'mine' }, { text: 'new' }])
  // The new text is merged in on reading, and the pack's own file stays as it was.
  expect(readFileSync(join(folder, 'pack', 'content.json'), 'utf8')).not.toContain('new')
  expect([await effects.copyEffect(id), effects.renameEffect(id, 'x'), effects.effectAtDir(folder)]).toEqual([
    null,
    null,
    null,
  ])
  expect([await effects.revealEffect(id), opened]).toEqual([true, [join(folder, 'pack')]])
  expect(await effects.removeGallery(id)).toBe(true)
  expect(existsSync(folder)).toBe(false)
})
