import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createKeptFrames } from './keptFrames'
import { createRyScheme } from './ryScheme'

let dir = ''
beforeAll(() => {
  dir = mkdtempSync(join(tmpdir(), 'lumaquill-'))
  for (const file of ['p1/frames/0.00.jpg', 'p1/frames/3.50.jpg', 'p1/scan/0.20.jpg', 'p1/video.MOV']) {
    mkdirSync(join(dir, file, '..'), { recursive: true })
    // Five bytes for each file, which the range asked of the video further down counts on.
    writeFileSync(join(dir, file), 'bytes')
  }
})
afterAll(() => rmSync(dir, { recursive: true, force: true }))

const ask = (address: string, range: string | null = null) => {
  // Taken apart as an http address; the query keeps its question mark, as the clip key and
  // URLSearchParams both accept.
  const { host, pathname, search } = new URL(address.replace('ry:', 'http:'))
  return { host, path: pathname, query: search, range, signal: new AbortController().signal }
}

// Null means refused before the server is asked: capitals in a pack id, a preview index of four
// digits, a path outside the frames. 'constructor' is a name that plain objects inherit, and it
// must not be found among the hosts.
test.each([
  { address: 'ry://effect-cover/0123456789', asks: '/api/effects/0123456789/cover' },
  { address: 'ry://effect-cover/ABCDEF0123', asks: null },
  { address: 'ry://effect-preview/0123456789/12', asks: '/api/effects/0123456789/previews/12' },
  { address: 'ry://effect-preview/0123456789/1000', asks: null },
  { address: 'ry://agent-image/a_x/3', asks: '/api/agent/a_x/images/3' },
  { address: 'ry://run-image/a_x/still/12', asks: '/api/runs/a_x/images/still/12' },
  { address: 'ry://chat-image/ci_9', asks: '/api/chat/images/ci_9' },
  { address: 'ry://server/api/projects/p_1/frames/3', asks: '/api/projects/p_1/frames/3' },
  { address: 'ry://server/api/projects/p_1/result', asks: null },
  { address: 'ry://constructor/x', asks: null },
])('$address asks the server for $asks', async ({ address, asks }) => {
  const asked: string[] = []
  const serve = createRyScheme({
    serverFile: async path => {
      asked.push(path)
      return new Response('png')
    },
  })
  expect((await serve(ask(address))).status).toBe(asks ? 200 : 404)
  expect(asked).toEqual(asks ? [asks] : [])
})

test('a clip of the server can be sought in, and is fetched once', async () => {
  let fetches = 0
  const serve = createRyScheme({
    serverFile: async () => {
      fetches++
      return new Response('0123456789', { headers: { 'content-type': 'video/webm' } })
    },
  })
  const address = 'ry://effect-preview/0123456789/0'
  // Asked together, the second request joins the load of the first and cuts its own range from the
  // same bytes.
  const [whole, part] = await Promise.all([serve(ask(address)), serve(ask(address, 'bytes=4-5'))])
  expect(whole).toMatchObject({ status: 200, headers: { 'cache-control': 'max-age=86400' } })
  expect(part).toMatchObject({ status: 206, headers: { 'content-range': 'bytes 4-5/10' } })
  // By now the load is over, so this comes from the clip cache. The last byte is the character
  // '9', which is 57.
  expect((await serve(ask(address, 'bytes=-1'))).body).toEqual(new Uint8Array([57]))
  expect(fetches).toBe(1)
})

