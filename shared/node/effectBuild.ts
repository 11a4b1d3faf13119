// Bundles what an effect folder holds into the page that plays it. Core and analysis kit both build with this.

import { createHash } from 'node:crypto'
import {
  constants,
  copyFileSync,
  existsSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, resolve, sep } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { BuildOptions, Message, Metafile, Plugin } from 'esbuild'
import { PLAYER_VERSION } from '../effectFormat'
import { adaptedPage } from '../exportMode'
import { asList, isRecord, messageOf } from '../narrow'
import { livePage } from '../playerPage'
import { packageDir, unpacked } from './platform'
import { readRecord } from './readEffectFile'
import { leadsInto, makeInside, realPath } from './realPlace'

export type BuildAnswer = { ok: boolean; errors: string[] }

export type PageSource = {
  /** Where the page's imports are resolved from. */
  dir: string
  contents: string
  /** Texts that stand in for files: "./name" to its TypeScript source. */
  virtual?: Record<string, string>
}

export type EffectBuild = ReturnType<typeof createEffectBuild>

const NO_LIVE_SOURCE = 'src/Live.tsx is missing: it is the player page (a Remotion <Player> drawing one cue)'

// File times of some systems lag the clock by up to so much.
const FILE_CLOCK_LAG_MS = 20

