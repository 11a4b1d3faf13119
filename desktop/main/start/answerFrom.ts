import { callNames, type Handlers } from '../../bridge/contract'
import type { RyHandler, Shell } from '../../shell/shell'

export type Core = { handlers: Handlers; serveRy: RyHandler }

/** The page may call everything from its first script on. What it asks before the core is there waits for it. */
export function answerFrom(shell: Pick<Shell, 'bridge' | 'scheme'>, core: Promise<Core>) {
  for (const name of callNames)
    shell.bridge.answer(name, async (page, ...args) => {
      const handler = (await core).handlers[name] as (...given: unknown[]) => unknown
      return handler(page, ...args)
    })
  shell.scheme.serve(async request => (await core).serveRy(request))
}
