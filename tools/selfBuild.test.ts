/*
 * Runs selfBuild.mjs in a small throwaway repository whose committed lock file asks for a newer
 * package than its node_modules holds. A fake npm empties the node_modules it finds and then
 * fails, which shows where the install ran. The checkout must keep its package, and the copy's
 * folder must end up empty.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { repoDir } from './build'

const home = mkdtempSync(join(tmpdir(), 'self-build-'))
afterAll(() => rmSync(home, { recursive: true, force: true }))

function write(path: string, text: string) {
  mkdirSync(dirname(join(home, path)), { recursive: true })
  writeFileSync(join(home, path), text)
}
const lock = (version: string) => JSON.stringify({ packages: { 'node_modules/a': { version } } })

test('a commit that needs other packages installs them for itself, not over those of the checkout', () => {
  // Both tools derive their repository from their own location, so these copies work on the one
  // under home.
  for (const tool of ['selfBuild.mjs', 'setup.mjs'])
    cpSync(join(repoDir, 'tools', tool), join(home, 'repo/tools', tool))
  write('repo/package-lock.json', lock('2.0.0'))
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@lumaquill.example', ...args], {
      cwd: join(home, 'repo'),
    })
  git('init', '-q')
  git('add', '-A')
  git('commit', '-qm', 'Newer packages')
  // Written after the commit, so the archive lacks it. Installed 1.0.0 against wanted 2.0.0 makes
  // hasPackagesOf false: no link is made, and setup.mjs calls npm.
  write('repo/node_modules/.package-lock.json', lock('1.0.0'))
  write('repo/node_modules/a/index.js', '')
  // Like npm: it first empties the folder, and then finds that there is no network.
  write(
    'npm.mjs',
    `import { existsSync, readdirSync, rmSync } from 'node:fs'
    if (existsSync('node_modules')) for (const name of readdirSync('node_modules'))
      rmSync('node_modules/' + name, { recursive: true })
    console.error('no network')
    process.exit(1)`,
  )

  const { status, stderr } = spawnSync(process.execPath, ['tools/selfBuild.mjs', join(home, 'copy')], {
    cwd: join(home, 'repo'),
    env: { ...process.env, npm_execpath: join(home, 'npm.mjs') },
    encoding: 'utf8',
  })
  // The 1 passes from setup.mjs through error.status, which also keeps selfBuild.mjs from adding a
  // message.
  expect({ status, stderr }).toEqual({
    status: 1,
    stderr: 'no network\nThe npm packages could not be installed; npm says why above.\n',
  })
  expect(existsSync(join(home, 'repo/node_modules/a/index.js'))).toBe(true)
  expect(readdirSync(join(home, 'copy'))).toEqual([])
})
