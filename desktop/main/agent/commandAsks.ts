import type { CommandAsk } from '../../bridge/agent'
import type { AgentTask } from './agentTask'

const ASK_MS = 10 * 60_000

/** Commands of agents that wait for the member's word. `changed` hears the whole list whenever it is another. */
export function createCommandAsks(changed: (asks: CommandAsk[]) => void) {
  const asks = new Map<string, { ask: CommandAsk; answer: (allow: boolean) => void }>()
  const currentAsks = () => [...asks.values()].map(({ ask }) => ask)

  return {
    currentAsks,
    answerAsk(task: unknown, allow: unknown) {
      if (typeof task === 'string') asks.get(task)?.answer(allow === true)
    },

    /** No answer is a no, and so is the end of the run that asked: its question is shown nowhere any more. */
    ask: (task: AgentTask, command: string, cwd: string, signal: AbortSignal) =>
      new Promise<boolean>(resolve => {
        if (signal.aborted) return resolve(false)
        const refuse = () => answer(false)
        function answer(allow: boolean) {
          clearTimeout(timer)
          signal.removeEventListener('abort', refuse)
          asks.delete(task.id)
          changed(currentAsks())
          resolve(allow)
        }
        const timer = setTimeout(refuse, ASK_MS)
        signal.addEventListener('abort', refuse)
        asks.set(task.id, { ask: { task: task.id, run: task.run, command, cwd }, answer })
        changed(currentAsks())
      }),
  }
}
