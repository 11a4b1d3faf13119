import { createHash } from 'node:crypto'
import { closeSync, openSync, readdirSync, readlinkSync, truncateSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Bridge } from '../../bridge/contract'
import { fileResponse } from '../fileResponse'
import { createRyAddress } from '../page/ryAddress'
import type { RyHandler } from '../shell'
import { openTestShell } from '../testShell'

declare const lumaquill: Bridge

const FILM_BYTES = 4 * 1024 ** 3
const html = { 'content-type': 'text/html' }
let opened: Awaited<ReturnType<typeof openTestShell>>
let film = ''

/**
 * The functions travel as source text and run in the frame, so they can use nothing from this
 * module: a constant from here would be undefined there.
 */
const scripts: Record<string, string> = { seek: `(${seek})()`, try: `(${tryEverything})()` }
const serve: RyHandler = request => {
  // For `/0/seek` the name is `seek`, which gives HTML asking for `seek.js`; relative to that
  // address it is `/0/seek.js`, and the second request gets the script.
  const [, , name = ''] = request.path.split('/')
  if (name === 'film') return fileResponse(film, 'video/mp4', request)
  const script = scripts[name.replace('.js', '')]
  if (!script) return { status: 200, headers: {}, body: 'own' }
  if (!name.endsWith('.js')) return { status: 200, headers: html, body: `<script src="${name}.js"></script>` }
  return { status: 200, headers: { 'content-type': 'text/javascript' }, body: script }
}

// These run in effect frames, and tell the page what they found.

async function seek() {
  const left = await fetch('film')
  // One chunk is read and the rest left, so this request keeps its file open until the frame goes.
  await left.body!.getReader().read()
  // Has to equal half of `FILM_BYTES`, where `middle` is written. Both ends of a range count, so
  // `middle + 5` asks for six bytes.
  const middle = 2 * 1024 ** 3
  const part = await fetch('film', { headers: { range: `bytes=${middle}-${middle + 5}` } })
  parent.postMessage([part.status, part.headers.get('content-length'), await part.text()], '*')
}

async function tryEverything() {
  const socketOpens = (address: string) =>
    new Promise(resolve => {
      const socket = new WebSocket(address)
      socket.onopen = () => resolve(true)
      socket.onerror = () => resolve(false)
    })
  const loads = (address: string) =>
    fetch(address).then(
      () => true,
      () => false,
    )
  const found = {
    bridge: 'lumaquill' in window,
    socket: await socketOpens('ws://lumaquill.localhost/-/bridge?key=guess'),
    page: await loads('http://lumaquill.localhost/'),
    otherHost: await loads(location.origin.replace('gallery', 'media')),
    otherEffect: await loads('/other/own'),
    storage: await caches.open('films').then(
      () => true,
      () => false,
    ),
    own: await loads('own'),
  }
  parent.postMessage(found, '*')
}

beforeAll(async () => {
  opened = await openTestShell('', shell => shell.scheme.serve(serve))
  film = join(opened.dir, 'film.mp4')
  const file = openSync(film, 'w')
  // Lengthens the empty file without writing its bytes, so that it takes hardly any space where
  // the file system knows holes.
  truncateSync(film, FILM_BYTES)
  writeSync(file, 'middle', FILM_BYTES / 2)
  closeSync(file)
})
afterAll(() => opened.close())

const openFilms = () =>
  readdirSync('/proc/self/fd').filter(fd => {
    try {
      return readlinkSync(`/proc/self/fd/${fd}`) === film
    } catch {
      // A descriptor can be closed between listing and reading it, as the one that listed the
      // directory is.
      return false
    }
  }).length

/** What a frame at this address tells. */
const framed = (address: string) =>
  opened.page.evaluate(
    ry =>
      new Promise(resolve => {
        const frame = document.createElement('iframe')
        frame.src = lumaquill.ryAddress(ry)
        // Ten frames may report to one page at once, so each promise takes only the message of its
        // own frame.
        addEventListener('message', ({ source, data }) => source === frame.contentWindow && resolve(data))
        document.body.append(frame)
      }),
    address,
  )

test('each host and each effect has a token of its own', () => {
  const toAddress = createRyAddress({ secret: 'run', port: ':81' })
  const token = createHash('sha256').update('run/gallery/aaa').digest('hex').slice(0, 24)
  const [one, other] = ['ry://gallery/aaa/live/index.html?v=1#x', 'ry://gallery/bbb/'].map(toAddress)
  expect(one).toMatch(
    new RegExp(`^http://\\w+\\.gallery-${token}\\.localhost:81/aaa/live/index\\.html\\?v=1#x$`),
  )
  expect(other).not.toContain(token)
  expect(new URL(one!).origin).toBe(new URL(toAddress('ry://gallery/aaa/public/a.png')).origin)
  expect(toAddress('https://example.com/ry://x')).toBe('https://example.com/ry://x')
})

test('seeks in a film of 4 GB read only what is asked for, and dropped requests close it', async () => {
  const { page } = opened
  const before = process.memoryUsage().rss
  // Ten players at once, each left in the middle of the film: more than a browser's connections to one host.
  const parts = await Promise.all(
    Array.from({ length: 10 }, (_, index) => framed(`ry://gallery/${index}/seek`)),
  )
  expect(parts).toEqual(Array(10).fill([206, '6', 'middle']))
  expect(openFilms()).toBeGreaterThanOrEqual(10)
  expect(process.memoryUsage().rss - before).toBeLessThan(200 * 1024 ** 2)
  await page.reload()
  // The closing follows the dropped connections with some delay, so the count is asked for until
  // it is zero.
  await vi.waitFor(() => expect(openFilms()).toBe(0))
})

test('an effect reaches neither the bridge nor other hosts and effects, and leaves nothing on the disk', async () => {
  const found = await framed('ry://gallery/effect/try')
  const closed = { bridge: false, socket: false, page: false, otherHost: false, otherEffect: false }
  expect(found).toEqual({ ...closed, storage: false, own: true })
  expect(await opened.page.evaluate('localStorage.length')).toBe(0) // which the window itself may use
})