test('files of this computer', async () => {
  const files = {
    workDir: (id: string) => join(dir, id),
    videoPathOf: (id: string) => (id === 'p1' ? join(dir, 'p1/video.MOV') : null),
  }
  // The frames folder exists already, so the file can be written without making it first.
  const takeFrame = async (_video: string, atSeconds: number, _heightPx: number, file: string) =>
    atSeconds < 5 && writeFileSync(file, 'jpeg')
  const serve = createRyScheme({
    serverFile: async () => new Response('no', { status: 500 }),
    ...files,
    keptFrame: createKeptFrames({
      ...files,
      videoSeconds: async () => 5,
      dropOutdated: async () => {},
      takeFrame,
    }),
    projectFile: (id, path) => ({ file: join(dir, id, path), type: 'video/mp4' }),
    adminCode: async () => null,
  })
  const statuses = async (...addresses: string[]) =>
    Promise.all(addresses.map(async address => (await serve(ask(address))).status))
  expect(await statuses('ry://frame/p1/0?t=0', 'ry://frame/p1/7?t=3.5', 'ry://scan/p1/1?t=0.2')).toEqual([
    200, 200, 200,
  ])
  // A still that is not there any more comes from the video.
  expect(await statuses('ry://frame/p1/7?t=4', 'ry://frame/p2/7?t=4')).toEqual([200, 404])
  // '../0' is no number, so no file name is ever made of it; p2 has no video.
  expect(await statuses('ry://frame/p1/0?t=../0', 'ry://media/p2')).toEqual([404, 404])
  // No gallery source is given here, and the admin source answers null.
  expect(await statuses('ry://gallery/e/live/', 'ry://admin/users.js')).toEqual([404, 404])
  // '%2E' is decoded to a dot and finds the file, while '%ff' is no valid UTF-8 and makes the
  // decoding throw.
  expect(await statuses('ry://project-file/p1/video%2EMOV', 'ry://project-file/p1/%ff')).toEqual([200, 404])
  expect(await statuses('ry://chat-image/ci_1')).toEqual([404])

  // The last two of five bytes are 3 and 4. The ending is in capitals and must still give the
  // QuickTime type.
  const video = await serve(ask('ry://media/p1', 'bytes=-2'))
  expect(video.headers).toMatchObject({ 'content-type': 'video/quicktime', 'content-range': 'bytes 3-4/5' })
  expect(video.headers).not.toHaveProperty('access-control-allow-origin')
  expect((await serve(ask('ry://frame/p1/0?t=0'))).headers['access-control-allow-origin']).toBe('*')
})

test('four frames are taken at once, each once, and a failed one is tried again', async () => {
  // Each frame being taken parks its release function here, so the test decides when one ends.
  const waiting: (() => void)[] = []
  const taken: string[] = []
  let broken = true
  const keptFrame = createKeptFrames({
    workDir: id => join(dir, 'kept', id),
    videoPathOf: () => 'video.mp4',
    videoSeconds: async () => 32,
    dropOutdated: async () => {},
    takeFrame: async (_video, atSeconds, _heightPx, file) => {
      // With 32 seconds and 16 stills, index i lies at 2i + 1 seconds, so second 1 is index 0, the
      // one that fails.
      taken.push(`${atSeconds}`)
      await new Promise<void>(go => waiting.push(go))
      if (atSeconds === 1 && broken) throw new Error('no frame')
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, 'jpeg')
    },
  })
  const serve = createRyScheme({ serverFile: async () => null, keptFrame })
  const tick = () => new Promise(resolve => setTimeout(resolve, 5))
  const strip = async (item: string) => (await serve(ask(`ry://strip/p1/${item}`))).status

  const all = Promise.all([...Array(16).keys()].map(index => strip(String(index))))
  // '00' is the number 0 and leads to the same file as '0', so it waits for that job and shares
  // its failure.
  const twice = strip('00')
  await tick()
  // Four slots are taken and the other twelve wait; letting one go lets exactly one more in.
  expect(taken).toHaveLength(4)
  waiting.shift()!()
  await tick()
  expect(taken).toHaveLength(5)
  // Releases one frame after another until all sixteen have begun and none is parked.
  while (taken.length < 16 || waiting.length > 0) {
    waiting.shift()?.()
    await tick()
  }
  expect(await all).toEqual([404, ...Array(15).fill(200)])
  expect(await twice).toBe(404)
  // 16 is past the last index, and '015' has a digit too many.
  expect([await strip('16'), await strip('015')]).toEqual([404, 404])

  broken = false
  // The failed job has left the map of jobs under way and wrote no file, so this request takes the
  // frame anew.
  const again = strip('0')
  await tick()
  waiting.shift()!()
  expect(await again).toBe(200)
  expect(await strip('05')).toBe(200)
  // Sixteen first tries and one repeat: '05' was served from the kept file of index 5.
  expect(taken).toHaveLength(17)
})
