/*
 * Takes an effect from one library to another and tries the refusals on that way. An in-memory
 * server stands between them: an upload stores its archive there, share describes that archive as
 * the one listed effect, and a download reads both. The description holds a hash of the archive,
 * so it has to be made after the archive is stored. The last test looks only at how metaHeader
 * shortens what it sends.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { JsonRecord } from '../../../../shared/narrow'
import type { ServerAnswer } from '../../../bridge/account'
import type { EffectsDeps } from '../createEffects'
import { readMeta } from '../library/effectFiles'
import { testLibrary } from '../testLibrary'
import { metaHeader } from './uploadPack'

/** A server with one shared effect at most. */
function collection() {
  const sent: string[] = []
  const headers: string[] = []
  // The keys of statuses are method and path alone, though the entries of sent for uploads also
  // end with the content type. A call without an entry gets 200.
  const shared = { effect: {} as JsonRecord, archive: Buffer.alloc(0), statuses: new Map<string, number>() }
  const answer = (call: string) => ({ status: shared.statuses.get(call) ?? 200, json: { created: true } })
  const server: EffectsDeps['server'] = {
    async callServer(method: string, path: string, _body?: unknown): Promise<ServerAnswer> {
      sent.push(`${method} ${path}`)
      return method === 'GET'
        ? { status: 200, json: { effects: [shared.effect] } }
        : answer(`${method} ${path}`)
    },
    async uploadServer(
      path: string,
      bytes: Uint8Array,
      type: string,
      more?: Record<string, string>,
    ): Promise<ServerAnswer> {
      sent.push(`PUT ${path} ${type}`)
      headers.push(more?.['x-effect-meta'] ?? '')
      if (path.endsWith('/pack')) shared.archive = Buffer.from(bytes)
      return answer(`PUT ${path}`)
    },
    // The body of a Response can be read only once, so each download gets a new one.
    serverFile: async () => new Response(new Uint8Array(shared.archive)),
  }
  // Builds the entry from nothing each time, so what an earlier call overrode is gone. The fields
  // in more come last and win, even over the hash just computed.
  const share = (id: string, more: JsonRecord = {}) => {
    const sha256 = createHash('sha256').update(shared.archive).digest('hex')
    shared.effect = { id, name: 'Title', group: 'All/Titles', hash: 'h', sha256, size: 10, ...more }
  }
  return { server, shared, sent, headers, share }
}

const context = { signal: new AbortController().signal, progress: () => {} }

test('an effect travels from one computer to another', async () => {
  const { server, shared, sent, headers, share } = collection()
  const here = testLibrary(server)
  const effects = here.start()
  const { id, dir } = here.put('Title', { meta: { keywords: ['title', 'bounce'] } })
  writeFileSync(join(dir, 'notes.md'), 'private')
  expect(await effects.uploadGallery(id, context)).toEqual({ ok: true, id, created: true })
  const at = `/api/effects/${id}`
  // There is no browser to draw a preview with: the effect is published all the same.
  expect(sent).toEqual([`PUT ${at}/pack application/gzip`, `PUT ${at}/previews`, `POST ${at}/publish`])
  expect(JSON.parse(Buffer.from(headers[0]!, 'base64url').toString())).toMatchObject({
    path: 'Title',
    still: false,
    effects: 1,
    cues: 1,
    width: 100,
    height: 100,
    player: 1,
    keywords: ['标题', '弹跳'],
    tags: ['标题', '弹跳'],
    section: 'special',
  })
  // A 409 for the pack becomes name-taken and ends the upload there: one more call, four in all,
  // with no previews and no publishing.
  shared.statuses.set(`PUT ${at}/pack`, 409)
  expect(await effects.uploadGallery(id, context)).toEqual({ ok: false, error: 'name-taken' })
  expect(sent.length).toBe(4)

  share(id, { keywords: ['title'], kind: 'flower' })
  const there = testLibrary(server)
  const others = there.start()
  const fractions: number[] = []
  expect(await others.downloadGallery(id, (_id, fraction) => fractions.push(fraction))).toEqual({
    ok: true,
    id,
  })
  expect(fractions).toEqual([0.99])
  const [view] = await others.listEffects()
  // The effect was shared under All/Titles and is listed under Titles. Its origin keeps the hash
  // that the server's list gave.
  expect(view).toMatchObject({
    id,
    name: 'Title',
    group: 'Titles',
    keywords: ['标题'],
    kind: 'flower',
    changed: false,
    problems: [],
    origin: { kind: 'library', pack: id, hash: 'h' },
    build: { state: 'ok' },
  })
  expect(readdirSync(view!.folder).sort()).toEqual(
    ['content.json', 'effect.json', 'live', 'src', 'template.json'], // neither notes nor the pack's own record
  )

  // A second time it comes as a copy, beside what the member has.
  const again = await others.downloadGallery(id, () => {})
  const copy = again.ok ? again.id : ''
  expect(copy).not.toBe(id)
  expect(readMeta(others.effectDir(copy)!)?.origin).toEqual({ kind: 'library', pack: id, hash: 'h' })
  expect(others.exportedEffect(copy)).toEqual({ id: copy, source: id })
  expect(existsSync(join(there.library, 'Titles', 'Title 2'))).toBe(true)
})

