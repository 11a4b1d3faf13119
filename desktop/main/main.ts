import { fileURLToPath } from 'node:url'
import { version } from '../../package.json'
import { createShell } from '../shell/createShell'
import { keepReports, report } from './base/report'
import { readMockup } from './start/mockup'
import { start } from './start/start'

const inBuild = (path: string) => fileURLToPath(new URL(path, import.meta.url))

// Before anything else runs: the test account's password must reach no child program.
const mockup = readMockup(process.env, false)

try {
  const shell = await createShell({ name: 'Lumaquill', version, packaged: false, dir: inBuild('../..') })
  keepReports(shell.folder('logs'))
  const address = process.env.LUMAQUILL_PAGE_SERVER
  await start(shell, {
    env: process.env,
    args: process.argv.slice(2),
    page: address ? { address } : { dir: inBuild('../page') },
    mockup,
  })
} catch (error) {
  report('Starting Lumaquill', error)
  process.exit(1)
}
