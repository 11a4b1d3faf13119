import { asString } from '../../../shared/narrow'
import { agentHandlers } from '../agent/agentHandlers'
import { createAgent } from '../agent/createAgent'
import { createMakeEffectApi } from '../agent/makeEffectApi'
import { createOldComparisons } from '../agent/oldComparisons'
import type { Effects } from '../effects/createEffects'
import { describedByMaker } from '../effects/library/descriptions'
import type { Runner } from '../jobs/exportQueue'
import type { Kit } from '../kit/host/runKit'
import type { LocalAi } from '../local-ai/localAi'
import type { Pictures } from '../pictures/createPictures'
import type { Services } from './services'
import type { Finder } from './startFinder'
import type { Jobs } from './startJobs'
import type { Projects } from './startProjects'
import type { Versions } from './startVersions'

/** The hands that the server's agent has on this computer, and the effects that it makes with them. */
export function startAgent(
  { shell, userDataDir, client, preferences, onSignIn }: Services,
  { queue }: Jobs,
  projects: Projects,
  effects: Effects,
  versions: Versions,
  finder: Finder,
  pictures: Pick<Pictures, 'makeElement'>,
  kit: Kit,
  localAi: LocalAi,
) {
  const common = {
    call: client.callServer,
    projectsRoot: projects.projectsRoot,
    trash: shell.files.trash,
  }
  const agent = createAgent({
    ...common,
    userDataDir,
    askBeforeCommands: () => preferences.current().askBeforeCommands,
    push: shell.bridge.push,
    effects,
    versions,
    openOffscreen: shell.openOffscreen,
    enqueueExport: queue.enqueueExport,
    kit,
  })
  const makeOfVideo = createMakeEffectApi({
    ...common,
    videoPathOf: projects.videoPathOf,
    folderOf: projects.folderOf,
    ensureBuilt: effects.ensureBuilt,
    savedSegments: id => finder.savedSegments(id)?.segments ?? [],
    describedByMaker,
    wakeHands: agent.wakeHands,
    localAi: { isOn: localAi.localAiOn, apply: localAi.applyLocalAi },
  })

  const makeEffect: Runner = (args, context) =>
    finder.isPicture(asString(args[0])) ? pictures.makeElement(args, context) : makeOfVideo(args, context)

  onSignIn(agent.wakeHands)
  agent.wakeHands()
  const { compareVideo, extractResponse } = createOldComparisons(userDataDir)
  return {
    wakeHands: agent.wakeHands,
    extractResponse,
    runners: { 'effect-make': makeEffect },
    handlers: agentHandlers({
      agent,
      queue,
      projects,
      isPicture: finder.isPicture,
      localMakeReady: () => false,
      compareVideo,
    }),
  }
}
