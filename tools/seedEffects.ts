// Fills the shared collection ("Explore") of a running development server with the effects of devserver/effects:
//   npx tsx tools/seedEffects.ts [server address]
// They are built, drawn and sent as an admin's upload is, so that members can download them.

import { createReadStream, existsSync } from 'node:fs'
import { cp, mkdtemp, readFile, rm, stat } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { readJson, writeJson } from '../desktop/main/base/jsonFiles'
import { CONTENT, EFFECT_META, readEffectFile, TEMPLATE } from '../desktop/main/effects/effectFiles'
import { pointPlayer } from '../desktop/main/effects/newEffect'
import { filesHash, sourceFiles } from '../desktop/main/effects/sourceHash'
import { pipeToFfmpeg, run } from '../desktop/main/media/ffmpeg'
import { browserFlags } from '../desktop/shell/chromium/browserFlags'
import {
  type Browser,
  type DevtoolsSession,
  evaluateIn,
  startBrowser,
} from '../desktop/shell/chromium/devtools'
import { findHeadlessBrowser } from '../desktop/shell/chromium/findBrowser'
import { createEffectBuild } from '../shared/effectBuild'
import { type Cue, infoOf, isCue, metaOf, PLAYER_VERSION } from '../shared/effectFormat'
import { asList, asString, isNumber, isRecord, type JsonRecord } from '../shared/narrow'
import { systemTar } from '../shared/platform'
import { holdsOf, standardOf } from '../shared/vocabulary'
import { repoDir } from './build'
import { placeDemoEffects } from './demoEffects'

/** Clips are a quarter of the canvas on each side. */
const clipScale = 4

type Effect = {
  id: string
  name: string
  folder: string
  template: JsonRecord
  type: JsonRecord
  cues: Cue[]
}

export async function seedEffects(server: string, tell: (line: string) => void) {
  const workDir = await mkdtemp(join(tmpdir(), 'lumaquill-effects-'))
  const send = await adminOf(server)
  const { program, flags } = findHeadlessBrowser()
  const browser = await startBrowser(program, [...flags, ...browserFlags(join(workDir, 'browser'))])
  try {
    const build = createEffectBuild(repoDir)
    const effects = placeDemoEffects(join(workDir, 'library')).map(readEffect)
    const pages = await servePages(effects)
    const upload = async (effect: Effect) => {
      const { ok, errors } = await build.buildEffectFolder(effect.folder, effect.id)
      if (!ok) throw new Error(`${effect.name}: ${errors.join('\n')}`)
      await uploadEffect(effect, {
        workDir,
        send,
        draw: () => drawCover(browser, pages.address, effect, workDir),
      })
      tell(effect.name)
    }
    try {
      // Three pages at once keep the drawing and the encoding busy without crowding everything else.
      const waiting = [...effects]
      const worker = async () => {
        for (let effect = waiting.shift(); effect; effect = waiting.shift()) await upload(effect)
      }
      await Promise.all([worker(), worker(), worker()])
    } finally {
      pages.close()
    }
  } finally {
    await browser.close()
    await rm(workDir, { recursive: true, force: true })
  }
}

type Send = (method: string, path: string, body?: unknown, headers?: Record<string, string>) => Promise<void>

async function adminOf(server: string): Promise<Send> {
  const asked = await fetch(`${server}/control/token`, { method: 'POST', body: '{"account":"ada"}' })
  const { token } = (await asked.json()) as { token: string }
  return async (method, path, body, headers = {}) => {
    const isRaw = body instanceof Uint8Array
    const answer = await fetch(server + path, {
      method,
      headers: { 'x-lumaquill-session': token, ...headers },
      body: isRaw ? new Uint8Array(body) : JSON.stringify(body ?? {}),
    })
    if (!answer.ok) throw new Error(`${method} ${path}: ${answer.status} ${await answer.text()}`)
  }
}

function readEffect(folder: string): Effect {
  const jsonIn = (name: string): JsonRecord => {
    const file = readEffectFile(folder, name)
    if (file && 'value' in file && isRecord(file.value)) return file.value
    throw new Error(`${folder}/${name} cannot be read`)
  }
  const template = jsonIn(TEMPLATE)
  const type = asList(template.effects).find(isRecord)
  const id = metaOf(jsonIn(EFFECT_META))?.id
  const cues = asList(jsonIn(CONTENT).cues).filter(isCue)
  if (!type || !id || cues.length === 0) throw new Error(`${folder} has no type, id or cue`)
  return { id, name: basename(folder), folder, template, type, cues }
}

function canvasOf({ template, type }: Effect) {
  const canvas: JsonRecord = { ...(template.canvas as JsonRecord), ...(type.canvas as JsonRecord) }
  const size = (value: unknown, usual: number) => (isNumber(value) ? value : usual)
  return { width: size(canvas.width, 1080), height: size(canvas.height, 1920), fps: size(canvas.fps, 30) }
}

type UploadParts = { workDir: string; send: Send; draw: () => Promise<Cover> }
type Cover = { type: 'image/png' | 'video/webm'; bytes: Buffer }

