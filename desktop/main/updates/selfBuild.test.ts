// Over real repositories: a developer's checkout, and the one it shares with others.

import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { createSelfBuild } from './selfBuild'
import { buildTarget, gitIn } from './versionControl'

const home = mkdtempSync(join(tmpdir(), 'self-build-'))
afterAll(() => rmSync(home, { recursive: true, force: true }))

/**
 * Passes an identity along, so commits work on a computer where git has none set. It throws when
 * git fails, and trims the output so that a hash can be compared directly.
 */
const git = (dir: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@lumaquill.example', ...args], {
    cwd: dir,
    encoding: 'utf8',
    stdio: 'pipe',
  }).trim()

/**
 * Stages whatever has changed in the checkout, not just `files`, and returns the hash of the new
 * commit.
 */
function commit(dir: string, subject: string, files: Record<string, string>) {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(dir, name)), { recursive: true })
    writeFileSync(join(dir, name), text)
  }
  git(dir, 'add', '-A')
  git(dir, 'commit', '-qm', subject)
  return git(dir, 'rev-parse', 'HEAD')
}

/** Two checkouts of one repository, the second one at home in the test. */
function checkouts() {
  const shared = mkdtempSync(join(home, 'shared-'))
  git(shared, 'init', '-q', '-b', 'main')
  const first = commit(shared, 'Begin', { 'package.json': '{"version": "1.0.0"}', 'docs/a.md': 'a' })
  const own = mkdtempSync(join(home, 'own-'))
  git(home, 'clone', '-q', shared, own)
  return { shared, own, first }
}

test('what is built holds the commits of both sides, as long as they fit together', async () => {
  const { shared, own, first } = checkouts()
  const look = () => buildTarget(gitIn(own))
  expect(await look()).toEqual({ commit: first, conflict: false })
  const theirs = commit(shared, 'Theirs', { 'desktop/theirs.ts': '1' })
  git(own, 'fetch', '-q')
  // Nothing of our own is ahead here, so their commit is the target itself and no merge is needed.
  expect(await look()).toEqual({ commit: theirs, conflict: false })

  commit(own, 'Ours', { 'desktop/ours.ts': '1' })
  const merged = await look()
  expect(merged.conflict).toBe(false)
  // Lists the commit and not the folder, as the merge is not checked out. The paths come sorted,
  // so the two files are neighbours.
  expect(git(own, 'ls-tree', '-r', '--name-only', merged.commit)).toContain(
    'desktop/ours.ts\ndesktop/theirs.ts',
  )
  // An unchanged source gives the same hash again, and the empty status after it shows that the
  // developer's working files were left alone.
  expect(await look()).toEqual(merged)
  expect(git(own, 'status', '--porcelain')).toBe('')

  // Both sides now have this file with different text, so the target falls back to our last commit
  // and `conflict` says so.
  const ours = commit(own, 'Against', { 'desktop/theirs.ts': '2' })
  expect(await look()).toEqual({ commit: ours, conflict: true })
})

/**
 * `prepare` hands the script a fixed path, where the test can read what a rebuild wrote. The stamp
 * names the first commit, so later ones count as changes.
 */
function builtFrom({ own, first }: ReturnType<typeof checkouts>, deploys = true) {
  const copy = {
    canBeReplaced: () => true,
    isSigned: async () => false,
    prepare: vi.fn(async (fill: (dir: string) => Promise<void>) => fill(join(home, 'next'))),
    replace: vi.fn(async () => {}),
    clearLeft: async () => {},
  }
  const restart = vi.fn(async () => {})
  const stamp = { repo: own, head: first, version: '1.0.0' }
  const logsDir = join(home, 'logs')
  return {
    copy,
    restart,
    build: createSelfBuild({ stamp, version: '1.0.0', deploys, logsDir, copy, restart, onStep: () => {} }),
  }
}

test('the server is deployed first; a failure of that leaves the application as it is', async () => {
  const places = checkouts()
  const { build, copy, restart } = builtFrom(places)
  commit(places.own, 'Words only', { 'docs/a.md': 'b' })
  expect(await build.check()).toMatchObject({ notice: null, server: null })

  const paths = '{"paths": ["server"]}'
  // The checkout brings its own scripts. The deploy prints a line and exits with 3; the rebuild
  // writes its second argument, the commit, into the file named by its first.
  const head = commit(places.own, 'Faster', {
    'desktop/a.ts': '1',
    'server/deploy-paths.json': paths,
    'server/deploy.mjs': 'console.log("no network"); process.exit(3)',
    'tools/selfBuild.mjs':
      'import { writeFileSync } from "node:fs"\nwriteFileSync(process.argv[2], process.argv[3])',
  })
  expect(await build.check()).toMatchObject({
    notice: 'rebuild',
    changes: ['Faster'],
    server: { changes: [], unknown: true },
  })
  // The same source, but a copy that does not deploy has nothing to say about the server.
  expect((await builtFrom(places, false).build.check()).server).toBeNull()
  // Not awaited yet: `run` marks the step before its first pause, so the status can be read right
  // after the call.
  const failing = build.run()
  expect(build.status()).toMatchObject({ running: true, step: 'deploy' })
  await failing
  expect(build.status()).toMatchObject({ running: false, error: { step: 'deploy', text: 'no network' } })
  // A failed deploy ends the run before the rebuild is tried.
  expect(copy.prepare).not.toHaveBeenCalled()
  // Makes about 2800 characters, over the limit of 1500, so 750 are kept from each end. Trimming
  // may take a few more, hence the 700 in the pattern.
  const atLength = 'console.log("the cause", "how to use it ".repeat(200), "the end"); process.exit(3)'
  writeFileSync(join(places.own, 'server/deploy.mjs'), atLength)
  await build.run()
  expect(build.status().error?.text).toMatch(/^the cause .{700,}\n…\n.{700,} the end\n\n.*deploy\.log$/)

  // An empty script exits with 0, so this third run gets past the deploy. It is not committed:
  // scripts run as they stand in the folder.
  writeFileSync(join(places.own, 'server/deploy.mjs'), '')
  await build.run()
  // The hash has travelled from the check through the script's environment into the file.
  expect(readFileSync(join(home, 'next'), 'utf8')).toBe(head)
  // One each after three runs, as the two failed ones never got this far.
  expect([copy.replace.mock.calls.length, restart.mock.calls.length]).toEqual([1, 1])
})

test('a copy of a commit that is gone may differ in everything', async () => {
  const places = checkouts()
  // A hash of the right length that no commit here has. There is nothing to compare with, so a
  // rebuild is due but no subjects can be listed.
  const { build } = builtFrom({ ...places, first: '0'.repeat(40) })
  expect(await build.check()).toMatchObject({ notice: 'rebuild', changes: [] })
})

test('a rebuild whose source has been moved away says so', async () => {
  const places = checkouts()
  const { build } = builtFrom(places, false)
  commit(places.own, 'Faster', { 'desktop/a.ts': '1' })
  // Has to come before the folder goes, because `run` acts on the notice that this check leaves
  // behind.
  await build.check()
  rmSync(places.own, { recursive: true })
  await build.run()
  // The folder is looked for before the shell starts, so the error names the missing source.
  expect(build.status().error).toEqual({
    step: 'rebuild',
    text: `The source is no longer in ${places.own}.`,
  })
})
