import type { CallName, Handler, Handlers } from '../../bridge/contract'
import type { BridgeDoor } from '../../shell/shell'

/** Every subject brings the handlers of its own calls. */
export function answerCalls(bridge: BridgeDoor, ...subjects: Partial<Handlers>[]) {
  for (const handlers of subjects) {
    for (const [name, handler] of Object.entries(handlers))
      bridge.answer(name as CallName, handler as Handler<CallName>)
  }
}
