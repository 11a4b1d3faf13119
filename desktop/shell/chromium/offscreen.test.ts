/*
 * Runs offscreen pages in a real browser that beforeAll starts once for all tests. Each test opens
 * pages of its own; openPage puts the extra markup into the query of a ry address, and the handler
 * decodes it and appends it to PAGE. The last test closes the browser and then looks for leftover
 * processes, so it has to stay the last.
 */
import { execFileSync } from 'node:child_process'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startOffscreenPages } from '../../../tools/offscreenPages'
import type { RgbaImage, RyHandler } from '../shell'

/**
 * The pixel checks below rest on this box: in CSS pixels it covers x 10 to 40 and y 20 to 60, and
 * red at 50% comes back with alpha 128.
 */
const PAGE = `<!doctype html><meta charset="utf-8"><style>
  html, body { margin: 0 }
  #root { position: fixed; inset: 0; overflow: hidden; font: 700 30px 'Liberation Sans', serif }
  .half { position: absolute; left: 10px; top: 20px; width: 30px; height: 40px; background: rgb(255 0 0 / 50%) }
</style><div id="root"><div class="half"></div>`

const answerWith =
  (more: string): RyHandler =>
  () => ({
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: PAGE + more,
  })

let pages: Awaited<ReturnType<typeof startOffscreenPages>>
beforeAll(async () => {
  // slice(1) drops the question mark that openPage puts before the encoded markup.
  pages = await startOffscreenPages(request =>
    answerWith(decodeURIComponent(request.query.slice(1)))(request),
  )
})
afterAll(() => pages.close())

async function openPage(body: string, size = { widthPx: 200, heightPx: 100, density: 1 }) {
  const page = await pages.openOffscreen(size)
  await page.load(`ry://gallery/one/?${encodeURIComponent(body)}`)
  return page
}
/**
 * Four bytes a pixel, row after row: at width 202, pixel (40, 60) starts at byte (60 * 202 + 40) *
 * 4 = 48640.
 */
const pixel = ({ width, data }: RgbaImage, x: number, y: number) => [
  ...data.subarray((y * width + x) * 4, (y * width + x) * 4 + 4),
]

test('pictures have exactly the asked size, and empty places stay transparent', async () => {
  const page = await openPage('', { widthPx: 101, heightPx: 75, density: 2 })
  const picture = await page.captureRgba()
  expect([picture.width, picture.height, picture.data.length]).toEqual([202, 150, 202 * 150 * 4])
  // At density 2 the box starts at (20, 40) in picture pixels, so x 40 lies inside it and x 18
  // just outside.
  expect([pixel(picture, 40, 60), pixel(picture, 18, 60)]).toEqual([
    [255, 0, 0, 128],
    [0, 0, 0, 0],
  ])
  // Clips count in picture pixels too. Pixel (1, 2) of this part is (19, 40) of the whole, still
  // empty; (2, 2) is (20, 40), the corner of the box.
  const part = await page.captureRgba({ x: 18, y: 38, width: 7, height: 5 })
  expect([part.width, part.height, pixel(part, 1, 2)[3], pixel(part, 2, 2)[3]]).toEqual([7, 5, 0, 128])

  // A resize names no density and keeps the 2 of the opening: 60 by 50 becomes 120 by 100.
  await page.resize({ widthPx: 60, heightPx: 50 })
  const { width, height } = await sharp(await page.capturePng()).metadata()
  expect([width, height]).toEqual([120, 100])
  await page.close()
})

test('code in the page is awaited, and its errors come back', async () => {
  const page = await openPage('')
  expect(await page.evaluate('new Promise(done => setTimeout(() => done({ sum: 1 + 1 }), 10))')).toEqual({
    sum: 2,
  })
  await expect(page.evaluate('Promise.reject(new TypeError("no letters"))')).rejects.toThrow('no letters')
  // Only the prefix is matched, so any network error that the browser names will do.
  await expect(page.load('http://127.0.0.1:1/')).rejects.toThrow('ERR_')
  await page.close()
})

test('bytes come from the page over a socket that nobody else finds', async () => {
  const page = await openPage('')
  const heard = new Promise<Buffer>(resolve => {
    const path = page.listen(resolve)
    // The path is resolved against the page's own address. The open handler finds the socket again
    // through window.socket.
    const open = `new WebSocket(new URL('${path}', location.href.replace('http', 'ws')))`
    void page.evaluate(
      `void (window.socket = ${open}).addEventListener('open', () => socket.send(Uint8Array.of(0, 255)))`,
    )
  })
  expect([...(await heard)]).toEqual([0, 255])
  // Drops the query and asks for a path that listen never gave out; the handshake has to fail.
  const refused = `new Promise(done => { new WebSocket(location.href.replace('http', 'ws').split('?')[0] + '-/x').onerror = () => done('refused') })`
  expect(await page.evaluate(refused)).toBe('refused')
  await page.close()
})

