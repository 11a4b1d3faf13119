import { spawn, spawnSync } from 'node:child_process'

/**
 * Starts the application once more, for when this process ends. Without a screen its terminal is all that members have
 * to end it with, and Ctrl+C reaches only what that terminal waits for: this process then stays until the next has
 * ended, with nothing of its own running any more.
 */
export function startAgain({ hasScreen }: { hasScreen: boolean }) {
  const again = [...process.execArgv, ...process.argv.slice(1)]
  if (hasScreen) return spawn(process.execPath, again, { detached: true, stdio: 'inherit' }).unref()
  process.once('exit', () => {
    const { status } = spawnSync(process.execPath, again, { stdio: 'inherit' })
    process.exitCode = status ?? 1
  })
}
