/*
 * Runs three tests against a server that withServer starts, talking to it through clients that
 * sign in first. One takes an effect pack from upload to publishing and download, one has a
 * project analyzed and then interrupted by a restart, and one sends the same data twice. Within a
 * test the requests build on each other: later checks read the state that earlier ones left on the
 * server, so their order matters.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import type { LibraryEntry } from '../shared/server/styleLibrary'
import { clientOf, withServer } from './testServer'

const id = '0123456789'
const sha = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

test('an uploaded pack is listed when published, whole, and only admins may upload', () =>
  withServer(async server => {
    // Each client signs in under its own name, so the same request can be made with and without
    // the right to upload.
    const [member, admin] = [clientOf(server), clientOf(server)]
    await member.signIn('mei')
    await admin.signIn('ada')
    // The body is the raw pack, so its metadata travels in a header. As base64url the JSON stays
    // plain ASCII, which the Chinese keyword would not be by itself.
    const upload = (client: typeof admin, effect: string, pack: Buffer, path = 'Count Up') => {
      const meta = {
        path,
        hash: 'h1',
        player: 1,
        keywords: ['滚动数字', 'money'],
        kind: 'flower',
        section: 'special',
      }
      client.headers = { 'x-effect-meta': Buffer.from(JSON.stringify(meta)).toString('base64url') }
      return client.send('PUT', `/api/effects/${effect}/pack`, pack, 'application/gzip')
    }
    const pack = Buffer.from('a pack')
    // The refused upload must leave nothing behind: the admin's upload of the same id right after
    // it still answers created: true.
    expect((await upload(member, id, pack)).status).toBe(403)
    expect(await upload(admin, id, pack)).toMatchObject({ status: 200, json: { created: true } })
    const previews = [{ class: 'count', name: 'Count up', count: 2, width: 1080, height: 1920, clip: true }]
    // The list of previews goes first and describes entry 0; the clip for that entry follows under
    // its index.
    await admin.send('PUT', `/api/effects/${id}/previews`, { hash: 'p', previews })
    await admin.send('PUT', `/api/effects/${id}/previews/0`, Buffer.from('clip'), 'video/webm')
    await admin.send('PUT', `/api/effects/${id}/cover`, Buffer.from('clip'), 'video/webm')
    // Pack, clip and cover are all uploaded by now, yet the member sees an empty list until the
    // publish call below.
    expect((await member.get('/api/effects')).json.effects).toEqual([])
    expect((await admin.post(`/api/effects/${id}/publish`)).status).toBe(200)

    const listed = async () => (await member.get('/api/effects')).json.effects
    // The name comes from the path in the metadata, and size is the byte length of 'a pack', which
    // is 6.
    expect(await listed()).toMatchObject([
      {
        id,
        name: 'Count Up',
        cover: true,
        size: 6,
        sha256: sha(pack),
        previews: [{ class: 'count', clip: true }],
      },
    ])
    // A new version on its way changes nothing for members.
    expect(await upload(admin, id, Buffer.from('a longer pack'))).toMatchObject({ json: { created: false } })
    // Both the listed hash and the downloaded bytes still belong to the published pack, although
    // the second upload succeeded.
    expect(await listed()).toMatchObject([{ sha256: sha(pack) }])
    expect(await (await member.raw(`/api/effects/${id}/pack`)).text()).toBe('a pack')
    expect((await member.raw(`/api/effects/${id}/cover`)).headers.get('content-type')).toBe('video/webm')
    // The same path, hash and bytes under a second id are answered with a conflict.
    expect((await upload(admin, 'ffffffffff', pack)).status).toBe(409)

    // The pack has 6 bytes and the connection is cut after 3, so the failure may only show while
    // the body is read. That is why text() is part of the promise expected to reject.
    await server.control('fault', { match: 'GET /api/effects/*/pack', cutAfterBytes: 3 })
    await expect(member.raw(`/api/effects/${id}/pack`).then(answer => answer.text())).rejects.toThrow()
  }))

