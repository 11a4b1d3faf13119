// The first step of every npm script. Runs on a bare Node.js, so it may import nothing but what comes with it, until
// the packages are there.

import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

const repoDir = dirname(dirname(fileURLToPath(import.meta.url)))

export async function setUp({ forTests = false } = {}) {
  requireNode(20, 19)
  if (!hasPackagesOf(join(repoDir, 'package-lock.json'))) installPackages()
  const { register } = await import('tsx/esm/api')
  register()
  const { installPrograms } = await import('./programs.ts')
  installPrograms({ forTests })
}

function requireNode(major, minor) {
  const [ownMajor, ownMinor] = process.versions.node.split('.').map(Number)
  if (ownMajor > major || (ownMajor === major && ownMinor >= minor)) return
  fail(`Lumaquill needs Node.js ${major}.${minor} or newer; this is ${process.versions.node}.`)
}

// npm notes what it installed in node_modules. Packages for other systems are listed as optional and never there.
export function hasPackagesOf(lockFile) {
  const wanted = packagesOf(lockFile)
  const installed = packagesOf(join(repoDir, 'node_modules', '.package-lock.json'))
  return Object.entries(wanted).every(
    ([path, { version, optional }]) => !path || optional || installed[path]?.version === version,
  )
}

function packagesOf(lockFile) {
  try {
    return JSON.parse(readFileSync(lockFile, 'utf8')).packages
  } catch {
    return {}
  }
}

function installPackages() {
  console.log('Installing the npm packages (the first time this takes a minute) …')
  // None of our packages needs its install script; leaving them out is faster and runs no foreign code.
  const args = ['ci', '--include=dev', '--ignore-scripts', '--no-audit', '--no-fund', '--loglevel=error']
  const npm = process.env.npm_execpath
  const { status } = npm
    ? spawnSync(process.execPath, [npm, ...args], { cwd: repoDir, stdio: 'inherit' })
    : spawnSync('npm', args, { cwd: repoDir, stdio: 'inherit', shell: process.platform === 'win32' })
  if (status !== 0) fail('The npm packages could not be installed; npm says why above.')
}

function fail(message) {
  console.error(message)
  process.exit(1)
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) await setUp()
