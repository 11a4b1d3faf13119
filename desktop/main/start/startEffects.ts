import { createEffects } from '../effects/createEffects'
import { createFolderQuestions } from '../local-ai/askAboutFolder'
import type { LocalAi } from '../local-ai/localAi'
import type { Services } from './services'
import type { Projects } from './startProjects'

/** Starts after the projects: the effects lie in their root. */
export function startEffects(
  { shell, client, account, userDataDir }: Services,
  projects: Projects,
  localAi: LocalAi,
) {
  const effects = createEffects({
    appDir: shell.app.dir,
    userDataDir,
    shell,
    projects,
    server: client,
    member: account.member,
    ai: { isOn: localAi.localAiOn, ask: createFolderQuestions(localAi) },
    onEffectsChanged: ids => shell.bridge.push('effectsChanged', { ids }),
  })
  effects.startEffects()
  shell.lifeCycle.onQuit(effects.close)
  return effects
}
