import { execFile, type SpawnOptions, spawn } from 'node:child_process'

export type Ran = { code: number | null; output: string; complaint: string }

/** Runs one of the system's own commands to its end. Code null: there is no such program. */
export const runProgram = (
  program: string,
  args: string[],
  { input = '', timeoutMs = 0 }: { input?: string; timeoutMs?: number } = {},
): Promise<Ran> =>
  new Promise(resolve => {
    const options = {
      encoding: 'utf8',
      windowsHide: true,
      maxBuffer: 16 * 1024 * 1024,
      timeout: timeoutMs,
    } as const
    const child = execFile(program, args, options, (error, output, complaint) => {
      const code = error ? (typeof error.code === 'number' ? error.code : null) : 0
      resolve({ code, output, complaint })
    })
    child.stdin?.on('error', () => {}) // it did not wait for its input
    child.stdin?.end(input)
  })

/** A script of the Mac's own scripting host, whose `run` gets the arguments. */
export const runMacScript = (text: string, ...args: string[]) =>
  runProgram('/usr/bin/osascript', ['-l', 'JavaScript', '-e', text, ...args])

const STARTED_MS = 3000

/** Starts a program that may go on for long. False when it is missing or fails soon. */
export const launch = (program: string, args: string[], options: SpawnOptions = {}): Promise<boolean> =>
  new Promise(resolve => {
    const child = spawn(program, args, { ...options, detached: true, stdio: 'ignore' })
    const started = setTimeout(() => resolve(true), STARTED_MS)
    const settle = (worked: boolean) => {
      clearTimeout(started)
      resolve(worked)
    }
    child.on('error', () => settle(false))
    child.on('exit', code => settle(code === 0))
    child.unref()
  })
