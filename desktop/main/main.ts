import { fileURLToPath } from 'node:url'
import { version } from '../../package.json'
import { createShell } from '../shell/createShell'
import { copyFacts } from './base/appKind'
import { keepReports, report } from './base/report'
import { readMockup } from './start/mockup'
import { start } from './start/start'

const inBuild = (path: string) => fileURLToPath(new URL(path, import.meta.url))

// Before anything else runs: the test account's password must reach no child program.
const dir = inBuild('../..')
const copy = copyFacts(dir)
const mockup = readMockup(process.env, copy !== null)

try {
  const shell = await createShell({
    name: copy?.name ?? 'Lumaquill',
    version: copy?.version ?? version,
    packaged: copy !== null,
    dir,
  })
  keepReports(shell.folder('logs'))
  const address = copy ? undefined : process.env.LUMAQUILL_PAGE_SERVER
  await start(shell, {
    env: process.env,
    args: process.argv.slice(2),
    page: address ? { address } : { dir: inBuild('../page') },
    mockup,
    releaseKey: copy?.releaseKey,
  })
} catch (error) {
  report('Starting Lumaquill', error)
  process.exit(1)
}
