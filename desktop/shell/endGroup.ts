import { spawnSync } from 'node:child_process'

/** Ends a process that was started as the head of its own group, with everything it started. */
export function endGroup(pid: number) {
  if (process.platform === 'win32') {
    spawnSync('taskkill', ['/pid', String(pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true })
    return
  }
  try {
    process.kill(-pid, 'SIGKILL')
  } catch {
    // Ended already.
  }
}

const groups = new Set<number>()

/** Ends the group with our own process at the latest. Answers the way to end it, with what outlived its head. */
export function endWithUs(pid: number): () => void {
  if (groups.size === 0) process.once('exit', endAll)
  groups.add(pid)
  return () => {
    endGroup(pid)
    groups.delete(pid)
    if (groups.size === 0) process.off('exit', endAll)
  }
}

function endAll() {
  for (const pid of groups) endGroup(pid)
}
