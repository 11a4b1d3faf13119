import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { BuildOptions } from 'esbuild'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { adaptedPage, forExport } from '../exportMode'
import { SPEC } from '../playerPage'
import { createEffectBuild } from './effectBuild'

const onBundled = vi.hoisted(() => ({ act: () => {} }))
vi.mock('esbuild', async original => {
  const bundler = await original<typeof import('esbuild')>()
  const build = (options: BuildOptions) => bundler.build(options).finally(() => onBundled.act())
  return { ...bundler, build }
})

const appDir = fileURLToPath(new URL('../..', import.meta.url))
const { buildEffectFolder, bundlePage } = createEffectBuild(appDir)

let parent: string
let folder: string
beforeEach(() => {
  parent = mkdtempSync(join(tmpdir(), 'build-'))
  folder = join(parent, 'Effect')
  put('template.json', '{}')
})
afterEach(() => rmSync(parent, { recursive: true }))

function put(path: string, text: string) {
  mkdirSync(join(folder, path, '..'), { recursive: true })
  writeFileSync(join(folder, path), text)
}
/** The target counts from the folder around the effect's. */
function link(path: string, target: string) {
  mkdirSync(join(folder, path, '..'), { recursive: true })
  rmSync(join(folder, path), { force: true })
  symlinkSync(resolve(parent, target), join(folder, path))
}
const modifiedMs = (path: string) => statSync(join(folder, path)).mtimeMs
const PAGE = '// LQ_EXPORT\nimport "./Effect"\nimport "remotion"\nimport "@remotion/player"\n'

test('a build lists what it read, and what is saved meanwhile is newer', async () => {
  put('src/Live.tsx', PAGE)
  put('notes.json', '[1]')
  put('src/Effect.tsx', 'import notes from "../notes.json"; console.log(notes)')
  const building = buildEffectFolder(folder, '0123456789')
  await wait(40)
  put('template.json', '{ "name": "saved while the bundler ran" }')
  expect(await building).toEqual({ ok: true, errors: [] })
  expect(JSON.parse(readFileSync(join(folder, 'live/build.json'), 'utf8'))).toEqual({
    lumaquill: 1,
    player: 1,
    inputs: ['notes.json', 'src/Effect.tsx', 'src/Live.tsx'],
    times: ['notes.json', 'src/Effect.tsx', 'src/Live.tsx'].map(path => Math.round(modifiedMs(path))),
  })
  expect(modifiedMs('src/Effect.tsx')).toBeLessThanOrEqual(modifiedMs('live/build.json'))
  expect(modifiedMs('template.json')).toBeGreaterThan(modifiedMs('live/build.json'))
  expect(readFileSync(join(folder, 'live/index.html'), 'utf8')).toContain(
    'window.remotion_staticBase="/0123456789/public";',
  )
})

test('errors tell the file, the place and the line', async () => {
  expect((await buildEffectFolder(folder, 'x')).errors[0]).toMatch(/^src\/Live.tsx is missing/)
  put('src/Live.tsx', `${PAGE}const a = ;`)
  put('src/Effect.tsx', '\nimport { Video } from "remotion"; Video()')
  const { ok, errors } = await buildEffectFolder(folder, 'x')
  expect(ok).toBe(false)
  expect(errors[0]).toBe('src/Live.tsx:5:10 Unexpected ";"\n    const a = ;')
  put('src/Live.tsx', PAGE)
  expect((await buildEffectFolder(folder, 'x')).errors).toEqual([
    expect.stringMatching(/^src\/Effect.tsx:2:9 No matching export in .* for import "Video"\n {4}import/),
  ])
  expect(existsSync(join(folder, 'live'))).toBe(false)
})

const SECRET = 'hunter2'
const extending = (path: string) => ({ 'tsconfig.json': JSON.stringify({ extends: path }) })
const mapping = { 'tsconfig.json': '{"compilerOptions":{"paths":{"@/*":["../outside/*"]}}}' }
type Attempt = { code: string; files?: Record<string, string>; links?: Record<string, string> }

