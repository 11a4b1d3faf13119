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
