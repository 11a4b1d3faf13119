import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import type { Socket } from 'node:net'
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
  if (child.pid !== undefined) watchGroup('+', child.pid)
  child.once('error', () => child.pid === undefined && groups.delete(child))
  child.once('close', () => {
    groups.delete(child)
    if (child.pid !== undefined) watchGroup('-', child.pid)
  })
  return () => {
    if (groups.has(child)) endGroup(child)
  }
}

// A core that is killed ends nobody. So a small shell waits for the end of its own input, which comes with the core's,
// and then ends what is left, except programs that end in order by themselves when they are alone.
const WATCH = `groups=
while read -r sign group; do
  left=
  for one in $groups; do [ "$one" = "$group" ] || left="$left $one"; done
  groups=$left
  [ "$sign" = + ] && groups="$left $group"
done
sleep 3
for one in $groups; do kill -9 "-$one"; done`

let watcher: ChildProcess | null = null

function watchGroup(sign: '+' | '-', group: number) {
  if (!OWN_GROUP.detached) return
  if (!watcher) {
    watcher = spawn('/bin/sh', ['-c', WATCH], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
    watcher.on('error', () => {}) // without it only the next start can clear up
    watcher.stdin!.on('error', () => {})
    watcher.unref()
    ;(watcher.stdin as Socket).unref()
  }
  watcher.stdin!.write(`${sign} ${group}\n`)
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
