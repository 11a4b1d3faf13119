/*
 * Brings the app up in a fixed order: shell, reports, data folder, then the claim on that folder.
 * A run that gets the claim opens the window and loads the core side by side, and one that does
 * not quits. What fails inside the try block is reported and told to the user before the process
 * exits with 1.
 */
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { version } from '../../package.json'
import { createShell } from '../shell/createShell'
import { tellStartFailure } from '../shell/startFailure'
import { createPreferences } from './account/preferences'
import { copyFacts, userDataDir } from './base/appKind'
import { keepReports, report } from './base/report'
import { answerFrom } from './start/answerFrom'
import { openMainWindow } from './start/mainWindow'
import { readMockup } from './start/mockup'

const inBuild = (path: string) => fileURLToPath(new URL(path, import.meta.url))

// Before anything else runs: the test account's password must reach no child program.
const dir = inBuild('../..')
/**
 * Null when the app does not run as a packaged copy. Name, version and the page's source then fall
 * back to other values.
 */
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
  const dataDir = userDataDir(shell.app, shell.folder('appData'), process.env)
  if (await shell.lifeCycle.claim(dataDir, process.argv.slice(2))) {
    const preferences = createPreferences(join(dataDir, 'prefs.json'))
    // Set before the window opens, so that it starts in the chosen theme.
    shell.setTheme(preferences.current().theme)
    shell.lifeCycle.onAllWindowsClosed(() => shell.lifeCycle.quit())
    const address = copy ? undefined : process.env.LUMAQUILL_PAGE_SERVER
    const page = address ? { address } : { dir: inBuild('../page') }

    // The browser and the page take longest, so the rest of the core loads beside them.
    const window = openMainWindow(shell, page, mockup?.title)
    if (!copy) process.setSourceMapsEnabled(true) // only now: they take a while to read
    const core = import('./start/start').then(({ start }) =>
      start(shell, {
        env: process.env,
        userDataDir: dataDir,
        preferences,
        mockup,
        releaseKey: copy?.releaseKey,
      }),
    )
    // Takes the promise, not the loaded core, so this need not wait for the import.
    answerFrom(shell, core)
    // Both are awaited here so that a failure of either reaches the catch below.
    await Promise.all([window, core])
  } else {
    console.log('Lumaquill runs already.')
    await shell.lifeCycle.quit()
  }
} catch (error) {
  report('Starting Lumaquill', error)
  await tellStartFailure(copy?.name ?? 'Lumaquill', error)
  process.exit(1)
}
