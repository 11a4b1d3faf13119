import { asList } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { readJson } from '../base/jsonFiles'
import { orReport } from '../base/report'
import { type AgentTask, taskOf } from './agentTask'

/**
 * The tool calls that were taken from the server and not answered yet. The next start answers those that the
 * application's end cut off: without that their runs would wait in vain.
 */
export function createOpenTasks(file: string) {
  const cutOff = asList(readJson(file)).flatMap(raw => taskOf(raw) ?? [])
  const open = new Map(cutOff.map(task => [task.id, task]))
  async function save() {
    const tasks = [...open.values()].map(({ id, run, tool, turn }) => ({ id, run, tool, turn }))
    writeAtomic(file, JSON.stringify(tasks))
  }
  const kept = () => void save().catch(orReport('Noting the open tools of the agent', undefined))
  return {
    cutOff,
    ids: () => [...open.keys()],
    add(task: AgentTask) {
      open.set(task.id, task)
      kept()
    },
    remove(task: AgentTask) {
      open.delete(task.id)
      kept()
    },
  }
}
