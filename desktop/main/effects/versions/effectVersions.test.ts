/*
 * Drives the versions module through one whole run with a stubbed server and checks which copies
 * go out. The tools' folders are copied by beforeRun, then the test changes files, and runOver
 * compares each copy with the effect as it stands afterwards. Versions that count go through the
 * box on disk to callServer, which notes each one's name, moment and origin in the shared list of
 * what was sent.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isRecord } from '../../../../shared/narrow'
import { writeJson } from '../../base/jsonFiles'
import { createFontFamilies } from '../../media/fontFamilies'
import { writeInfo } from '../library/folderActions'
import { testLibrary } from '../testLibrary'
import { createEffectVersions } from './effectVersions'

function testVersions() {
  const library = testLibrary()
  const effects = library.start()
  const sent: string[] = []
  const userDataDir = join(library.home, 'data')
  const versions = createEffectVersions({
    userDataDir,
    app: '1.0.0',
    member: () => 'mei',
    async callServer(_method: string, _path: string, version?: unknown) {
      // A version from a run carries its run, one from madeHere carries a task instead.
      if (isRecord(version)) sent.push(`${version.name} ${version.when} ${version.run ?? version.task}`)
      return { status: 200, json: {} }
    },
    uploadServer: async () => ({ status: 200, json: {} }),
    effects,
    fonts: { ...effects, ...createFontFamilies() },
  })
  return {
    ...library,
    effects,
    versions,
    sent,
    boxed: () => readdirSync(join(userDataDir, 'effect-versions')),
  }
}

test('a run leaves what it changed as it was and as it is', async () => {
  const { put, versions, sent, boxed, effects } = testVersions()
  const [changed, described, huge] = ['Changed', 'Described', 'Huge'].map(name => put(name)) as {
    dir: string
  }[]
  mkdirSync(join(huge!.dir, 'public'))
  for (let number = 0; number < 500; number++) writeFileSync(join(huge!.dir, 'public', `${number}.txt`), '')
  // Two tools at once write into the same effect.
  const touched = [changed, changed, described, huge]
  await Promise.all(touched.map(effect => versions.beforeRun('r1', effect!.dir)))
  writeJson(join(changed!.dir, 'content.json'), { cues: [] })
  writeInfo(described!.dir, { keywords: ['标题'] })
  writeFileSync(join(huge!.dir, 'notes.md'), 'more')
  const fresh = put('New')
  // The new effect gets noted with no earlier copy, while the second call changes nothing because
  // beforeRun already noted that effect.
  versions.changedInRun('r1', fresh.dir)
  versions.changedInRun('r1', changed!.dir)
  expect(versions.runsAtWork()).toEqual(['r1'])
  await versions.runOver('r1')
  await versions.madeHere(fresh.dir, { task: 'LQ-ABC234', part: 1 })
  await versions.sendEffectVersions()
  // Described and Huge are absent: new keywords alone do not count as a change, and an effect too
  // large to stage yields no version.
  expect(sent).toEqual(['Changed before r1', 'Changed after r1', 'New after r1', 'New after LQ-ABC234'])
  expect([versions.runsAtWork(), boxed()]).toEqual([[], []])
  expect(effects.effectDir(fresh.id)).toBe(fresh.dir)
})
