/*
 * Sends requests to the project routes through a signed-in client and checks answers, credits and
 * tasks. The pictures are drawn as SVG in the code, so the times, titles and shapes expected of
 * the finder can be read from the drawings. Order matters within a test: a project must exist
 * before stills are sent to it, and the stills must have arrived before a search names them.
 * Balances carry on from step to step, so one more search in a test changes the numbers checked
 * after it.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { JsonRecord } from '../shared/narrow'
import type { SeenSegment } from './eyes/findSegments'
import { clientOf, withServer } from './testServer'

/**
 * Sharp renders the SVG and gives JPEG bytes, which is what the scan route is sent; the result is
 * a promise, so await it before sending.
 */
const draw = (width: number, height: number, drawing: string) =>
  sharp(
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${drawing}</svg>`,
    ),
  )
    .jpeg({ quality: 85 })
    .toBuffer()

/** A hill that drifts by; a title from 2 to 4 s, a sticker from 6 to 8 s. */
const stillAt = (seconds: number) =>
  draw(
    640,
    360,
    `<defs><linearGradient id="sky" y2="1" x2="0"><stop stop-color="#6d9fc4"/><stop offset="1" stop-color="#dfe6dc"/></linearGradient></defs>
    <rect width="640" height="360" fill="url(#sky)"/><ellipse cx="${220 + seconds * 9}" cy="380" rx="330" ry="150" fill="#5f8a5b"/>
    ${seconds >= 2 && seconds < 4 ? '<text x="320" y="110" font-family="sans-serif" font-weight="700" font-size="60" text-anchor="middle" fill="#ffe14d" stroke="#222" stroke-width="3">Summer Sale</text>' : ''}
    ${seconds >= 6 && seconds < 8 ? '<circle cx="520" cy="100" r="52" fill="#dd2c2c"/><circle cx="520" cy="100" r="26" fill="#fff"/>' : ''}`,
  )

test('a video’s effects are found where they are, the same each time, and paid for', () =>
  withServer(async server => {
    const client = clientOf(server)
    await client.signIn('mei')
    await client.post('/api/projects', { id: 'p_trip', hub: 'get', name: 'Trip', folder: '', duration: 10 })
    // Forty stills a quarter of a second apart: i = 0 is at 0 s, i = 8 at 2 s, i = 39 at 9.75 s.
    // `i` names the uploaded file and `t` is its time in the video.
    const frames = Array.from({ length: 40 }, (_, i) => ({ i, t: Math.round(i * 25) / 100 }))
    for (const { i, t } of frames) {
      const put = await client.send('PUT', `/api/projects/p_trip/scan/${i}`, await stillAt(t), 'image/jpeg')
      expect(put.status).toBe(200)
    }
    // Both calls send the same task id and the same frames, so the second shows that the answer is
    // repeatable.
    const ask = () =>
      client.post('/api/projects/p_trip/segments', {
        task: 'LQ-ABC234',
        frames,
        from: 0,
        to: 10,
        names: 'en',
      })
    const found = (await ask()).json.segments as SeenSegment[]
    expect(found.map(({ kind, title }) => [kind, title])).toEqual([
      ['flower', 'Yellow title'],
      ['other', 'Red sticker'],
    ])
    // The second argument of closeTo is a number of decimal digits, not a distance: 0.6 allows a
    // difference below 10^-0.6 / 2, about 0.126 s, which is half the step between two stills.
    const near = (seconds: number) => expect.closeTo(seconds, 0.6)
    expect(found.map(({ spans }) => spans)).toEqual([
      [{ from: near(2), to: near(4) }],
      [{ from: near(6), to: near(8) }],
    ])
    expect(found[0]?.seen.lines[0]?.text).toBe('Summer Sale')
    expect((await ask()).json.segments).toEqual(found)

    const { balance, ledger } = (await client.get('/api/credits')).json
    // Forty stills cost one credit, and the search was asked for twice: 540 - 1 - 1 = 538.
    expect(balance).toBe(538)
    // The newest entry comes first. The empty objects match whatever the earlier entries hold but
    // still fix the length of the list at six.
    expect(ledger).toMatchObject([
      { state: 'done', label: 'Find effects · Trip', amount: -1 },
      { amount: -1 },
      {},
      {},
      {},
      {},
    ])
    expect((await client.get('/api/tasks')).json.tasks).toMatchObject([
      { kind: 'segments', state: 'done', taskId: 'LQ-ABC234', credits: 1, projectId: 'p_trip' },
      {},
    ])
  }))

test('a picture is taken apart into its writing and its shapes', () =>
  withServer(async server => {
    const client = clientOf(server)
    await client.signIn('mei')
    await client.post('/api/projects', { id: 'p_card', hub: 'get', name: 'Card', fileName: 'card.png' })
    const picture = await draw(
      900,
      600,
      `<rect width="900" height="600" fill="#f3ead8"/><circle cx="200" cy="430" r="90" fill="#2266cc"/>
      <text x="450" y="170" font-family="sans-serif" font-weight="700" font-size="90" text-anchor="middle" fill="#d8345f">Big News</text>`,
    )
    await client.send('PUT', '/api/projects/p_card/scan/0', picture, 'image/jpeg')
    const answer = await client.post('/api/projects/p_card/elements', { words: [], names: 'zh' })
    // Names were asked for in Chinese, so the blue circle gets a Chinese title, while the writing
    // is titled with its own letters.
    expect(answer.json.elements).toMatchObject([
      { id: 'E1', kind: 'other', title: '蓝色图形', text: null, solid: true },
      {
        id: 'E2',
        kind: 'flower',
        title: 'Big News',
        text: 'Big News',
        solid: false,
        outline: [{}, {}, {}, {}],
      },
    ])

    // Half of a badge is hidden under something: what lacks is drawn to its full round.
    const half = await draw(
      200,
      200,
      '<rect width="200" height="200"/><path d="M100 20A80 80 0 1 0 180 100L100 100Z" fill="#fff"/>',
    )
    // The element at place 0 of the list is read from still 2 * 0 + 1 = 1, so the half badge has
    // to be sent under that number.
    await client.send('PUT', '/api/projects/p_card/scan/1', half, 'image/jpeg')
    const { pieces } = (await client.post('/api/projects/p_card/complete', { elements: [{ id: 'E1' }] })).json
    // One closed outline of straight lines is expected: it starts with M, ends with Z and has only
    // numbers and L between.
    expect(pieces).toEqual({ E1: [expect.stringMatching(/^M[\d., L]+Z$/)] })
  }))

test('a project keeps its result and choices; its time rises with every change', () =>
  withServer(async server => {
    const client = clientOf(server)
    await client.signIn('mei')
    const times: number[] = []
    const note = (answer: { status: number; json: JsonRecord }) => {
      expect(answer.status).toBe(200)
      times.push((answer.json.project as { updatedAt: number }).updatedAt)
    }
    // The id is also a property that plain objects inherit, so a store that looks ids up
    // carelessly would find a project before one is made.
    const row = { id: 'constructor', hub: 'get', name: 'Trip', folder: '', fileName: 'trip.mp4', duration: 9 }
    note(await client.post('/api/projects', row))
    expect((await client.post('/api/projects', row)).json.project).toMatchObject({ updatedAt: times[0] }) // sent again
    note(await client.send('PATCH', '/api/projects/constructor', { name: 'Trip 2', folder: 'Summer' }))
    const result = { kind: 'get', styles: [] }
    note(await client.send('PUT', '/api/projects/constructor/result', { result, choices: null }))
    const choices = { regular: null, lines: { L01: null } }
    // This answer carries no project, so the time of the change is noted from the read after the
    // restart.
    await client.send('PATCH', '/api/projects/constructor/choices', choices)
    await server.restart()
    const read = await client.get('/api/projects/constructor')
    note(read)
    expect(read.json).toMatchObject({
      project: { name: 'Trip 2', folder: 'Summer', status: 'done', hasResult: true },
      result,
      choices,
    })
    // The set drops equal times, so this fails on a repeated time as well as on one that goes
    // back.
    expect(times).toEqual([...new Set(times)].sort((a, b) => a - b))

    const other = clientOf(server)
    await other.signIn('ada')
    // A stranger gets the same 404 as for a project that does not exist; only taking the id for a
    // new one tells that it is in use.
    expect((await other.get('/api/projects/constructor')).status).toBe(404)
    expect((await other.post('/api/projects', row)).status).toBe(409)
    expect((await other.get('/api/projects')).json.projects).toEqual([])
    expect((await client.send('DELETE', '/api/projects/constructor')).status).toBe(200)
    expect((await client.get('/api/projects/constructor')).status).toBe(404)
  }))

test('work can be stopped, costs nothing then, and is refused without credits', () =>
  withServer(async server => {
    const client = clientOf(server)
    await client.signIn('mei')
    await server.control('settings', { workMs: 60_000 })
    await client.post('/api/projects', { id: 'p_a', hub: 'get', name: 'A', folder: '' })
    await client.send('PUT', '/api/projects/p_a/scan/0', await stillAt(0), 'image/jpeg')
    const body = { frames: [{ i: 0, t: 0 }], from: 0, to: 1, names: 'zh' }
    // Not awaited here: the request stays open until the work ends, and the stop has to come in
    // between.
    const asked = client.post('/api/projects/p_a/segments', body)
    // The hold of 10 shows as 540 - 10 = 530, which tells that the work has begun and can be
    // stopped.
    await expect.poll(async () => (await client.get('/api/credits')).json.balance).toBe(530)
    expect((await client.post('/api/projects/p_a/stop')).json.project).toMatchObject({
      status: 'new',
      endReason: null,
    })
    expect(await asked).toMatchObject({ status: 409, json: { code: 'stopped' } })
    expect((await client.get('/api/credits')).json).toMatchObject({
      balance: 540,
      ledger: [{ state: 'stopped', label: '查找特效 · A', amount: 0 }, {}, {}, {}, {}],
    })
    // One still would cost 1 credit, but 10 are held first, so a balance of 3 is refused.
    await server.control('credits', { account: 'mei', balance: 3 })
    expect(await client.post('/api/projects/p_a/segments', body)).toMatchObject({
      status: 402,
      json: { code: 'credits' },
    })
  }))
