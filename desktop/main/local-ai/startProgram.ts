// Starts a program that talks: its output is heard line by line, and it always ends.

import { spawn } from 'node:child_process'
import { endWithUs, OWN_GROUP } from '../../../shared/node/endGroup'
import { cutLines } from '../base/cutLines'

const UNTIL_KILLED_MS = 5000

export type ProgramStart = {
  command: string
  args: string[]
  cwd: string
  env: Record<string, string | undefined>
  /** Stops it. */
  signal?: AbortSignal
}
export type Heard = {
  line: (line: string) => void
  complaint: (text: string) => void
  /** The last word. Without an exit code it was stopped, or could not begin. */
  end: (how: { code: number | null; error: string }) => void
}
export type Program = ReturnType<typeof startProgram>

export function startProgram({ command, args, cwd, env, signal }: ProgramStart, heard: Heard) {
  const child = spawn(command, args, { ...OWN_GROUP, cwd, env, stdio: 'pipe', windowsHide: true })
  const endGroup = endWithUs(child)
  const lines = cutLines(heard.line)
  let kill: NodeJS.Timeout | undefined
  let hasEnded = false

  const isRunning = () => child.pid !== undefined && child.exitCode === null && child.signalCode === null
  function endSoon() {
    kill ??= setTimeout(() => {
      endGroup()
      // What left the group may hold its output open for ever. What was printed until now is heard first.
      setImmediate(() => {
        for (const stream of [child.stdout, child.stderr]) stream.destroy()
      })
    }, UNTIL_KILLED_MS)
    kill.unref()
  }
  /** Asks it to end, and sees to it. */
  function stop() {
    if (!isRunning()) return
    child.kill('SIGTERM')
    endSoon()
  }
  function end(code: number | null, error = '') {
    if (hasEnded) return
    hasEnded = true
    clearTimeout(kill)
    signal?.removeEventListener('abort', stop)
    if (lines.rest()) heard.line(lines.rest())
    heard.end({ code, error })
  }

  child.stdin.on('error', () => {}) // it has ended, which is told below
  child.stdout.setEncoding('utf8').on('data', lines.add)
  child.stderr.setEncoding('utf8').on('data', heard.complaint)
  child.on('error', ({ message }) => child.pid === undefined && end(null, message))
  child.on('exit', endSoon) // what it started itself may outlive it
  child.on('close', code => end(code))
  if (signal?.aborted) stop()
  else signal?.addEventListener('abort', stop, { once: true })
  return { input: child.stdin, isRunning, stop }
}
