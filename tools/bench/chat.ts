import { AgentRecorder, type RecorderWords } from '../../kits/chat-view/agentRecorder'
import type { BenchRows } from '../benchRow'

const EVENTS = 20_000

const words: RecorderWords = {
  rowTitle: kind => kind,
  stepTitle: () => 'Step',
  retrying: String,
  retried: String,
}
/** A long turn: an answer that comes word by word, and calls that are reported twice. */
const events = Array.from({ length: EVENTS }, (_, index) => {
  if (index % 4 < 2) return { kind: 'delta', text: `word ${index}${index % 40 === 0 ? '\n' : ' '}` }
  const step = { kind: 'read', text: `file ${index}`, id: `c${index >> 2}`, tool: 'read_file' }
  return { kind: 'step', text: JSON.stringify({ ...step, status: index % 4 === 2 ? 'running' : 'ok' }) }
})
const timed = (work: () => unknown) => {
  const startedMs = performance.now()
  work()
  return performance.now() - startedMs
}

export const rows: BenchRows = [
  () => ({
    name: `folding ${EVENTS} events of a turn`,
    unit: 'ms',
    ours: async () =>
      timed(() => {
        const recorder = new AgentRecorder(words)
        for (const { kind, text } of events) recorder.progress(kind, text)
        return recorder.finish('')
      }),
    against: {
      name: 'parsing their JSON',
      measure: async () => timed(() => events.map(({ kind, text }) => kind === 'step' && JSON.parse(text))),
    },
  }),
]
