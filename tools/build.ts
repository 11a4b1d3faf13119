// Builds what runs: the core with its workers, the page and the development server. A target whose sources have
// not changed since its last build is left alone, so calling this before every start and test costs milliseconds.

import { createHash, randomUUID } from 'node:crypto'
import {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { build as bundle } from 'esbuild'

export const repoDir = fileURLToPath(new URL('..', import.meta.url))
export const buildDir = join(repoDir, '.build')

/** Files that run as processes or threads of their own, by name: found anywhere in the core, built beside main.js. */
const workerNames = ['transcribe', 'linuxSpeech', 'effectKit', 'cutterThread']

type Target = {
  name: string
  /** File or folder in the build folder. */
  output: string
  sources: string[]
  make: (outPath: string) => Promise<unknown>
}

const core: Target = {
  name: 'core',
  output: 'core',
  sources: ['desktop/main', 'desktop/shell', 'desktop/bridge', 'shared', 'film', 'in-page'],
  make: outDir =>
    Promise.all([
      bundle({
        ...nodeBundle(),
        entryPoints: { main: join(repoDir, 'desktop/main/main.ts') },
        outdir: outDir,
        splitting: true, // main.js opens the window's browser before it loads the rest
      }),
      // Apart, or main.js would have to read more files for what it shares with them.
      bundle({ ...nodeBundle(), entryPoints: workerEntries(), outdir: outDir, splitting: true }),
      // The page's side of the bridge, which the shell puts into every window.
      bundle({
        entryPoints: [join(repoDir, 'desktop/shell/page/installBridge.ts')],
        outfile: join(outDir, 'bridge.js'),
        bundle: true,
        format: 'iife',
        target: 'chrome120',
        logLevel: 'error',
      }),
    ]),
}

const page: Target = {
  name: 'page',
  output: 'page',
  sources: ['desktop/renderer', 'desktop/bridge', 'kits', 'shared', 'film'],
  make: async outDir => {
    const vite = await import('vite')
    const { NODE_ENV } = process.env
    // Test runners set it to "test", which would give the page the slow React of development.
    process.env.NODE_ENV = 'production'
    try {
      await vite.build({
        configFile: join(repoDir, 'desktop/renderer/vite.config.ts'),
        mode: 'production',
        logLevel: 'warn',
        build: { outDir, emptyOutDir: true },
      })
    } finally {
      // Tests that run after this would get React without its test tools.
      if (NODE_ENV === undefined) delete process.env.NODE_ENV
      else process.env.NODE_ENV = NODE_ENV
    }
  },
}

const devserver: Target = {
  name: 'development server',
  output: 'devserver.js',
  sources: ['devserver', 'film', 'in-page', 'shared'],
  make: outFile =>
    bundle({ ...nodeBundle(), entryPoints: [join(repoDir, 'devserver/start.ts')], outfile: outFile }),
}

const textReader: Target = {
  name: 'text reader',
  output: 'textReader.js',
  sources: ['devserver/eyes', 'shared'],
  make: outFile =>
    bundle({
      ...nodeBundle(),
      entryPoints: [join(repoDir, 'devserver/eyes/readPictures.ts')],
      outfile: outFile,
    }),
}

/** Lends the application the development server's eyes on a system that reads no text in pictures itself. */
export const withTextReader = { LUMAQUILL_TEXT_READER: join(buildDir, textReader.output) }

/** Each answers whether there was anything to build. */
export const buildCore = () => bring(core)
export const buildPage = () => bring(page)

/** Everything that `npm start` runs; names the parts that were built. */
export async function buildAll(): Promise<string[]> {
  const targets = [core, page, devserver, textReader]
  const built = await Promise.all(targets.map(bring))
  return targets.filter((_, index) => built[index]).map(target => target.name)
}

const nodeBundle = () =>
  ({
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    sourcemap: 'linked',
    sourcesContent: false, // read at every start
    logLevel: 'error',
  }) as const

function workerEntries(): Record<string, string> {
  const files = filesBelow(join(repoDir, 'desktop/main'))
  const found = workerNames.map(name => [name, files.find(file => file.endsWith(`/${name}.ts`))])
  return Object.fromEntries(found.filter(([, file]) => file))
}

async function bring(target: Target): Promise<boolean> {
  mkdirSync(buildDir, { recursive: true })
  const output = join(buildDir, target.output)
  const stampFile = join(buildDir, `${target.output}.stamp`)
  const fresh = () => existsSync(output) && readText(stampFile) === stampOf(target)
  if (fresh()) return false
  const unlock = await lock(join(buildDir, `${target.output}.lock`))
  try {
    if (fresh()) return false // somebody else built it meanwhile
    const stamp = stampOf(target)
    const partOutput = join(buildDir, `new-${target.output}`)
    const oldOutput = join(buildDir, `old-${target.output}`)
    for (const leftover of [partOutput, oldOutput]) rmSync(leftover, { recursive: true, force: true })
    await target.make(partOutput)
    // Swapped in whole: an application that runs from the old files never sees half of the new ones.
    if (existsSync(output)) await rename(output, oldOutput)
    await rename(partOutput, output)
    writeFileSync(stampFile, stamp)
    rmSync(oldOutput, { recursive: true, force: true })
    return true
  } finally {
    unlock()
  }
}

/** Equal as long as none of the sources changed. */
export function stampOf(target: Pick<Target, 'sources'>): string {
  const hash = createHash('sha256')
  const files = target.sources.flatMap(source => filesBelow(join(repoDir, source)))
  for (const file of [...files, join(repoDir, 'package-lock.json'), fileURLToPath(import.meta.url)]) {
    const { size, mtimeMs } = statSync(file)
    hash.update(`${file}\n${size} ${mtimeMs}\n`)
  }
  return hash.digest('hex')
}

function filesBelow(dir: string): string[] {
  if (!existsSync(dir)) return []
  return readdirSync(dir, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && !/\.test\.tsx?$/.test(entry.name))
    .map(entry => join(entry.parentPath, entry.name))
    .sort()
}

function readText(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return null
  }
}

// Tests, a start and a demo may build at the same moment.
async function lock(file: string): Promise<() => void> {
  const ownFile = `${file}.${process.pid}.${randomUUID()}`
  writeFileSync(ownFile, String(process.pid))
  try {
    for (;;) {
      try {
        linkSync(ownFile, file) // unlike a plain write, the lock never stands without its number
        return () => rmSync(file, { force: true })
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
        const holder = readText(file)
        if (holder !== null && !isRunning(Number(holder))) rmSync(file, { force: true })
        else await wait(50)
      }
    }
  } finally {
    rmSync(ownFile, { force: true })
  }
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
