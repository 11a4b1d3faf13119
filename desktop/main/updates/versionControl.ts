// What git says about a checkout that a copy was built from. Nothing here touches the files somebody works on there.

import { type ExecFileException, execFile } from 'node:child_process'
import { promisify } from 'node:util'

const TIMEOUT_MS = 15_000
const MAX_OUTPUT_BYTES = 4 * 1024 * 1024
const TARGET_REF = 'refs/lumaquill/build-target'
const BUILDER = { NAME: 'Lumaquill', EMAIL: 'build@lumaquill.invalid' }

export type Git = (args: string[], env?: Record<string, string>) => Promise<string>

export function gitIn(checkout: string): Git {
  const run = promisify(execFile)
  return async (args, env) => {
    const { stdout } = await run('git', ['-C', checkout, ...args], {
      timeout: TIMEOUT_MS,
      maxBuffer: MAX_OUTPUT_BYTES,
      env: { ...process.env, ...env },
    })
    return stdout.trim()
  }
}

/** What it means that git refuses. That it did not end in time means nothing: the next look tells. */
const refusedIs =
  <Value>(value: Value) =>
  (error: unknown): Value => {
    if ((error as ExecFileException).killed) throw error
    return value
  }

export const commitOf = (git: Git, name: string) =>
  git(['rev-parse', '--verify', '--quiet', `${name}^{commit}`]).catch(refusedIs(null))

const isAncestor = (git: Git, older: string, newer: string) =>
  git(['merge-base', '--is-ancestor', older, newer]).then(() => true, refusedIs(false))

/** The commit to build: what is here together with what others sent in. */
export async function buildTarget(git: Git): Promise<{ commit: string; conflict: boolean }> {
  const head = await git(['rev-parse', 'HEAD'])
  const theirs = await commitOf(git, 'origin/main')
  if (!theirs || theirs === head || (await isAncestor(git, theirs, head)))
    return { commit: head, conflict: false }
  if (await isAncestor(git, head, theirs)) return { commit: theirs, conflict: false }
  const merged = await git(['merge-tree', '--write-tree', head, theirs]).catch(refusedIs(null))
  if (!merged) return { commit: head, conflict: true }

  // Dated by its parents, so that the same two make the same commit at every look.
  const times = await Promise.all([head, theirs].map(commit => git(['log', '-1', '--format=%ct', commit])))
  const date = `${Math.max(...times.map(Number))} +0000`
  const env = Object.fromEntries(
    ['AUTHOR', 'COMMITTER'].flatMap(who => [
      [`GIT_${who}_NAME`, BUILDER.NAME],
      [`GIT_${who}_EMAIL`, BUILDER.EMAIL],
      [`GIT_${who}_DATE`, date],
    ]),
  )
  const message = 'This tree and origin/main, merged to be built'
  const tree = merged.split('\n')[0]!
  const commit = await git(['commit-tree', tree, '-p', head, '-p', theirs, '-m', message], env)
  await git(['update-ref', TARGET_REF, commit])
  return { commit, conflict: false }
}