test('Dabcast chooses by what is said, from the collection, the plain looks and the member’s own effects', () =>
  withServer(async server => {
    const client = clientOf(server)
    await client.signIn('mei')
    const own = { id, cls: 'quiz', name: 'Quiz', kind: 'flower', tags: ['提问'] }
    await client.send('PUT', '/api/me/effects', { effects: [own] })
    await client.post('/api/projects', { id: 'p_talk', hub: 'add', name: 'Talk' })
    // Makes L01 to L03, one second each: L01 runs from 0 to 1 and L03 from 2 to 3, which agrees
    // with the duration of 3 below.
    const lines = ['It costs $40 now', 'Would you buy it?', 'I would think about it'].map((text, index) => ({
      id: `L0${index + 1}`,
      start: index,
      end: index + 1,
      text,
      words: [],
    }))
    const body = { language: 'en', lines, duration: 3, names: 'en', local: {} }
    expect((await client.post('/api/projects/p_talk/analyze', body)).status).toBe(200)
    // The analyze request answers before the run has ended, so the project is polled until it is
    // done.
    await expect
      .poll(async () => (await client.get('/api/projects/p_talk')).json.project)
      .toMatchObject({ status: 'done', hasResult: true })
    const { result } = (await client.get('/api/projects/p_talk')).json
    expect(result).toMatchObject({
      kind: 'add',
      lines,
      regular: 'plain-studio#caption',
      flowers: {
        L01: { element: 'plain-studio#number', why: 'It names a price ($40): “Big numbers” makes it stick.' },
        L02: { element: `fx:${id}#quiz`, needs: ['提问'] },
      },
    })
    // toMatchObject accepts extra keys, so this line is what proves that L03, which has neither a
    // price nor a question, gets no flower.
    expect(Object.keys((result as { flowers: object }).flowers)).toEqual(['L01', 'L02'])
    // Joins folder and class with # to get the form that element has in the result, so that both
    // can be compared.
    const classes = ((await client.get('/api/library')).json.projects as LibraryEntry[]).flatMap(entry =>
      Object.keys(entry.classes).map(cls => `${entry.folder}#${cls}`),
    )
    expect(classes).toContain('plain-studio#number')

    // A run that a restart interrupts is over, and the result before it stays.
    await server.control('settings', { workMs: 60_000 })
    // With 60 seconds of work set, this second run is still going when the server restarts.
    await client.post('/api/projects/p_talk/analyze', body)
    await server.restart()
    // The result compared here is the one read after the first run, so the interrupted run must
    // not have replaced or cleared it.
    expect((await client.get('/api/projects/p_talk')).json).toMatchObject({
      project: { status: 'done', endReason: 'lost', hasResult: true },
      result,
    })
    expect((await client.get('/api/credits')).json.balance).toBe(535)
  }))

test('reports, records and effect versions may come twice', () =>
  withServer(async server => {
    const client = clientOf(server)
    await client.signIn('mei')
    const event = (seq: number) => ({ seq, span: 1, state: 'start', step: 'stills' })
    const report = {
      task: { id: 'LQ-ABC234', kind: 'get' },
      state: 'running',
      stuck: null,
      events: [event(1), event(4)],
    }
    // The second round sends an identical report, events included, and must be accepted like the
    // first. The event numbers 1 and 4 show that a gap between them is accepted too.
    for (const id of ['LQ-ABC234', 'LQ-ABC234']) {
      expect((await client.post(`/api/tasks/${id}/events`, report)).status).toBe(200)
    }
    expect((await client.post('/api/tasks/LQ-ABC23U/events', report)).status).toBe(400)
    // A record id may even repeat within one request, while a batch of 101 records is turned down
    // as too large.
    expect((await client.post('/api/records', { records: [{ id: 'r1' }, { id: 'r1' }] })).status).toBe(200)
    expect((await client.post('/api/records', { records: Array(101).fill({}) })).status).toBe(413)

    const bytes = Buffer.from('{}')
    // A version names its files by hash, and the answer lists the hashes whose content still has
    // to be sent.
    const version = { id: 'v1', files: [{ path: 'template.json', sha256: sha(bytes), size: 2 }], fonts: [] }
    expect((await client.post('/api/effect-versions', version)).json.missing).toEqual([sha(bytes)])
    // The address always carries the hash of the right bytes, whatever content is passed, so a
    // mismatch can be tested.
    const put = (content: Buffer) =>
      client.send('PUT', `/api/effect-versions/files/${sha(bytes)}`, content, 'application/octet-stream')
    expect((await put(Buffer.from('{"a'))).status).toBe(400)
    expect((await put(bytes)).status).toBe(200)
    // Posting the same version again is allowed, and nothing is missing now that the matching
    // bytes have been stored.
    expect((await client.post('/api/effect-versions', version)).json.missing).toEqual([])
  }))
