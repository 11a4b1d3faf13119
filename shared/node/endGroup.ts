import { type ChildProcess, spawnSync } from 'node:child_process'
import { win32 } from 'node:path'
import { IS_WINDOWS, windowsDir } from './platform'

const IN_WORKER = 'LUMAQUILL_IN_WORKER'

/**
 * Starts a program as the head of a group, so that it can be ended with everything that it started. What a worker
 * starts stays in the worker's own group, and ends with it.
 */
export const OWN_GROUP = { detached: !IS_WINDOWS && !process.env[IN_WORKER] }
/** For the environment of workers. */
export const AS_WORKER = { [IN_WORKER]: '1' }

const groups = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of groups) endGroup(child)
})

/**
 * Ends a program that was started with `OWN_GROUP` when our own process ends, at the latest. Answers the way to end it
 * earlier, also with what outlived the program itself.
 */
export function endWithUs(child: ChildProcess): () => void {
  groups.add(child)
  child.once('error', () => child.pid === undefined && groups.delete(child))
  child.once('close', () => groups.delete(child))
  return () => {
    if (groups.has(child)) endGroup(child)
  }
}

function endGroup(child: ChildProcess) {
  if (child.pid === undefined) return
  if (IS_WINDOWS) {
    // Without its head a group cannot be found there, and the number may be another program's by now.
    if (child.exitCode !== null || child.signalCode !== null) return
    const taskkill = win32.join(windowsDir(), 'System32', 'taskkill.exe')
    const args = ['/pid', String(child.pid), '/t', '/f']
    const { status } = spawnSync(taskkill, args, { stdio: 'ignore', windowsHide: true })
    if (status !== 0) child.kill('SIGKILL')
    return
  }
  if (!OWN_GROUP.detached) return void child.kill('SIGKILL')
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    // All of it ended already.
  }
}
