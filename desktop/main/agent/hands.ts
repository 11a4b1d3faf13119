// Carries out the tool calls of an AI agent on this computer. Every place that a tool changes is backed up first in
// the turn it belongs to, so that the member can take the whole turn back.

import type { AgentTool } from '../../../shared/agentTools'
import { entryOf, messageOf } from '../../../shared/narrow'
import { report } from '../base/report'
import { slots } from '../base/turns'
import type { AgentTask, Tool, ToolAnswer } from './agentTask'
import { buildTool, createStillTest, type EffectMachine, newEffectTool } from './effectTools'
import { eyeTools, type Look } from './eyeTools'
import { changingTools, readingTools } from './fileTools'
import { type CommandMachine, finishCommand, runCommand } from './runCommand'
import { createTurnBackups } from './turnBackups'
import { exists, realpath, relOf } from './workspacePaths'

export type HandsMachine = EffectMachine &
  CommandMachine & {
    trash: (path: string) => Promise<void>
    video?: Look
    /** Where a project is now, by its id. */
    folderOf?: (project: string) => string | null
  }
export type Hands = ReturnType<typeof createHands>

export function createHands(workspace: () => string, machine: HandsMachine) {
  const backups = createTurnBackups()
  /** From looking at a place to changing it nobody else changes it: what was seen is still true. */
  const alone = slots(1)
  function oneByOne<Name extends AgentTool>(tools: Record<Name, Tool>) {
    const entries = Object.entries<Tool>(tools).map(([name, { writes, run }]): [string, Tool] => [
      name,
      { writes, run: (root, task) => alone(() => run(root, task)) },
    ])
    return Object.fromEntries(entries) as Record<Name, Tool>
  }
  const stillTest = createStillTest(machine, backups, alone)
  const tools: Record<AgentTool, Tool> = {
    ...readingTools,
    ...oneByOne({ ...changingTools(backups, machine.trash), new_effect: newEffectTool(backups) }),
    ...eyeTools(machine.video, backups, stillTest, machine.folderOf),
    build: buildTool(machine, stillTest),
    run_command: { writes: ['cwd'], run: (root, task) => runCommand(task, root, machine, backups) },
  }
  const rootNow = () => realpath(workspace())

  return {
    /** The places that a task is about to change, as far as they may lie in an effect. */
    placesWritten: (task: AgentTask) =>
      (entryOf(tools, task.tool)?.writes ?? []).map(field => task.input[field]),
    async run(task: AgentTask): Promise<ToolAnswer> {
      try {
        const tool = entryOf(tools, task.tool)
        if (!tool) throw new Error(`unknown tool ${task.tool}`)
        return await tool.run(rootNow(), task)
      } catch (error) {
        return { ok: false, error: messageOf(error) } // the agent hears of it, and tries another way
      }
    },
    /** The answer to a task that the application's end cut off: what its turn changed, and can be undone. */
    async cutOff(task: AgentTask): Promise<ToolAnswer> {
      const answer = { ok: false, error: 'Lumaquill was closed while this ran' }
      try {
        if (task.tool === 'run_command') await finishCommand(task, rootNow(), backups)
        return { ...answer, changes: backups.settle(rootNow(), task.turn) }
      } catch (error) {
        report('Looking for what an unfinished tool changed', error)
        return answer
      }
    },
    restore: (turn: string) => alone(() => backups.restore(rootNow(), turn, machine.trash)),
    relative: (path: string) => relOf(rootNow(), exists(path) ? realpath(path) : path),
  }
}
