// Runs commands of the measuring kit: each in a process of its own, which is watched until its last message and then
// ended with whatever it started.

import { availableParallelism } from 'node:os'
import { messageOf } from '../../../../shared/narrow'
import { functionScript } from '../../../../shared/node/functionScript'
import type { Shell } from '../../../shell/shell'
import { Cancelled, throwIfCancelled } from '../../base/cancelling'
import { slots } from '../../base/turns'
import type { KitCommands } from '../commands'
import type {
  AnswerMessage,
  AskMessage,
  KitMessage,
  KitServices,
  KitSettings,
  StartMessage,
} from '../protocol'
import { createEffectStills, type DrawsEffects } from './effectStills'
import { createKitPages } from './kitPages'

const KITS = Math.max(1, Math.floor(availableParallelism() / 3))
const MOST_MINUTES = 8

export type KitDeps = {
  shell: Pick<Shell, 'startWorker' | 'openOffscreen'>
  effects: DrawsEffects
  settings: () => KitSettings
}

/** What the core answers a run with. `end` closes what it left open. */
export function createServices({
  shell,
  effects,
  settings,
}: Omit<KitDeps, 'shell'> & { shell: Pick<Shell, 'openOffscreen'> }) {
  const { end, ...pages } = createKitPages(shell.openOffscreen)
  const services: KitServices = {
    ...pages,
    stills: createEffectStills(effects),
    letterScript: name => functionScript(settings().appDir, `in-page/letters/${name}`),
  }
  return { services, end }
}

/** A command with what it takes and answers, as the kit itself says. */
export type Kit = <Name extends keyof KitCommands>(
  command: Name,
  args: Parameters<KitCommands[Name]>[0],
  signal?: AbortSignal,
) => Promise<Awaited<ReturnType<KitCommands[Name]>>>

export function createKit(deps: KitDeps): Kit {
  const inSlot = slots(KITS)

  function run(command: string, args: unknown, signal?: AbortSignal): Promise<unknown> {
    throwIfCancelled(signal)
    const worker = deps.shell.startWorker({ name: 'Lumaquill effects', entry: 'effectKit' })
    const { services, end } = createServices(deps)

    return new Promise((resolve, reject) => {
      let settle: (() => void) | null = null
      /** The first outcome counts. It is told once the process is gone and its files are free again. */
      function finish(outcome: () => void) {
        if (settle) return
        settle = outcome
        clearTimeout(timer)
        signal?.removeEventListener('abort', cancel)
        worker.kill()
      }
      const fail = (text: string) => finish(() => reject(new Error(text)))
      const cancel = () => finish(() => reject(new Cancelled()))
      const timer = setTimeout(() => fail(`took longer than ${MOST_MINUTES} minutes`), MOST_MINUTES * 60_000)
      signal?.addEventListener('abort', cancel, { once: true })

      worker.onMessage(message => {
        if (settle) return
        const said = message as KitMessage
        if ('ask' in said) void serve(services, said).then(answer => settle ?? worker.send(answer))
        else if ('failed' in said) fail(said.failed)
        else finish(() => resolve(said.done))
      })
      worker.onExit(exitCode => {
        fail(`the effect kit stopped (${exitCode})`)
        void end().then(settle)
      })
      worker.send({ start: { settings: deps.settings(), command, args } } satisfies StartMessage)
    })
  }

  return (command, args, signal) => inSlot(() => run(command, args, signal), signal) as never
}

async function serve(services: KitServices, { ask, what, args }: AskMessage): Promise<AnswerMessage> {
  try {
    if (!Object.hasOwn(services, what)) throw new Error(`the core has no service ${what}`)
    return { answer: ask, value: await services[what as keyof KitServices](args as never) }
  } catch (error) {
    return { answer: ask, error: messageOf(error) }
  }
}
