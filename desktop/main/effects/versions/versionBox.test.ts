/*
 * Checks the box against a small in-memory server that keeps file digests and can be told what to
 * answer next. Each test stages versions in a temporary home, lets the box send them, and compares
 * the order of posts and uploads with what is left waiting. The home is made anew for every test,
 * since the box reads back whatever its folder holds when it opens.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../../../shared/narrow'
import { type EffectVersion, filesIn, sha256Of } from './effectVersion'
import { createVersionBox } from './versionBox'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'box-'))
})
afterEach(() => rmSync(home, { recursive: true }))

/** A server that keeps files by their digests, and a box whose versions hold one file each. */
function testBox() {
  const server = {
    kept: new Set<string>(),
    sent: [] as string[],
    answers: [] as (number | JsonRecord)[],
    member: 'mei',
  }
  const folder = join(home, 'effect-versions')
  const open = () =>
    createVersionBox({
      folder,
      member: () => server.member || null,
      async post({ id, files }) {
        server.sent.push(id)
        // Queued answers are used up one per post. A number other than 200 fails the post, a
        // record replaces the whole answer, and an empty queue means a normal 200.
        const answer = server.answers.shift() ?? 200
        if (typeof answer === 'number' && answer !== 200) return { status: answer, json: {} }
        const missing = files.map(({ sha256 }) => sha256).filter(sha256 => !server.kept.has(sha256))
        return { status: 200, json: answer === 200 ? { missing } : (answer as JsonRecord) }
      },
      async put(sha256, bytes) {
        server.sent.push(bytes.toString())
        server.kept.add(sha256)
        return { status: 200, json: {} }
      },
      retryMs: 20,
    })
  const box = open()
  // The file has to lie in the stage before the box hears of the version, because sending may
  // begin at once. The default text gives versions the same digest, so one upload serves them all.
  function add(id: string, at = Date.now(), { who = 'mei', text = 'same', to = box } = {}) {
    const files = filesIn(to.stage(id))
    mkdirSync(files, { recursive: true })
    writeFileSync(join(files, 'a'), text)
    const file = { path: 'a', sha256: sha256Of(Buffer.from(text)), size: text.length }
    to.add(who, { id, at, files: [file], fonts: [] } as unknown as EffectVersion)
  }
  const ids = (of = box) => of.waiting().map(version => version.id)
  return { server, folder, open, box, add, ids }
}

test('versions go out oldest first, with the files that the server lacks', async () => {
  const { server, folder, box, add, ids } = testBox()
  server.answers = [503]
  server.member = ''
  const now = Date.now()
  add('second', now)
  add('first', now - 1)
  add('of ada', 1, { who: 'ada' })
  await box.flush() // nobody is signed in
  server.member = 'mei'
  void box.flush()
  await vi.waitFor(() => expect(ids()).toEqual(['of ada']))
  // The first post meets the 503 and is repeated later. Then its file is uploaded and a second
  // post confirms it, after which the other version needs no upload.
  expect(server.sent).toEqual(['first', 'first', 'same', 'first', 'second'])
  expect(readdirSync(folder)).toEqual(['of ada'])
})

test('what the server refuses for good, or asks for without right, is dropped and holds nobody up', async () => {
  const { server, add, ids } = testBox()
  writeFileSync(join(home, 'prefs.json'), 'private')
  server.answers = [413, { missing: ['../../../prefs.json'] }, { missing: [7] }]
  for (const id of ['too big', 'robbed', 'odd', 'good']) add(id)
  await vi.waitFor(() => expect(ids()).toEqual([]))
  // The first three each end after one post: 413 is final, and neither an unknown path nor the
  // number 7 is a digest of the version's own files.
  expect(server.sent).toEqual(['too big', 'robbed', 'odd', 'good', 'same', 'good'])
})

test('the box keeps the newest, for a month, and no halves', () => {
  const { server, folder, box, add, open, ids } = testBox()
  server.member = ''
  const now = Date.now()
  for (let number = 0; number <= 200; number++) add(`v${number}`, now + number)
  // 201 versions were added, v0 to v200, so the oldest one had to go.
  expect([ids().length, ids()[0]]).toEqual([200, 'v1'])
  for (const id of ids().slice(2)) box.drop(id)
  add('old', now - 31 * 24 * 3600 * 1000)
  mkdirSync(join(folder, 'cut short', 'files'), { recursive: true })
  // Age and completeness are judged when a box opens, so the version of 31 days and the folder
  // without a record vanish only now.
  expect(ids(open())).toEqual(['v1', 'v2'])
  expect(readdirSync(folder)).toEqual(['v1', 'v2'])
})
