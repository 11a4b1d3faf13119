// What changed in a checkout since the application was built from it, and since the server was last deployed from it.

import { asList, asString, isRecord } from '../../../shared/narrow'
import { isOlder } from '../../../shared/versions'
import type { SelfBuildState } from '../../bridge/updates'
import { commitOf, type Git } from './versionControl'

export type SourceStamp = { repo: string; head: string; version: string }

const MOST_SUBJECTS = '20'
const DEPLOYED_REF = 'refs/lumaquill/deployed-server'
const DEPLOY_PATHS = 'server/deploy-paths.json'

/** What an installed copy is made of. */
const RUNTIME = [
  'desktop',
  'shared',
  'kits',
  'film',
  'in-page',
  'howto',
  'package.json',
  'package-lock.json',
  'tools/build.ts',
  'tools/installCopy.ts',
]

const changedFiles = async (git: Git, from: string, to: string, paths: string[]) =>
  (await git(['diff', '--name-only', from, to, '--', ...paths])).split('\n').filter(Boolean)

const subjects = async (git: Git, from: string, to: string, paths: string[]) =>
  (await git(['log', '--no-merges', `-${MOST_SUBJECTS}`, '--format=%s', `${from}..${to}`, '--', ...paths]))
    .split('\n')
    .filter(Boolean)

export async function waitingForRebuild(
  git: Git,
  target: string,
  stamp: SourceStamp,
  runningVersion: string,
): Promise<Pick<SelfBuildState, 'notice' | 'changes'>> {
  if (target === stamp.head) return { notice: null, changes: [] }
  // Without the commit that the copy was built from, nobody can say what changed: all of it may have.
  if (!(await commitOf(git, stamp.head))) return { notice: 'rebuild', changes: [] }
  const [files, changes, packageFile] = await Promise.all([
    changedFiles(git, stamp.head, target, RUNTIME),
    subjects(git, stamp.head, target, RUNTIME),
    git(['show', `${target}:package.json`]),
  ])
  const { version } = JSON.parse(packageFile) as { version: string }
  const isNewer = stamp.version !== runningVersion && isOlder(runningVersion, version)
  return { notice: files.length > 0 || isNewer ? 'rebuild' : null, changes }
}

export async function waitingForDeploy(git: Git, target: string): Promise<SelfBuildState['server']> {
  const paths = await deployPaths(git, target)
  if (paths.length === 0) return null
  const deployed = await commitOf(git, DEPLOYED_REF)
  if (!deployed) return { changes: [], unknown: true }
  if (deployed === target || (await changedFiles(git, deployed, target, paths)).length === 0) return null
  return { changes: await subjects(git, deployed, target, paths), unknown: false }
}

async function deployPaths(git: Git, target: string): Promise<string[]> {
  try {
    const list: unknown = JSON.parse(await git(['show', `${target}:${DEPLOY_PATHS}`]))
    return asList(isRecord(list) ? list.paths : null)
      .map(asString)
      .filter(Boolean)
  } catch {
    return [] // this source has no server to deploy
  }
}
