/*
 * Tests the pages and stills of link against a running kit that all tests share. The kit is linked
 * before the first test, because openPage and renderStills throw while no link is set. Files for
 * the tests go to one temporary folder, which is removed after the kit is closed. Each test opens
 * what it needs itself and closes its own pages.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openKit } from '../../../tools/openKit'
import { newEffect } from '../effects/library/newEffect'
import { openPage, renderStills } from './link'

let home: string
let kit: Awaited<ReturnType<typeof openKit>>
beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'kit-'))
  kit = await openKit()
  kit.linkHere()
})
afterAll(async () => {
  await kit.close()
  rmSync(home, { recursive: true, force: true })
})

test('a page has the asked size to the pixel, and half a colour stays that colour', async () => {
  // The square covers x 2870 to 2878 and y 1880 to 1888, so one row and one column of the page
  // stay empty beyond it.
  const html = `<!doctype html><style>body{margin:0}</style>
    <div style="position:absolute;left:2870px;top:1880px;width:9px;height:9px;background:rgb(255 0 0/50%)">`
  const page = await openPage({ html })
  await page.size(2880, 1890)
  const { width, height, data } = await page.shot(2880, 1890)
  expect([width, height, data.length]).toEqual([2880, 1890, 2880 * 1890 * 4])
  // The data holds four bytes for each pixel, row by row, so pixel (2872, 1882) begins at (1882 *
  // 2880 + 2872) * 4.
  const pixel = (x: number, y: number) => [...data.subarray((y * width + x) * 4, (y * width + x) * 4 + 4)]
  // Half of 255 is 127.5, which comes out as 128. Red stays 255, so colours are not multiplied by
  // their alpha. The second pixel is the last of the picture, just outside the square.
  expect([pixel(2872, 1882), pixel(2879, 1889)]).toEqual([
    [255, 0, 0, 128],
    [0, 0, 0, 0],
  ])
  // Closing twice must not fail; only using the page afterwards does.
  await page.close()
  await page.close()
  await expect(page.evaluate('1')).rejects.toThrow('the page is closed')
})

test('a page reaches the files it was given', async () => {
  const folder = join(home, 'public')
  mkdirSync(folder)
  writeFileSync(join(folder, 'ä 1.svg'), '<svg/>')
  writeFileSync(join(home, 'secret.json'), '{}')
  // The target is relative to the link's own folder, so it leads to the file outside of public.
  symlinkSync('../secret.json', join(folder, 'linked.json'))
  const page = await openPage({
    html: '<script src="/fit.js"></script>',
    texts: { '/fit.js': 'window.ran = true' },
    files: { '/font/3': join(home, 'secret.json') },
    dirs: { '/public/': folder },
  })
  // A fetch that fails altogether gives null, which keeps it apart from an answer with status 404.
  const load = (address: string) =>
    page.evaluate(
      `fetch('${address}').then(answer => answer.status + ' ' + answer.headers.get('content-type'), () => null)`,
    )
  expect(await page.evaluate('window.ran')).toBe(true)
  expect(await load('/public/%C3%A4%201.svg')).toBe('200 image/svg+xml')
  // The same file that is refused below may be loaded here, because it was given under this
  // address. The address has no extension, so the type comes from the file's name.
  expect(await load('/font/3')).toBe('200 application/json')
  // In turn: an encoded step out of the folder, a link that leads out of it, the folder itself, a
  // file that does not exist, and an address nobody gave.
  const refused = [
    '/public/%2e%2e%2fsecret.json',
    '/public/linked.json',
    '/public/',
    '/public/none.png',
    '/other',
  ]
  for (const address of refused) expect(await load(address), address).toMatch(/^404/)
  expect(await load('https://example.com/')).toBeNull()
  await page.close()
})

test('frames of a cue are drawn by the effect’s own player', async () => {
  const { dir } = newEffect(home, 'Title', { kind: 'new' }, '', { width: 64, height: 36, fps: 30 })
  // From 1 s to 3 s at 30 fps the cue has 60 frames, 0 to 59, so 60 and -1 below are left out of
  // the answer.
  writeFileSync(
    join(dir, 'content.json'),
    JSON.stringify({ cues: [{ id: 'a', class: 'a', start: 1, end: 3 }] }),
  )
  const stills = await renderStills(dir, 0, [0, 5, 59, 60, -1], join(home, 'stills'))
  expect([...stills.keys()]).toEqual([0, 5, 59])
  const size = ['-v', 'error', '-show_entries', 'stream=width,height', '-of', 'csv=p=0']
  expect(execFileSync('ffprobe', [...size, stills.get(59)!], { encoding: 'utf8' }).trim()).toBe('64,36')

  // The source no longer parses, so the error must carry the bundler's message with the path of
  // the file.
  writeFileSync(join(dir, 'src/Effect.tsx'), 'const a = ;')
  await expect(renderStills(dir, 0, [0], join(home, 'stills'))).rejects.toThrow(
    /^the build failed:\nsrc\/Effect/,
  )
})
