/*
 * Runs an agent's shell command and works out what it changed from a look at the folder before and
 * after. The checks come first and throw, so a refused command never reaches the snapshot. Then
 * the shell runs, and the turn's backups receive what was touched. Both exported runners derive
 * the same stage folder from the task's turn and id, which is how finishCommand finds the snapshot
 * of a run that was cut short.
 */
import { join } from 'node:path'
import { asString } from '../../../shared/narrow'
import { isDir } from '../base/folders'
import type { AgentTask, ToolAnswer } from './agentTask'
import { forgetBefore, lookAfter, lookBefore, seenBefore } from './commandChanges'
import { runShell } from './runShell'
import type { TurnBackups } from './turnBackups'
import { turnFolder } from './turnManifest'
import { realpath, relOf, resolveInside } from './workspacePaths'

export type CommandMachine = {
  canRunCommands: (task: AgentTask) => Promise<boolean>
  askFirst: () => boolean
  ask: (task: AgentTask, command: string, cwd: string) => Promise<boolean>
  shell?: string
}

/**
 * Zero, missing or non-numeric input becomes 600. The rest is held between 1 and 3600: 0.4 rounds
 * to 0 and ends as 1, 5000 ends as 3600.
 */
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
  const stageDir = stageOf(root, task)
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
    const before = await lookBefore(folder, stageDir)
    const run = await runShell(machine.shell ?? '/bin/zsh', command, folder, timeoutSecondsOf(input.timeout))
    const after = await lookAfter(before)
    // backUp moves staged copies away by renaming them, so it must finish before the finally block
    // forgets the stage.
    await backups.backUp(
      root,
      turn,
      after.map(({ touched }) => touched),
    )
    // Changes are named from the root: with cwd "src", "a.ts" becomes "src/a.ts". At the root cwd
    // is empty and adds no prefix.
    const changes = after.map(({ path, change }) => ({ path: cwd ? `${cwd}/${path}` : path, change }))
    const { exitCode, output } = run
    // A command that failed or was killed still answers ok; the exit code tells them apart.
    return { ok: true, json: { exitCode, seconds: Math.round(run.seconds * 10) / 10, output, cwd }, changes }
  } finally {
    await forgetBefore(stageDir)
  }
}

const stageOf = (root: string, { id, turn }: AgentTask) =>
  join(turnFolder(root, turn), `stage-${id.replace(/\W/g, '')}`)

/** Backs up what a command changed that ended together with the application. */
export async function finishCommand(task: AgentTask, root: string, backups: Pick<TurnBackups, 'backUp'>) {
  const stageDir = stageOf(root, task)
  const before = seenBefore(stageDir)
  if (before) {
    const after = await lookAfter(before)
    await backups.backUp(
      root,
      task.turn,
      after.map(({ touched }) => touched),
    )
  }
  await forgetBefore(stageDir)
}
