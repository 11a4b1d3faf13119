import type { CallName, Handler, Handlers } from '../../bridge/contract'
import type { BridgeDoor } from '../../shell/shell'

/** What the page can ask for and nothing answers yet: such a call fails with an error that names it. */
type NotYetAnswered = 'sourceUpdateStatus' | 'runSourceUpdate'

/** Every call is either answered or in the list above, never both. */
type AllHandlers = Omit<Handlers, NotYetAnswered> & { [Name in NotYetAnswered]?: never }

export function answerCalls(bridge: BridgeDoor, handlers: AllHandlers) {
  for (const [name, handler] of Object.entries(handlers))
    bridge.answer(name as CallName, handler as Handler<CallName>)
}