test('a page that sends what cannot be taken, or opens many sockets, loses them and nothing else', async () => {
  const page = await openPage('')
  const path = page.listen(() => {
    throw new RangeError('no picture')
  })
  const isOpen = () => page.evaluate('sockets.map(socket => socket.readyState === WebSocket.OPEN)')
  // The sockets open one after another, so their order in the list is their age. evaluate does not
  // wait for them; the polling below does.
  await page.evaluate(`
    window.open = () => new Promise(done => {
      const socket = new WebSocket(new URL('${path}', location.href.replace('http', 'ws')))
      socket.onopen = () => done(socket)
    })
    void (async () => { window.sockets = [await open(), await open(), await open()] })()`)
  // Two sockets may stay open at once: the third costs the oldest its place.
  await expect.poll(isOpen).toEqual([false, true, true])
  // The listener throws on these bytes, and only the socket that sent them is closed.
  await page.evaluate('sockets[1].send(new Uint8Array(5))')
  await expect.poll(isOpen).toEqual([false, false, true])
  await page.close()
})

test('one page in an endless loop is closed hard while four others draw', async () => {
  const hung = await openPage('')
  const others = await Promise.all(Array.from({ length: 4 }, () => openPage('')))
  const loop = hung.evaluate('for (;;);')
  // The loop is awaited only further down. Without this handler its rejection could count as
  // unhandled before that.
  loop.catch(() => {})
  const pictures = await Promise.all(others.map(page => page.captureRgba()))
  expect(pictures.map(picture => pixel(picture, 20, 30)[3])).toEqual([128, 128, 128, 128])
  await hung.close()
  // Closing twice must do no harm.
  await hung.close()
  await expect(loop).rejects.toThrow('gone')
  await expect(hung.evaluate('1')).rejects.toThrow()
  await Promise.all(others.map(page => page.close()))
})

test('a page that crashes tells it, and the next one opens', async () => {
  const page = await openPage('')
  // Listens before the crash is set off, so that the event cannot be missed. Loading may fail as
  // well, which does not matter here.
  const gone = new Promise<void>(resolve => page.onGone(resolve))
  await page.load('chrome://crash').catch(() => {})
  await gone
  const next = await openPage('')
  expect(await next.evaluate('1')).toBe(1)
  await next.close()
})

test('a page with a session of its own reaches nothing else', async () => {
  const page = await pages.openOffscreen({
    widthPx: 50,
    heightPx: 50,
    density: 1,
    // Echoes host and path, so that the text of an answer shows which request reached the handler.
    serve: ({ host, path }) => ({
      status: 200,
      headers: { 'content-type': 'text/html' },
      body: `${host}${path}`,
    }),
  })
  await page.load('ry://k1/start')
  // A failed fetch gives null, which no answer of the handler could be mistaken for.
  const loads = (address: string) =>
    page.evaluate(`fetch(${JSON.stringify(address)}).then(a => a.text(), () => null)`)
  expect(await page.evaluate('document.body.innerText')).toBe('k1/start')
  expect(await loads('/letters.ttf')).toBe('k1/letters.ttf')
  expect(await loads('data:,here')).toBe('here')
  // Another port, another site, the member's window page and a local file: each must fail for a
  // page that has its own session.
  for (const address of [
    'http://127.0.0.1:1/',
    'https://example.com/',
    'http://lumaquill.localhost/',
    'file:///etc/hosts',
  ])
    expect(await loads(address), address).toBeNull()
  const picture = await page.captureRgba()
  expect([picture.width, picture.height]).toEqual([50, 50])
  await page.close()
})

test('fonts are those that really drew the text', async () => {
  // The b holds only a space and the script draws nothing, so neither may show up among the uses.
  const page = await openPage(
    'A<i style="font-family:Missing, \'Noto Sans CJK SC\'">中<b> </b></i><script>"no"</script>',
  )
  const uses = await page.fontsUsed()
  expect(uses.map(({ text, asked, faces }) => [text, asked, faces[0]?.custom])).toEqual([
    ['A', '"Liberation Sans", serif', false],
    ['中', 'Missing, "Noto Sans CJK SC"', false],
  ])
  // The bold face comes from the weight 700 in PAGE, and the single glyph is the "A".
  expect(uses[0]!.faces[0]).toMatchObject({
    family: 'Liberation Sans',
    postscript: 'LiberationSans-Bold',
    glyphs: 1,
  })
  await page.close()
})

test('nothing is left of the browser', async () => {
  await pages.close()
  const processes = execFileSync('ps', ['-eo', 'ppid,args'], { encoding: 'utf8' })
  // The first column is the parent's id, so this keeps direct children of the test process that
  // were started with a debugging flag.
  const ours = processes
    .split('\n')
    .filter(line => line.trim().startsWith(`${process.pid} `) && line.includes('remote-debugging'))
  expect(ours).toEqual([])
})
