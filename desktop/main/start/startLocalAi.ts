import type { Handlers } from '../../bridge/contract'
import { createLocalAi } from '../local-ai/localAi'
import type { Services } from './services'

/** The member's own AI. Only administrators can have it work for them. */
export function startLocalAi({ shell, client, preferences, userDataDir, onMember }: Services) {
  const localAi = createLocalAi({
    call: client.callServer,
    serverFile: client.serverFile,
    switchedOn: () => preferences.current().localAi,
    userDataDir,
    changed: () => shell.bridge.push('localAiChanged', undefined),
  })
  onMember(localAi.noteMember)
  shell.lifeCycle.onQuit(localAi.endAll)

  return {
    ...localAi,
    handlers: {
      localAi: () => (localAi.isAdmin() ? localAi.localAiState() : null),
      async setLocalAi(_page, on) {
        if (!localAi.isAdmin() || typeof on !== 'boolean') return null
        preferences.change({ localAi: on })
        await localAi.applyLocalAi()
        return localAi.localAiState()
      },
    } satisfies Partial<Handlers>,
  }
}