test.each<Attempt>([
  { code: 'import a from "../../outside/diary.txt"; console.log(a)' },
  { code: 'import a from "../../outside/diary.txt" with { type: "bytes" }; console.log(a)' },
  { code: 'import a from "../../outside/diary.txt" with { type: "json" }; console.log(a)' },
  { code: 'import a from "../../outside/keys.json"; console.log(a)' },
  { code: 'try { console.log(require("../../outside/keys.json")) } catch {}' },
  { code: 'import("../../outside/" + location.hash + ".json").then(console.log)' },
  { code: 'console.log(require("../../outside/" + location.hash))' },
  { code: 'import a from "@/diary.txt"; console.log(a)', files: mapping },
  { code: 'console.log(<a />)', files: extending('../outside/diary.txt') },
  { code: 'import "./a.css"', files: { 'src/a.css': '@import "../../outside/diary.txt"' } },
  { code: 'import a from "../../outside"; console.log(a)' }, // its package.json is read on the way
  { code: 'import a from "./a.txt"; console.log(a)', links: { 'src/a.txt': 'outside/diary.txt' } },
  { code: 'import a from "./a/keys.json"; console.log(a)', links: { 'src/a': 'outside' } },
  { code: 'import a from "./a"; console.log(a)', links: { 'src/a/package.json': 'outside/diary.txt' } },
  { code: '', links: { 'src/Live.tsx': 'outside/diary.txt' } },
])('an effect cannot read a file outside of its folder: $code $files $links', async attempt => {
  const { code, files = {}, links = {} } = attempt
  put('../outside/diary.txt', `${SECRET} = my diary // LQ_EXPORT`)
  put('../outside/keys.json', `{"key":"${SECRET}"}`)
  put('../outside/package.json', `"${SECRET}" {`)
  put('src/Live.tsx', `${PAGE}${code}`)
  put('src/Effect.tsx', '')
  for (const [path, text] of Object.entries(files)) put(path, text)
  for (const [path, target] of Object.entries(links)) link(path, target)
  const { ok, errors } = await buildEffectFolder(folder, 'x')
  expect([ok, existsSync(join(folder, 'live'))]).toEqual([false, false])
  expect(errors.join()).toMatch(/lies outside/)
  expect(errors.join()).not.toContain(SECRET)
})

test('a build writes into its own folder only', async () => {
  put('src/Live.tsx', PAGE)
  put('src/Effect.tsx', '')
  put('../outside/index.html', 'kept')
  link('live', 'outside')
  await expect(buildEffectFolder(folder, 'x')).rejects.toThrow('live is a link that leads out of its folder')
  rmSync(join(folder, 'live'))
  link('live/live.js.part', 'outside/index.html')
  expect((await buildEffectFolder(folder, 'x')).ok).toBe(true)
  expect(readFileSync(join(parent, 'outside', 'index.html'), 'utf8')).toBe('kept')
})

test('folders behind links are what they lead to', async () => {
  put('src/Live.tsx', `${PAGE}import a from "./a.json"; console.log(a)`)
  put('src/Effect.tsx', '')
  put('data/a.json', '["own"]')
  link('src/a.json', 'Effect/data/a.json')
  link('../app', appDir)
  link('../Effects', '.')
  const linked = createEffectBuild(join(parent, 'app'))
  expect(await linked.buildEffectFolder(join(parent, 'Effects', 'Effect'), 'x')).toEqual({
    ok: true,
    errors: [],
  })
  expect(readFileSync(join(folder, 'live/live.js'), 'utf8')).toContain('"own"')
})

test('fonts that the template asks for are brought, the member’s own stay', async () => {
  put(
    'template.json',
    '{"tokens":{"a":{"file":"fonts/Anton-Regular.ttf"},"b":{"file":"fonts/Poppins-SemiBold.ttf"}}}',
  )
  put('public/fonts/Anton-Regular.ttf', 'edited')
  put('src/Live.tsx', PAGE)
  put('src/Effect.tsx', '')
  await buildEffectFolder(folder, 'x')
  expect(readFileSync(join(folder, 'public/fonts/Anton-Regular.ttf'), 'utf8')).toBe('edited')
  for (const file of ['Anton-OFL.txt', 'Poppins-SemiBold.ttf', 'Poppins-OFL.txt']) {
    expect(statSync(join(folder, 'public/fonts', file)).size).toBeGreaterThan(1000)
  }
})

test('a folder that is renamed or becomes a group during its build gets no page', async () => {
  put('src/Live.tsx', PAGE)
  put('src/Effect.tsx', '')
  const away = join(parent, 'Renamed')
  const buildMeanwhile = (act: () => void) => {
    onBundled.act = () => {
      onBundled.act = () => {}
      act()
    }
    return buildEffectFolder(folder, 'x')
  }
  expect(await buildMeanwhile(() => renameSync(folder, away))).toMatchObject({ ok: false })
  expect(existsSync(folder)).toBe(false)

  renameSync(away, folder)
  const becomeGroup = () => {
    renameSync(folder, away)
    mkdirSync(folder)
    renameSync(away, join(folder, 'Title'))
  }
  expect(await buildMeanwhile(becomeGroup)).toMatchObject({ ok: false })
  expect(readdirSync(folder)).toEqual(['Title'])
})