test('what cannot be trusted or was cancelled leaves nothing behind', async () => {
  const { server, shared, share } = collection()
  const { start, library, home } = testLibrary(server)
  const { downloadGallery, cancelGalleryDownload } = start()
  const id = '0123456789'
  const errorOf = async (onProgress = () => {}) => {
    const answer = await downloadGallery(id, onProgress)
    return answer.ok ? 'installed' : answer.error
  }
  function pack(record: JsonRecord, more = (_dir: string) => {}) {
    const dir = join(home, `pack-${readdirSync(home).length}`)
    mkdirSync(join(dir, 'live'), { recursive: true })
    const files = ['template.json', 'content.json', 'live/index.html', 'live/live.js']
    for (const file of files) writeFileSync(join(dir, file), '{}')
    writeFileSync(join(dir, 'pack.json'), JSON.stringify(record))
    more(dir)
    shared.archive = execFileSync('tar', ['-czf', '-', '-C', dir, '.'])
    share(id)
  }

  pack({ id: 'ffffffffff' })
  expect(await errorOf()).toBe('broken')
  // tar packs the link itself, and isModest accepts nothing but plain files and folders.
  pack({ id }, dir => symlinkSync('/etc/hostname', join(dir, 'name.txt')))
  expect(await errorOf()).toBe('broken')
  // isModest stops at 10,000 entries. These files alone reach that, and the seven others (live,
  // public and five files) go past it.
  pack({ id }, dir => {
    mkdirSync(join(dir, 'public'))
    for (let file = 0; file < 10_000; file++) writeFileSync(join(dir, 'public', `${file}`), '')
  })
  expect(await errorOf()).toBe('broken')
  pack({ id })
  share(id, { sha256: 'other' })
  expect(await errorOf()).toBe('broken')
  // The player here is of version 1. This call also puts the right sha256 back, so only the
  // version is left to object to.
  share(id, { player: 2 })
  expect(await errorOf()).toBe('too-new')
  share('ffffffffff')
  expect(await errorOf()).toBe('no-effect')
  share(id)
  expect(await errorOf(() => cancelGalleryDownload(id))).toBe('cancelled')
  // Both start before either is awaited, so the second finds the first at work.
  const both = [errorOf(), errorOf()]
  expect(await both[1]).toBe('busy')
  expect(await both[0]).toBe('installed')
  expect(readdirSync(library).sort()).toEqual(['.tmp', 'Titles'])
  expect(readdirSync(join(library, '.tmp'))).toEqual([])
})

test('a description too long for a header loses its summary first, then its translations', () => {
  const long = (length: number) => 'x'.repeat(length)
  const sent = (summary: string, words: string) =>
    JSON.parse(Buffer.from(metaHeader({ summary, i18n: { zh: words }, path: 'P' }), 'base64url').toString())
  expect(sent(long(500), 'w')).toEqual({ summary: long(500), i18n: { zh: 'w' }, path: 'P' })
  // The encoded text may have 8192 characters, and base64 makes four of every three bytes. With
  // 6000 letters of translation the JSON has 6542 bytes, or 8723 characters; without the summary
  // it has 6042, or 8056, and fits. With 9000 letters it is 12,056 characters even without the
  // summary, so i18n goes as well.
  expect(sent(long(500), long(6000))).toEqual({ summary: '', i18n: { zh: long(6000) }, path: 'P' })
  expect(sent(long(500), long(9000))).toEqual({ summary: '', path: 'P' })
})
