// Pages that the maker's developers write for themselves: each a small folder of sources, built into one script that
// the window loads. What such a page may import is what the window offers, and its own files.

import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join, sep } from 'node:path'
import type { BuildFailure, Plugin } from 'esbuild'
import { asString, isNumber, isRecord, messageOf } from '../../../shared/narrow'
import { realPathIfThere } from '../../../shared/node/realPlace'
import type { AdminPageEntry } from '../../bridge/admin'
import { isInside } from '../base/folders'
import { ADMIN_DIR } from '../projects/projectFolders'

/**
 * One to 64 characters without dots, slashes or capitals, so a name fits unchanged into the
 * script's address and the pattern that reads it back.
 */
const FOLDER = /^[a-z0-9][a-z0-9-]{0,63}$/
const MOST_CHARS = 60
/**
 * The order of a page that gives no number. A page with a higher number comes after those.
 */
const LAST = 1000

export const adminDir = (projectsRoot: string) => join(projectsRoot, ADMIN_DIR)

/** The imports that the window answers, by the name under which it has them. */
const HOST_MODULES: Record<string, string> = {
  react: 'react',
  'react/jsx-runtime': 'jsx',
  '@lumaquill/admin': 'admin',
}

/**
 * Code and error exclude each other: one of them is null. The key tells which state of the folder
 * the result belongs to.
 */
type Built = { key: string; code: string | null; error: string | null }

export function createAdminPages() {
  // Results by page folder path, failures included, so a broken page is not built again until one
  // of its files changes.
  const built = new Map<string, Built>()

  async function entryOf(dir: string, folder: string): Promise<AdminPageEntry> {
    const { facts, error: unreadable } = readFacts(join(dir, 'page.json'))
    // Taken before the build: a file saved while the build runs gives another key on the next
    // read, and the page is built again.
    const key = keyOf(dir)
    let page = built.get(dir)
    // With an unreadable page.json nothing is built, and the entry below gets no src even if an
    // earlier build is still kept.
    if (!unreadable && page?.key !== key) {
      page = { key, ...(await build(dir, folder)) }
      built.set(dir, page)
    }
    const error = unreadable ?? page?.error ?? null
    return {
      folder,
      name: namesOf(facts.name, folder),
      icon: shortText(facts.icon),
      order: isNumber(facts.order) ? facts.order : LAST,
      src: !unreadable && page?.code ? `ry://admin/${folder}.js?v=${key}` : null,
      error,
      dir,
    }
  }

  return {
    async read(projectsRoot: string): Promise<AdminPageEntry[]> {
      const root = adminDir(projectsRoot)
      if (!existsSync(root)) return []
      const entries: AdminPageEntry[] = []
      for (const folder of readdirSync(root).sort()) {
        // Folders with other names or without page.json are left out silently; a page that has the
        // file but fails is listed with its error.
        if (FOLDER.test(folder) && existsSync(join(root, folder, 'page.json')))
          entries.push(await entryOf(join(root, folder), folder))
      }
      return entries.sort(
        (left, right) => left.order - right.order || left.folder.localeCompare(right.folder),
      )
    },
    /** What was built for an address like "/stats.js". */
    code(projectsRoot: string, path: string): string | null {
      const folder = /^\/([a-z0-9-]+)\.js$/.exec(path)?.[1]
      // Answers only from what an earlier read has built, and builds nothing itself. Null stands
      // for an unknown page as well as a failed one.
      return (folder && built.get(join(adminDir(projectsRoot), folder))?.code) || null
    },
  }
}

/**
 * Only a file that cannot be read or parsed is an error. Valid JSON that is no record, such as a
 * list, counts as a page without facts.
 */
function readFacts(file: string): { facts: Record<string, unknown>; error: string | null } {
  try {
    const facts: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return { facts: isRecord(facts) ? facts : {}, error: null }
  } catch (error) {
    return { facts: {}, error: `page.json: ${messageOf(error)}` }
  }
}

const shortText = (value: unknown) => asString(value).trim().slice(0, MOST_CHARS)
function namesOf(name: unknown, folder: string): AdminPageEntry['name'] {
  const [en, zh] = isRecord(name)
    ? [shortText(name.en), shortText(name.zh)]
    : [shortText(name), shortText(name)]
  // Each language borrows from the other before the folder name steps in: {"zh": "统计"} gives 统计
  // for both, a blank name gives the folder twice.
  return { en: en || zh || folder, zh: zh || en || folder }
}

