/*
 * Packs an installed copy into an archive and writes a signed feed beside it. The key pair is read
 * from a file, or made on first use: its public half goes into the packed copy, its private half
 * signs the feed. The feed comes last, as it carries the archive's size and hash.
 */
import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { archiveName, type Feed, feedName, type Release, releaseSystem } from '../shared/releases'
import { installCopy } from './installCopy'

export type ReleaseKeys = { publicKey: string; privateKey: string }

/** The maker's keys, made when there are none. */
export function releaseKeys(file: string): ReleaseKeys {
  // An existing pair is kept: copies that hold its public key could not verify feeds signed with
  // another one.
  if (!existsSync(file)) {
    const { publicKey, privateKey } = generateKeyPairSync('ed25519', {
      publicKeyEncoding: { type: 'spki', format: 'pem' },
      privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
    })
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, JSON.stringify({ publicKey, privateKey }), { mode: 0o600 })
  }
  return JSON.parse(readFileSync(file, 'utf8')) as ReleaseKeys
}

/** Packs what stands in this repository as a release, for a server that serves the folder. */
export async function offerRelease(
  releasesDir: string,
  version: string,
  { publicKey, privateKey }: ReleaseKeys,
) {
  mkdirSync(releasesDir, { recursive: true })
  const home = mkdtempSync(join(releasesDir, 'packing-'))
  try {
    await installCopy(home, { name: 'Lumaquill', version, releaseKey: publicKey })
    const file = archiveName(version, process)
    const archive = join(releasesDir, file)
    execFileSync('tar', ['-C', home, '-czf', archive, '.'])
    const bytes = readFileSync(archive)
    const release: Release = {
      version,
      system: releaseSystem(process),
      file,
      sizeBytes: bytes.length,
      sha256: createHash('sha256').update(bytes).digest('hex'),
    }
    // The signature covers exactly this text, so the feed carries it as a string; writing the
    // object out anew could change the bytes and break the check.
    const text = JSON.stringify(release)
    const signature = sign(null, Buffer.from(text), privateKey).toString('base64')
    writeFileSync(
      join(releasesDir, feedName(process)),
      JSON.stringify({ release: text, signature } satisfies Feed),
    )
  } finally {
    rmSync(home, { recursive: true, force: true })
  }
}
