// How the chat records a turn: each call of a tool has a row of its own, and what the server knows of it is kept.
import type { ChatEvent } from '../../shared/server/agent'
import { parseToolFacts, type ToolFacts } from './turnEvents'
import { type RecorderWords, TurnRecorder } from './turnRecorder'
import { firstLine } from './turnRows'

export type Facts = Readonly<Record<string, ToolFacts>>

export class AgentRecorder extends TurnRecorder {
  readonly #facts = new Map<string, ToolFacts>()

  constructor(words: RecorderWords, newId?: () => string) {
    super({ words, newId, ownLine: (_step, target) => firstLine(target) })
  }

  /** As known now, by the call's id. */
  get facts(): Facts {
    return Object.fromEntries(this.#facts)
  }

  override progress(kind: string, text: string) {
    if (kind !== 'agentTool') return super.progress(kind, text)
    const facts = parseToolFacts(text)
    if (!facts) return
    this.#facts.set(facts.id, facts)
    this.touch()
  }
}

/** An ended turn, drawn again from its events. */
export function storedTurn(events: readonly ChatEvent[], words: RecorderWords, answer: string) {
  const recorder = new AgentRecorder(words)
  for (const { kind, text } of events) recorder.progress(kind, text)
  return { view: recorder.whole(answer), facts: recorder.facts }
}
