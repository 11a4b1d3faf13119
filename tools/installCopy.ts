// Puts an installed copy of Lumaquill together, as a release brings it and as `desktop/shell/system/linuxCopies.ts`
// expects it.

import { cpSync, existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { COPY_FACTS, type CopyFacts } from '../desktop/main/base/appKind'
import { prettyJson } from '../desktop/main/base/jsonFiles'
import { SOURCE_STAMP } from '../desktop/main/updates/selfBuild'
import type { SourceStamp } from '../desktop/main/updates/waitingChanges'
import { CURRENT, VERSIONS } from '../desktop/shell/system/linuxCopies'
import { buildCore, buildPage, repoDir } from './build'

/** What the core reads beside its own code. */
const FILES = ['package.json', '.build/core', '.build/page', 'film', 'in-page', 'howto', 'shared']
const PACKAGES = ['esbuild', 'react', 'react-dom', 'sharp', 'sherpa-onnx-node', 'ws']

const LAUNCHER = `#!/bin/sh
# Starts the installed version. An update changes where "${CURRENT}" leads.
home=$(dirname "$(readlink -f "$0")")
exec node "$home/${CURRENT}/.build/core/main.js" "$@"
`

/** `source`: the checkout that the copy is to follow. */
export async function installCopy(home: string, facts: CopyFacts, source?: SourceStamp) {
  if (process.platform !== 'linux')
    throw new Error('Installed copies can only be put together on Linux so far')
  if (existsSync(join(home, CURRENT))) throw new Error(`There is a copy in ${home} already`)
  await Promise.all([buildCore(), buildPage()])
  const place = join(VERSIONS, facts.version)
  const dir = join(home, place)
  mkdirSync(dir, { recursive: true })
  for (const path of [...FILES, ...packagePaths()])
    cpSync(join(repoDir, path), join(dir, path), { recursive: true, dereference: true })
  writeFileSync(join(dir, COPY_FACTS), prettyJson(facts))
  if (source) writeFileSync(join(dir, '.build/core', SOURCE_STAMP), prettyJson(source))
  writeFileSync(join(home, 'lumaquill'), LAUNCHER, { mode: 0o755 })
  symlinkSync(place, join(home, CURRENT)) // last: without it nothing can be started
}

/** With the server that `npm start` brings along; in quotes, as folders may be named with spaces. */
export const startCommand = (home: string) =>
  `Start it with:\n  LUMAQUILL_SERVER=http://127.0.0.1:8800 '${join(home, 'lumaquill').replaceAll("'", "'\\''")}'`

/** The packages that the core loads when it runs, with all that they load; those for other systems are not here. */
function packagePaths(): string[] {
  const { packages } = JSON.parse(readFileSync(join(repoDir, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, { dependencies?: object; optionalDependencies?: object }>
  }
  const found = new Set<string>()
  function add(name: string) {
    const path = `node_modules/${name}`
    if (found.has(path) || !existsSync(join(repoDir, path))) return
    found.add(path)
    const { dependencies, optionalDependencies } = packages[path] ?? {}
    for (const next of Object.keys({ ...dependencies, ...optionalDependencies })) add(next)
  }
  PACKAGES.forEach(add)
  return [...found]
}