async function uploadEffect(effect: Effect, { workDir, send, draw }: UploadParts) {
  const { id, name, folder, template, type, cues } = effect
  const stage = join(workDir, `stage-${id}`)
  const files = [
    ...sourceFiles(folder).filter(file => file !== 'notes.md'),
    'live/index.html',
    'live/live.js',
  ]
  for (const file of files) await cp(join(folder, file), join(stage, file))
  pointPlayer(stage, id)
  const hash = filesHash(stage, [...files].sort())
  const record = { id, path: name, player: PLAYER_VERSION, hash }
  writeJson(join(stage, 'pack.json'), record)
  const archive = join(workDir, `${id}.tgz`)
  await run(systemTar(), ['-czf', archive, '-C', stage, '.'])

  const { width, height } = canvasOf(effect)
  const info = infoOf(readJson(join(folder, EFFECT_META)))
  const about = {
    path: name,
    hash,
    summary: asString(template.summary).slice(0, 500),
    still: template.still === true,
    effects: 1,
    cues: cues.length,
    width,
    height,
    player: PLAYER_VERSION,
    ...info,
    tags: standardOf(info.keywords ?? []).slice(0, 12),
    holds: holdsOf(cues),
    section: info.section === 'subtitle' ? 'subtitle' : 'special',
  }
  const meta = Buffer.from(JSON.stringify(about)).toString('base64url')
  const path = `/api/effects/${id}`
  await send('PUT', `${path}/pack`, await readFile(archive), {
    'content-type': 'application/gzip',
    'x-effect-meta': meta,
  })
  const cover = await draw()
  const clip = cover.type === 'video/webm'
  const cls = asString(type.class)
  const preview = { class: cls, name: asString(type.name) || name, count: cues.length, width, height, clip }
  await send('PUT', `${path}/previews`, { hash, previews: [preview] })
  if (clip) await send('PUT', `${path}/previews/0`, cover.bytes, { 'content-type': cover.type })
  await send('PUT', `${path}/cover`, cover.bytes, { 'content-type': cover.type })
  await send('POST', `${path}/publish`)
}

/** The page finds its files under "/<effect id>/", as it does in the application. */
async function servePages(effects: Effect[]) {
  const types = new Map([
    ['html', 'text/html; charset=utf-8'],
    ['js', 'text/javascript; charset=utf-8'],
    ['png', 'image/png'],
    ['svg', 'image/svg+xml'],
  ])
  const server = createServer(async (request, response) => {
    const path = decodeURIComponent(new URL(request.url ?? '/', 'http://pages').pathname)
    const effect = effects.find(({ id }) => path.startsWith(`/${id}/`))
    const file = effect && join(effect.folder, path.slice(effect.id.length + 2))
    if (!file || !existsSync(file) || !(await stat(file)).isFile()) {
      response.writeHead(404).end()
      return
    }
    const type = types.get(file.slice(file.lastIndexOf('.') + 1))
    response.writeHead(200, type ? { 'content-type': type } : {})
    createReadStream(file).pipe(response)
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  return {
    address: `http://127.0.0.1:${port}`,
    close: () => {
      server.close()
      server.closeAllConnections()
    },
  }
}

async function drawCover(browser: Browser, pages: string, effect: Effect, workDir: string): Promise<Cover> {
  const { width, height, fps } = canvasOf(effect)
  const even = (size: number) => Math.floor(size / clipScale / 2) * 2
  const size = { width: even(width), height: even(height) }
  // Tabs of one window would wait for each other.
  const target = await browser.devtools.send('Target.createTarget', { url: 'about:blank', newWindow: true })
  const targetId = asString(target.targetId)
  const page = await browser.devtools.attach(targetId)
  try {
    await page.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false })
    await page.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } })
    await page.send('Page.navigate', { url: `${pages}/${effect.id}/live/index.html?export` })
    const frames = Number(await evaluateIn(page, untilReady))
    if (effect.template.still === true) return { type: 'image/png', bytes: await capture(page, 0) }
    const file = join(workDir, `${effect.id}.webm`)
    const input = [
      '-y',
      '-loglevel',
      'error',
      '-f',
      'image2pipe',
      '-framerate',
      String(fps),
      '-c:v',
      'png',
      '-i',
      '-',
    ]
    const quality = ['-crf', '32', '-b:v', '0', '-cpu-used', '3', '-row-mt', '1', '-auto-alt-ref', '0']
    const encode = [...input, '-c:v', 'libvpx-vp9', '-pix_fmt', 'yuva420p', ...quality, '-an', file]
    await pipeToFfmpeg(encode, async write => {
      for (let frame = 0; frame < frames; frame++) await write(await capture(page, frame))
    })
    return { type: 'video/webm', bytes: await readFile(file) }
  } finally {
    await browser.devtools.send('Target.closeTarget', { targetId })
  }
}

const untilReady = `new Promise((done, failed) => {
  const started = Date.now()
  const look = () => {
    if (window.__lq?.player.current) done(window.__lq.frames)
    else if (Date.now() - started > 20000) failed(new Error('The page never showed its effect'))
    else setTimeout(look, 20)
  }
  look()
})`

async function capture(page: DevtoolsSession, frame: number): Promise<Buffer> {
  await evaluateIn(
    page,
    `new Promise(done => { window.__lq.player.current.seekTo(${frame}); requestAnimationFrame(() => requestAnimationFrame(done)) })`,
  )
  const shot = await page.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true })
  return Buffer.from(asString(shot.data), 'base64')
}

if (process.argv[1] && resolve(process.argv[1]) === import.meta.filename) {
  const server = (process.argv[2] ?? process.env.LUMAQUILL_SERVER ?? 'http://127.0.0.1:8800').replace(
    /\/+$/,
    '',
  )
  await seedEffects(server, name => console.log(`In the collection: ${name}`))
}
