import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { asString } from '../../../shared/narrow'
import { isDir } from '../projects/projectFolders'
import type { AgentTask, FileChange, ToolAnswer } from './agentTask'
import { snapshot } from './folderWalks'
import { runShell } from './runShell'
import { stageCopies } from './stageCopies'
import { type Touched, type TurnBackups, turnFolder } from './turnBackups'
import { realpath, relOf, resolveInside } from './workspacePaths'

const SNAPSHOT_FILES = 20_000

export type CommandMachine = {
  canRunCommands: (task: AgentTask) => Promise<boolean>
  askFirst: () => boolean
  ask: (task: AgentTask, command: string, cwd: string) => Promise<boolean>
  shell?: string
}

export function timeoutSecondsOf(raw: unknown): number {
  const seconds = Math.round(Number(raw) || 600)
  return Math.min(3600, Math.max(1, seconds))
}

/** Runs a command and finds out what it changed, by comparing its folder before and after. */
export async function runCommand(
  task: AgentTask,
  root: string,
  machine: CommandMachine,
  backups: Pick<TurnBackups, 'backUp'>,
): Promise<ToolAnswer> {
  const { input, turn } = task
  const command = asString(input.command)
  if (command.trim() === '') throw new Error('no command')
  const stageDir = join(turnFolder(root, turn), `stage-${task.id.replace(/\W/g, '')}`)
  if (!(await machine.canRunCommands(task))) throw new Error('run_command is not available for this member')
  const asked = resolveInside(root, asString(input.cwd), { rootAllowed: true })
  if (!isDir(asked)) {
    throw new Error(`${input.cwd} is not a folder`)
  }
  const cwd = relOf(root, asked)
  if (machine.askFirst() && !(await machine.ask(task, command, cwd))) {
    throw new Error('the member refused to run this command')
  }

  const folder = realpath(asked) // the command may change where links lead
  try {
    const before = await snapshot(folder)
    const isSmall = before.size <= SNAPSHOT_FILES
    const staged = isSmall ? await stageCopies(folder, before.keys(), stageDir) : new Set<string>()
    const run = await runShell(machine.shell ?? '/bin/zsh', command, folder, timeoutSecondsOf(input.timeout))
    const after = await snapshot(folder)

    const touched: Touched[] = []
    const changes: FileChange[] = []
    const copyOf = (path: string) => (staged.has(path) ? { staged: join(stageDir, path) } : {})
    const note = (path: string, change: FileChange['change']) =>
      changes.push({ path: cwd ? `${cwd}/${path}` : path, change })
    // What is gone comes first: a file may stand where its folder was, and must not count as all that was in it.
    for (const path of before.keys()) {
      if (!after.has(path) && staged.has(path)) touched.push({ place: join(folder, path), ...copyOf(path) })
    }
    for (const [path, stamp] of after) {
      const known = before.get(path)
      if (known === stamp) continue
      touched.push({ place: join(folder, path), ...(known === undefined ? { absent: true } : copyOf(path)) })
      note(path, known === undefined ? 'created' : 'modified')
    }
    for (const path of before.keys()) if (!after.has(path)) note(path, 'trashed')
    await backups.backUp(root, turn, touched)
    const { exitCode, output } = run
    return { ok: true, json: { exitCode, seconds: Math.round(run.seconds * 10) / 10, output, cwd }, changes }
  } finally {
    await rm(stageDir, { recursive: true, force: true })
  }
}