test('a page takes texts for files', async () => {
  const page = { dir: folder, contents: 'import { a } from "./values"; console.log(a)' }
  expect(
    await bundlePage({ ...page, virtual: { './values': 'export const a: string = "given"' } }),
  ).toContain('given')
  await expect(bundlePage(page)).rejects.toThrow('page.tsx:1:18 Could not resolve "./values"\n    import')
})

type SpecModule = Record<'FONTS' | 'FPS' | 'cues', unknown> & {
  resolve: (value: unknown) => unknown
  part: (name: string) => (property: string) => unknown
  ease: (name: string, t: number) => number
  rand: (...keys: number[]) => number
}

test('what effects read their values with', async () => {
  put(
    'template.json',
    '{"tokens":{"a":{"value":"#f00"},"b":{"value":"Inter","file":"b.ttf"},"serif":{"file":"c.ttf"}},"parts":{"title":{"styles":{"size":null,"font":"$serif"}},"bare":{}}}',
  )
  put('content.json', '{}')
  put('src/spec.ts', SPEC)
  const script = await bundlePage({
    dir: folder,
    contents: 'import * as spec from "./src/spec"; globalThis.tell(spec)',
  })
  const { resolve, part, FONTS, FPS, cues, ease, rand } = await new Promise<SpecModule>(tell =>
    new Function('globalThis', script)({ tell }),
  )
  expect(resolve(['$a', 3, '$b', 'plain'])).toEqual(['#f00', 3, 'b', 'plain'])
  // The browser's own serif must not hide the file.
  expect([part('title')('font'), FONTS]).toEqual([
    'font-serif',
    [
      ['b', 'b.ttf'],
      ['font-serif', 'c.ttf'],
    ],
  ])
  expect([part('title')('size'), FPS, cues]).toEqual([null, 30, []])
  expect(() => resolve('$none')).toThrow('template.json has no token $none')
  expect(() => part('bare')).toThrow('template.json has no part bare')
  expect(() => part('title')('color')).toThrow('template.json: title has no color')
  expect([ease('ease-out-back', 2), ease('unknown', 0.3)]).toEqual([1, 0.3])
  expect([rand(), rand(1), rand(1.0004), rand(1, 2), rand(2, 1)]).toEqual([
    0.6261, 0.8727, 0.8727, 0.8229, 0.5973,
  ])
})

const OLDER = `import { Player } from '@remotion/player'

function Page() {
  if (ready || late) player.current?.play();
  if (!ready) return null;
  return <Player
    fps={FPS}
    durationInFrames={Math.round(cue.end * FPS)}
    compositionWidth={canvas.width}
    compositionHeight={canvas.height}
    controls={wide && "$&"}
    loop

    ref={player} />
}`

test('an older page learns export mode, line by line', () => {
  const adapted = forExport(OLDER)
  const lines = adapted.ok ? adapted.text.split('\n') : []
  expect(lines.length).toBe(OLDER.split('\n').length)
  expect(lines[0]).toMatch(/^const LQ_EXPORT = .*; import \{ Player/)
  expect(lines[3]).toBe('  if ((ready || late) && !LQ_EXPORT) player.current?.play();')
  expect(lines[4]).toBe(
    '  window.__lq = { cue, fps: FPS, frames: Math.round(cue.end * FPS), width: canvas.width, height: canvas.height, player }; if (!ready) return null;',
  )
  expect(lines.slice(10, 12)).toEqual([
    '    controls={!LQ_EXPORT && (wide && "$&")}',
    '    loop={!LQ_EXPORT}',
  ])
  expect(adaptedPage(`// LQ_EXPORT\n${OLDER}`)).toEqual({ ok: true, text: `// LQ_EXPORT\n${OLDER}` })
})

test.each([
  {
    change: ['    loop\n', '    loop={true}\n'],
    error: 'src/Live.tsx: /^(\\s*)loop\\s*$/m matched 0 times (expected once). Lumaquill expects either',
  },
  { change: ['    loop\n', '    loop\n    controls\n'], error: 'matched 2 times (expected once). ' },
  {
    change: ['    fps={FPS}\n', ''],
    more: ['compositionHeight', 'height'],
    error: 'src/Live.tsx has no fps={…}, compositionHeight={…} line. Lumaquill expects either',
  },
])('an older page of another shape: $error', ({ change: [from, to], more = ['', ''], error }) => {
  const adapted = forExport(OLDER.replace(from!, to!).replace(more[0]!, more[1]!))
  expect(adapted).toEqual({ ok: false, error: expect.stringContaining(error) })
})
