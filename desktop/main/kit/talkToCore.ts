// The kit's side of the conversation: one start, any number of asks with their answers, and one last message.

import { messageOf } from '../../../shared/narrow'
import { type Ask, setMachine } from './link'
import type { AnswerMessage, CoreMessage, KitMessage, StartMessage } from './protocol'

/**
 * A parameter of type `never` lets functions with any argument type into the record, which is why
 * `run` has to cast the arguments it passes.
 */
type Commands = Record<string, (args: never) => unknown>

/** Answers what takes the core's messages. */
export function talkToCore(commands: Commands, send: (message: KitMessage) => void) {
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  let serial = 0

  const ask = ((what: string, args: unknown) =>
    new Promise((resolve, reject) => {
      // Stored before sending, so that even an immediate answer finds its promise. Numbers start
      // at 1 and are never reused here.
      waiting.set(++serial, { resolve, reject })
      send({ ask: serial, what, args })
    })) as Ask

  function take({ answer, value, error }: AnswerMessage) {
    const asked = waiting.get(answer)
    waiting.delete(answer)
    // An empty error text still rejects, as only `undefined` means success. An answer to an
    // unknown number does nothing.
    if (error === undefined) asked?.resolve(value)
    else asked?.reject(new Error(error))
  }

  async function run({ start: { settings, command, args } }: StartMessage) {
    setMachine(settings, ask)
    try {
      // Inherited names such as `toString` must not count as commands.
      if (!Object.hasOwn(commands, command)) throw new Error(`the kit has no command ${command}`)
      send({ done: await commands[command]!(args as never) })
    } catch (error) {
      send({ failed: messageOf(error) })
    }
  }

  return (message: CoreMessage) => {
    if ('answer' in message) take(message)
    else void run(message)
  }
}
