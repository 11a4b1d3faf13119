// Runs one command line of an agent in the member's shell.

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { messageOf } from '../../../shared/narrow'
import { endWithUs, OWN_GROUP } from '../../../shared/node/endGroup'
import { IS_WINDOWS, windowsPowershell } from '../../../shared/node/platform'
import { childEnv } from '../base/childEnv'

export type ShellRun = {
  /** Null for a command that was killed. */
  exitCode: number | null
  /**
   * Both streams in one text, in the order their pieces arrived, cut to its end when long.
   */
  output: string
  seconds: number
  /**
   * True once the timeout has struck, even if the process then ended with a code of its own.
   */
  killed: boolean
}

const KEPT_OUTPUT = 30_000
const CLOSE_MS = 5000
const WINDOWS_COMMAND_LINE = 24_000
const CANNOT_START = 127

/** Never fails: whatever goes wrong is told in the output. */
export function runShell(
  shell: string,
  command: string,
  folder: string,
  timeoutSeconds: number,
): Promise<ShellRun> {
  const startedMs = performance.now()
  const output = tail(KEPT_OUTPUT)
  let killed = false

  return new Promise(resolve => {
    let scriptFile: string | null = null
    let child: ChildProcess | null = null
    let timer: NodeJS.Timeout | undefined
    let done = false

    function finish(exitCode: number | null) {
      // An error, the close of the process and the timer can each arrive here; the first one
      // settles the result and the others are ignored.
      if (done) return
      done = true
      clearTimeout(timer)
      // A process that outlives the command may still hold the pipes; letting go of them keeps
      // late output from arriving.
      for (const stream of [child?.stdout, child?.stderr]) stream?.destroy()
      if (scriptFile) rmSync(scriptFile, { force: true })
      // Added before the text is read, so the note stands at the end and survives the cut.
      if (killed) output.add(`\n[killed after ${timeoutSeconds} s]`)
      const seconds = (performance.now() - startedMs) / 1000
      resolve({ exitCode: killed ? null : exitCode, output: output.text(), seconds, killed })
    }
    function cannotStart(error: unknown) {
      output.add(messageOf(error))
      finish(CANNOT_START)
    }
    function stop(end: () => void) {
      killed = true
      end()
      // The process normally closes soon after being ended, and that finishes the run. This second
      // timer answers anyway if something keeps the pipes open.
      timer = setTimeout(() => finish(null), CLOSE_MS)
    }

    // Writing the script file or spawning can throw at once; other start failures come later as an
    // error event. Both end in cannotStart, so the promise resolves with 127 and the message.
    try {
      let program = shell
      let args = ['-lc', command]
      if (IS_WINDOWS) {
        const script = powershellScript(command)
        // Windows limits the length of a command line, so a long script goes through a temporary
        // file, which finish removes.
        if (script.length > WINDOWS_COMMAND_LINE) {
          scriptFile = join(tmpdir(), `lumaquill-command-${process.pid}-${Date.now()}-${randomUUID()}.ps1`)
          // Without the byte order mark, PowerShell 5.1 would read the file in the system's code
          // page and garble other letters.
          writeFileSync(scriptFile, `\uFEFF${script}`)
        }
        program = windowsPowershell()
        args = powershellArgs(script, scriptFile)
      }
      const options: SpawnOptions = {
        cwd: folder,
        env: childEnv(),
        stdio: ['ignore', 'pipe', 'pipe'],
        windowsHide: true,
        ...OWN_GROUP,
      }
      child = spawn(program, args, options)
    } catch (error) {
      return cannotStart(error)
    }
    for (const stream of [child.stdout, child.stderr]) {
      // A character may be cut in two by the pieces in which output arrives.
      const decoder = new StringDecoder('utf8')
      stream?.on('data', (piece: Buffer) => output.add(decoder.write(piece)))
      stream?.on('end', () => output.add(decoder.end()))
    }
    child.on('error', cannotStart)
    // Close comes after both streams have ended, unlike exit, so no output is missing from the
    // answer.
    child.on('close', finish)
    // endWithUs is called now, right after the start; what it returns is handed to stop when the
    // time is up.
    timer = setTimeout(stop, timeoutSeconds * 1000, endWithUs(child))
  })
}

/** Keeps the end of a long text without copying it for every piece. */
export function tail(length: number) {
  let text = ''
  return {
    add(piece: string) {
      text += piece
      // Cutting only at twice the length makes it rare: with 30,000 kept, the text grows past
      // 60,000 before it is cut back.
      if (text.length > 2 * length) text = text.slice(-length)
    },
    text: () => text.slice(-length).replace(/^[\uDC00-\uDFFF]/, ''), // half a character
  }
}

export const powershellArgs = (script: string, scriptFile: string | null): string[] => [
  ...['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass'],
  ...(scriptFile ? ['-File', scriptFile] : ['-Command', script]),
]

/** PowerShell 5.1 speaks neither UTF-8 nor exit codes unless it is told to. */
export const powershellScript = (command: string): string =>
  [
    "$ProgressPreference = 'SilentlyContinue'",
    '[Console]::OutputEncoding = [Console]::InputEncoding = $OutputEncoding = New-Object System.Text.UTF8Encoding $false',
    "$PSDefaultParameterValues['*:Encoding'] = 'utf8'",
    '$global:LASTEXITCODE = 0',
    command,
    '$lumaquillOk = $?',
    'if ($LASTEXITCODE -ne 0) { exit $LASTEXITCODE } elseif (-not $lumaquillOk) { exit 1 } else { exit 0 }',
  ].join('\r\n')