/** The application's folder holds the framework that effects are written against, and the fonts they may ask for. */
export function createEffectBuild(appDir: string) {
  const fontsDir = unpacked(join(appDir, 'shared', 'fonts'))
  const filmDir = unpacked(join(appDir, 'film'))
  const inPageDir = unpacked(join(appDir, 'in-page'))
  const options = bundleOptions(filmDir)
  const readerOf = (folder: string) => createReader(folder, [filmDir, inPageDir, ...options.nodePaths])

  /**
   * Brings the fonts that the template asks for and the application has, and answers their paths. A file the effect
   * has stays its own.
   */
  function bringFonts(folder: string): string[] {
    const catalogue = asList(readRecord(fontsDir, 'fonts.json')?.fonts).filter(isRecord)
    const tokens = readRecord(folder, 'template.json')?.tokens
    const asked = new Set(
      Object.values(isRecord(tokens) ? tokens : {}).map(token => isRecord(token) && token.file),
    )
    return catalogue
      .filter(font => asked.has(font.file as string))
      .flatMap(({ file, license }) => [file, license])
      .flatMap(path => {
        const target = `public/${path}`
        if (typeof path !== 'string' || existsSync(join(folder, target))) return []
        makeInside(folder, dirname(target))
        const source = join(fontsDir, path.replace(/^fonts\//, ''))
        copyFileSync(source, join(folder, target), constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL)
        return target
      })
  }

  /** Builds live/ of an effect folder. Until that has worked, the page built before stays as it is. */
  async function buildEffectFolder(folder: string, id: string): Promise<BuildAnswer> {
    const failed = (...errors: string[]): BuildAnswer => ({ ok: false, errors })
    const liveSource = join(folder, 'src', 'Live.tsx')
    if (!existsSync(liveSource)) return failed(NO_LIVE_SOURCE)
    // The build counts as made at this moment: whatever is saved from now on is newer, also while the bundler runs.
    const startedMs = Date.now() + 1
    await wait(FILE_CLOCK_LAG_MS)
    bringFonts(folder)
    // The bundler names files by their real path.
    const root = realPath(folder)
    const reader = readerOf(root)
    if (!reader.mayRead(liveSource)) return failed(`src/Live.tsx: ${OUTSIDE}`)
    const page = adaptedPage(readFileSync(liveSource, 'utf8'))
    if (!page.ok) return failed(page.error)

    const { build } = await import('esbuild')
    let bundle: { outputFiles: { path: string; contents: Uint8Array }[]; metafile: Metafile }
    try {
      bundle = await build({
        ...options,
        stdin: {
          contents: page.text,
          resolveDir: join(root, 'src'),
          sourcefile: 'Live.tsx',
          loader: 'tsx',
        },
        absWorkingDir: root,
        outfile: join(root, 'live', 'live.js'),
        write: false,
        metafile: true,
        plugins: [reader.plugin],
      })
    } catch (error) {
      return { ok: false, errors: reader.errorsOf(error) }
    }
    const script = bundle.outputFiles.find(file => file.path.endsWith('.js'))?.contents
    if (!script) return failed('esbuild wrote no live.js')

    const own = Object.keys(bundle.metafile.inputs).filter(path => !/^(\.\.|<)|node_modules/.test(path))
    const inputs = [...new Set(['src/Live.tsx', ...own])].sort().flatMap(path => {
      const stats = statSync(join(root, path), { throwIfNoEntry: false })
      return stats ? { path, modifiedMs: Math.round(stats.mtimeMs) } : []
    })
    const info = {
      lumaquill: 1,
      player: PLAYER_VERSION,
      inputs: inputs.map(({ path }) => path),
      // A file that is put back from a backup is older than the build, and another one all the same.
      times: inputs.map(({ modifiedMs }) => modifiedMs),
    }
    // Meanwhile the effect may have moved, and its folder may now be a group of several.
    if (!existsSync(liveSource)) return failed(NO_LIVE_SOURCE)
    const version = createHash('sha256').update(script).digest('hex').slice(0, 12)
    const liveDir = makeInside(folder, 'live')
    const put = (name: string, data: string | Uint8Array, modifiedMs?: number) => {
      const file = join(liveDir, name)
      rmSync(`${file}.part`, { force: true }) // it may be a link, and what it leads to would be written over
      writeFileSync(`${file}.part`, data, { flag: 'wx' })
      if (modifiedMs) utimesSync(`${file}.part`, modifiedMs / 1000, modifiedMs / 1000)
      renameSync(`${file}.part`, file)
    }
    put('live.js', script)
    put('index.html', livePage(id, version))
    put('build.json', `${JSON.stringify(info, null, 2)}\n`, startedMs)
    return { ok: true, errors: [] }
  }

  /** Bundles a page given as text, for those who show effects in pages of their own. */
  async function bundlePage({ dir, contents, virtual = {} }: PageSource): Promise<string> {
    const root = realPath(dir)
    const reader = readerOf(root)
    const { build } = await import('esbuild')
    try {
      const { outputFiles } = await build({
        ...options,
        stdin: { contents, resolveDir: root, sourcefile: 'page.tsx', loader: 'tsx' },
        absWorkingDir: root,
        write: false,
        plugins: [virtualFiles(root, virtual), reader.plugin],
      })
      return outputFiles[0]!.text
    } catch (cause) {
      throw new Error(reader.errorsOf(cause).join('\n'), { cause })
    }
  }

  const onceBundled = (contents: string) => {
    let bundled: Promise<string> | undefined
    return () => {
      bundled ??= bundlePage({ dir: inPageDir, contents })
      return bundled
    }
  }
  /** What every effect page gets on its way out, before and after the effect's own code. */
  const pageScripts = {
    first: onceBundled("import './served/ownStorage'"),
    last: onceBundled(
      "import './served/followClock'; import './served/lostFonts'; import './served/drawnPage'",
    ),
  }

  return { bringFonts, buildEffectFolder, bundlePage, pageScripts }
}

const bundleOptions = (filmDir: string) =>
  ({
    bundle: true,
    minify: true,
    format: 'iife',
    jsx: 'automatic',
    // One copy of the framework for every page, whatever an effect folder brings along.
    alias: {
      react: packageDir('react'),
      'react-dom': packageDir('react-dom'),
      remotion: join(filmDir, 'remotion.ts'),
      '@remotion/player': join(filmDir, 'remotionPlayer.ts'),
    },
    nodePaths: [dirname(packageDir('react'))],
    define: { 'process.env.NODE_ENV': '"production"' },
    logLevel: 'silent',
  }) satisfies BuildOptions

const virtualFiles = (dir: string, files: Record<string, string>): Plugin => ({
  name: 'virtual',
  setup(build) {
    build.onResolve({ filter: /^\.\// }, ({ path }) =>
      Object.hasOwn(files, path) ? { path, namespace: 'virtual' } : null,
    )
    build.onLoad({ filter: /.*/, namespace: 'virtual' }, ({ path }) => ({
      contents: files[path]!,
      loader: 'ts',
      resolveDir: dir,
    }))
  },
})

const OUTSIDE = "this file lies outside of the effect's folder"

/**
 * An effect is code from elsewhere, and whatever it imports gets into its page. So only this folder and those of the
 * application can be imported from, wherever a path, a pattern, a link or a tsconfig.json points. The bundler still
 * looks at package.json and tsconfig.json files on its way, and its complaints must not quote them.
 */
function createReader(folder: string, own: readonly string[]) {
  const mayRead = (file: string) => [folder, ...own].some(place => leadsInto(place, file))
  const plugin: Plugin = {
    name: 'reader',
    setup(build) {
      build.onLoad({ filter: /.*/, namespace: 'file' }, ({ path }) =>
        mayRead(path) ? null : { errors: [{ text: OUTSIDE }] },
      )
    },
  }

  function errorText({ text, location }: Message): string {
    if (!location) return text
    const name = location.file.replace(folder + sep, '')
    const file = resolve(folder, location.file)
    // Sources that were given as text have a name only.
    if (existsSync(file) && !mayRead(file)) return `${name}: ${OUTSIDE}`
    const source = location.lineText ? `\n    ${location.lineText}` : ''
    return `${name}:${location.line}:${location.column} ${text}${source}`
  }

  /** The bundler's complaints as texts that tell where to look. */
  function errorsOf(error: unknown): string[] {
    const messages = isRecord(error) ? (asList(error.errors) as Message[]) : []
    return messages.length === 0 ? [messageOf(error)] : [...new Set(messages.map(errorText))]
  }

  return { mayRead, plugin, errorsOf }
}
