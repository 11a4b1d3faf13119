/*
 * Checks which descriptions and archives `createReleases` accepts, with a map of paths in place of
 * the server. A real archive is packed and described once, and each case then spoils one thing:
 * the key, the signed text, the system or the bytes. A bad description has to fail in `newest`, a
 * bad archive in `unpack`.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { feedName, type Release, releasePath, releaseSystem } from '../../../shared/releases'
import { run } from '../media/ffmpeg'
import { createReleases } from './releases'

const dir = mkdtempSync(join(tmpdir(), 'releases-'))
afterAll(() => rmSync(dir, { recursive: true, force: true }))

const ours = generateKeyPairSync('ed25519')
/**
 * Signatures of this pair are well formed, but do not fit `releaseKey`.
 */
const theirs = generateKeyPairSync('ed25519')
const releaseKey = ours.publicKey.export({ type: 'spki', format: 'pem' }).toString()

writeFileSync(join(dir, 'hello.txt'), 'hello')
await run('tar', ['-czf', join(dir, 'new.tgz'), '-C', dir, 'hello.txt'])
const archive = readFileSync(join(dir, 'new.tgz'))
const release: Release = {
  version: '2.0.0',
  system: releaseSystem(process),
  file: 'new.tgz',
  sizeBytes: archive.length,
  sha256: createHash('sha256').update(archive).digest('hex'),
}

/**
 * `signed` is what the signature covers. It equals `text` unless a case passes something else,
 * which is how a description changed after signing is made.
 */
function offered(text: string, key = ours.privateKey, bytes = archive, signed = text) {
  const feed = JSON.stringify({
    release: text,
    signature: sign(null, Buffer.from(signed), key).toString('base64'),
  })
  const files = new Map<string, string | Uint8Array>([
    [releasePath(feedName(process)), feed],
    [releasePath(release.file), new Uint8Array(bytes)],
  ])
  return createReleases({
    releaseKey,
    serverFile: async path =>
      new Response((files.get(path) ?? null) as BodyInit, { status: files.has(path) ? 200 : 404 }),
  })
}
const text = JSON.stringify(release)

test.each([
  { what: 'somebody else signed', releases: offered(text, theirs.privateKey), reason: 'not signed' },
  {
    what: 'was changed after signing',
    releases: offered(text.replace('2.0.0', '3.0.0'), ours.privateKey, archive, text),
    reason: 'not signed',
  },
  {
    what: 'is for another system',
    releases: offered(JSON.stringify({ ...release, system: 'plan9-mips' })),
    reason: 'another kind of computer',
  },
])('a release that $what is none', ({ releases, reason }) =>
  expect(releases.newest()).rejects.toThrow(reason),
)

// The last case begins with the very archive described, so its first bytes look right and the
// surplus has to be noticed.
test.each([
  { what: 'the one described', bytes: archive, unpacked: ['hello.txt'] },
  { what: 'cut short', bytes: archive.subarray(0, 40), unpacked: null },
  { what: 'followed by more', bytes: Buffer.concat([archive, archive]), unpacked: null },
])('an archive that is $what', async ({ bytes, unpacked }) => {
  const releases = offered(text, ours.privateKey, bytes)
  const out = mkdtempSync(join(dir, 'out-'))
  const work = releases.unpack((await releases.newest())!, out, () => {})
  if (!unpacked) return expect(work).rejects.toThrow('damaged')
  await work
  // The exact list also shows that the archive, which was downloaded into the same folder, is
  // removed after unpacking.
  expect(readdirSync(out)).toEqual(unpacked)
})