/** Another one whenever a file of the folder changes. */
function keyOf(dir: string): string {
  const hash = createHash('sha256')
  // Hidden files and node_modules do not count, so changes there cause no new build. Sorting keeps
  // the key independent of the order in which the folder is listed.
  const files = readdirSync(dir, { recursive: true, encoding: 'utf8' })
    .filter(path => !path.split(sep).some(part => part.startsWith('.') || part === 'node_modules'))
    .sort()
  for (const path of files) {
    // A file that vanished after the listing is skipped instead of failing the whole read.
    const stats = statSync(join(dir, path), { throwIfNoEntry: false })
    // Path, size and modification time stand in for the contents, which are not read.
    if (stats?.isFile()) hash.update(`${path.replaceAll(sep, '/')}\n${stats.size}\n${stats.mtimeMs}\n`)
  }
  return hash.digest('hex').slice(0, 16)
}

async function build(dir: string, folder: string): Promise<Omit<Built, 'key'>> {
  if (!existsSync(join(dir, 'Page.tsx'))) return { code: null, error: 'Page.tsx is missing' }
  // Loaded when the first page needs building; the import at the top brings only types.
  const { build: bundle } = await import('esbuild')
  try {
    const { outputFiles } = await bundle({
      stdin: {
        contents: `import Page from './Page.tsx'\nwindow.__lumaquillAdmin.register(${JSON.stringify(folder)}, Page)`,
        resolveDir: dir,
        loader: 'ts',
      },
      bundle: true,
      write: false,
      absWorkingDir: dir, // so that errors name files as the page's author knows them
      format: 'iife',
      jsx: 'automatic',
      target: 'es2022',
      logLevel: 'silent',
      tsconfigRaw: {},
      define: { 'process.env.NODE_ENV': '"production"' },
      plugins: [hostModules(dir)],
    })
    return { code: outputFiles[0]!.text, error: null }
  } catch (error) {
    return { code: null, error: buildErrors(error) }
  }
}

function hostModules(dir: string): Plugin {
  // The folder and each loaded file go through the same function, so the check below compares
  // paths of one form.
  const own = realPathIfThere(dir)
  return {
    name: 'lumaquill-admin',
    setup(bundler) {
      // Matches names that start with neither a dot nor a slash. Relative imports are resolved by
      // esbuild itself and meet the folder check when loaded.
      bundler.onResolve({ filter: /^[^./]/ }, ({ path, kind }) => {
        if (kind === 'entry-point') return undefined
        // The automatic JSX setting makes the bundler import react/jsx-runtime by itself, which is
        // why the table holds a name that no page has to write.
        const name = HOST_MODULES[path]
        if (name) return { path: name, namespace: 'host' }
        const text = `"${path}" is not available to an Admin page: only react, @lumaquill/admin and the page's own files are`
        return { errors: [{ text }] }
      })
      // The script takes these modules from the window when it runs, so the page shares the
      // window's React instead of bundling its own. The window must have set them up before
      // loading the script.
      bundler.onLoad({ filter: /.*/, namespace: 'host' }, ({ path }) => ({
        contents: `module.exports = window.__lumaquillAdmin.modules[${JSON.stringify(path)}]`,
      }))
      // A page is its folder: what lies elsewhere would be readable in the script that the window loads.
      bundler.onLoad({ filter: /.*/, namespace: 'file' }, ({ path }) =>
        isInside(own, realPathIfThere(path))
          ? undefined
          : { errors: [{ text: 'The file lies outside of the page' }] },
      )
    },
  }
}

/**
 * A bundling failure gives one line per error, such as Page.tsx:1 followed by the text; errors
 * without a location keep the text alone. Anything else thrown has no such list and gives its own
 * message.
 */
function buildErrors(error: unknown): string {
  const { errors = [] } = error as Partial<BuildFailure>
  if (errors.length === 0) return messageOf(error)
  return errors
    .map(({ location, text }) => (location ? `${location.file}:${location.line} ${text}` : text))
    .join('\n')
}
