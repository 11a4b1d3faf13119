// Builds a copy of Lumaquill from a commit of this repository, without touching the files that somebody works on here:
//   node tools/selfBuild.mjs <empty folder> [commit]
// The copy knows where it came from, and offers to build itself anew when newer commits are here.

import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { hasPackagesOf } from './setup.mjs'

const repoDir = dirname(dirname(fileURLToPath(import.meta.url)))
const [folder, name = 'HEAD'] = process.argv.slice(2)
if (!folder) {
  console.error('Usage: node tools/selfBuild.mjs <empty folder> [commit]')
  process.exit(2)
}

const run = (dir, program, ...args) => execFileSync(program, args, { cwd: dir, stdio: 'inherit' })
// Whoever ends this half-way ends it at once. What is left then goes with the unfinished copy.
const source = join(resolve(folder), '.source')
try {
  const head = execFileSync('git', ['rev-parse', '--verify', `${name}^{commit}`], {
    cwd: repoDir,
    encoding: 'utf8',
  })
  const commit = head.trim()
  rmSync(source, { recursive: true, force: true })
  mkdirSync(source, { recursive: true })
  const archive = join(source, 'source.tar')
  run(repoDir, 'git', 'archive', '--output', archive, commit)
  run(source, 'tar', '-xf', archive)
  rmSync(archive)
  // Otherwise the commit's own tools install what it needs: through this link they would first empty the folder here.
  if (hasPackagesOf(join(source, 'package-lock.json')))
    symlinkSync(join(repoDir, 'node_modules'), join(source, 'node_modules'), 'junction')
  run(source, process.execPath, 'tools/setup.mjs')
  run(source, process.execPath, '--import', 'tsx', 'tools/installSource.ts', resolve(folder), repoDir, commit)
} catch (error) {
  // A program that failed has said why.
  if (!error.status) console.error(error.message)
  process.exitCode = error.status || 1
} finally {
  rmSync(source, { recursive: true, force: true })
}
