// Effect versions wait here until the server has them. Its store knows files by their digests: only what it lacks is sent.

import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asList, isRecord } from '../../../../shared/narrow'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import type { ServerAnswer } from '../../../bridge/account'
import { readJson } from '../../base/jsonFiles'
import { report } from '../../base/report'
import { retryingFlush } from '../../jobs/retryingFlush'
import { type EffectVersion, filesIn, fontFile, isVersion } from './effectVersion'

/**
 * The member is kept with the version so that it goes out only while that same member is signed
 * in.
 */
type Waiting = { member: string; version: EffectVersion }

/**
 * Written after the files of a version, so a folder without it counts as incomplete.
 */
const RECORD = 'version.json'
const KEEP_MS = 30 * 24 * 3600 * 1000
const MOST_WAITING = 200
/** The server will never take it. */
const REFUSED = [400, 413]

export function createVersionBox({
  folder,
  member,
  post,
  put,
  now = Date.now,
  retryMs,
}: {
  folder: string
  member: () => string | null
  post: (version: EffectVersion) => Promise<ServerAnswer>
  put: (sha256: string, bytes: Buffer) => Promise<ServerAnswer>
  now?: () => number
  retryMs?: number
}) {
  const stage = (id: string) => join(folder, id)
  // Reading the folder happens while this variable has no value yet, which is why stored calls
  // remove and not drop.
  let waiting = stored()

  function stored(): Waiting[] {
    mkdirSync(folder, { recursive: true })
    const found = readdirSync(folder).flatMap(id => {
      const record = readJson(join(stage(id), RECORD))
      const { member, version } = isRecord(record) ? record : {}
      const isKept =
        typeof member === 'string' && isVersion(version) && version.id === id && version.at > now() - KEEP_MS
      if (isKept) return { member, version }
      remove(id) // cut short by the application's end, or too old
      return []
    })
    return found.sort((a, b) => a.version.at - b.version.at)
  }

  function remove(id: string) {
    try {
      rmSync(stage(id), { recursive: true, force: true })
    } catch (error) {
      report('Removing a version of an effect', error) // the next start tries again
    }
  }
  // Takes the version off the list first, so it is not sent again even if its folder cannot be
  // removed.
  function drop(id: string) {
    waiting = waiting.filter(({ version }) => version.id !== id)
    remove(id)
  }

  const flush = retryingFlush(async again => {
    for (;;) {
      const who = member()
      // The list is sorted by time, so this finds the member's oldest version. With nobody signed
      // in it finds none, as every entry names a member.
      const next = waiting.find(one => one.member === who)
      if (!next) return
      const outcome = await send(next)
      // A number hands over to the retry and leaves the version waiting. After a change of member
      // the loop goes round again and picks from the new member's versions.
      if (typeof outcome === 'number') return again(outcome)
      if (outcome === 'finished') drop(next.version.id)
    }
  }, retryMs)

  /** Answers the status that stopped it for now. */
  async function send({ member: who, version }: Waiting): Promise<'finished' | 'other member' | number> {
    // Digests lead to local paths. Where a font and a file share a digest, the file's path wins,
    // which is harmless as their bytes are equal.
    const own = new Map([
      ...version.fonts.map(({ sha256 }) => [sha256, fontFile(stage(version.id), sha256)] as const),
      ...version.files.map(({ path, sha256 }) => [sha256, join(filesIn(stage(version.id)), path)] as const),
    ])
    // The first pass learns what is missing and uploads it, the second asks whether the server now
    // has everything. If something is still missing after that, the version stays for a later try.
    for (let pass = 1; pass <= 2; pass++) {
      const { status, json } = await post(version)
      if (REFUSED.includes(status)) return 'finished'
      if (status !== 200) return status
      const missing = asList(json.missing)
      if (missing.length === 0) return 'finished'
      for (const sha256 of missing) {
        // Never a path that the server makes up.
        const file = typeof sha256 === 'string' ? own.get(sha256) : undefined
        if (!file || !existsSync(file)) return 'finished'
        const bytes = await readFile(file)
        // Reading takes time, and the member may have changed meanwhile. The bytes must not go up
        // under another account.
        if (member() !== who) return 'other member'
        const answer = await put(sha256 as string, bytes)
        if (REFUSED.includes(answer.status)) return 'finished'
        if (answer.status !== 200) return answer.status === 404 ? 0 : answer.status
      }
    }
    return 0
  }

  return {
    flush,
    waiting: () => waiting.map(({ version }) => version),
    /** Where a version's files lie. */
    stage,
    drop,
    /** From now on the version waits, also across starts. */
    add(who: string, version: EffectVersion) {
      const entry: Waiting = { member: who, version }
      writeAtomic(join(stage(version.id), RECORD), JSON.stringify(entry))
      waiting = [...waiting, entry].sort((a, b) => a.version.at - b.version.at)
      // With 201 waiting the slice holds the one oldest version, with 200 or fewer it is empty.
      for (const { version } of waiting.slice(0, -MOST_WAITING)) drop(version.id)
      void flush()
    },
  }
}
