import { asString } from '../../../shared/narrow'
import { agentHandlers } from '../agent/agentHandlers'
import { createAgent } from '../agent/createAgent'
import { createMakeEffectApi } from '../agent/makeEffectApi'
import { createOldComparisons } from '../agent/oldComparisons'
import { orReport } from '../base/report'
import type { Effects } from '../effects/createEffects'
import { describedByMaker } from '../effects/library/descriptions'
import { withLibraryRoom } from '../effects/library/libraryRoom'
import type { Runner } from '../jobs/exportQueue'
import type { Kit } from '../kit/host/runKit'
import type { LocalAi } from '../local-ai/localAi'
import { createLocalMake } from '../local-ai/making/makeEffectLocal'
import type { Pictures } from '../pictures/createPictures'
import type { Services } from './services'
import type { Finder } from './startFinder'
import type { Jobs } from './startJobs'
import type { Projects } from './startProjects'
import type { Versions } from './startVersions'

type AgentNeeds = {
  services: Services
  jobs: Jobs
  projects: Projects
  effects: Effects
  versions: Versions
  finder: Finder
  pictures: Pick<Pictures, 'makeElement'>
  kit: Kit
  localAi: LocalAi
}

/** The hands that the server's agent has on this computer, and the effects that it makes with them. */
export function startAgent({
  services,
  jobs,
  projects,
  effects,
  versions,
  finder,
  pictures,
  kit,
  localAi,
}: AgentNeeds) {
  const { shell, userDataDir, client, preferences, onSignIn } = services
  const { queue } = jobs
  const common = {
    call: client.callServer,
    projectsRoot: projects.projectsRoot,
    folderOf: projects.folderOf,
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
  const making = {
    ...common,
    videoPathOf: projects.videoPathOf,
    savedSegments: (id: string) => finder.savedSegments(id)?.segments ?? [],
    describedByMaker,
  }
  const { makeEffectApi, endLeftMakes } = createMakeEffectApi({
    ...making,
    userDataDir,
    ensureBuilt: effects.ensureBuilt,
    wakeHands: agent.wakeHands,
    runGone: agent.runGone,
    member: services.account.member,
    localAi: { isOn: localAi.localAiOn, apply: localAi.applyLocalAi },
  })

  const localMake = createLocalMake({
    ...making,
    effectDir(id) {
      effects.scan()
      return effects.effectDir(id)
    },
    names: effects.pageLanguage,
    madeHere: versions.madeHere,
    localAiOn: localAi.localAiOn,
    runs: localAi.runs,
  })

  const root = () => (projects.rootReady() ? projects.projectsRoot() : null)
  const makeEffect: Runner = (args, context) => {
    if (finder.isPicture(asString(args[0]))) return pictures.makeElement(args, context)
    return localMake.isReady() ? localMake.makeEffectLocal(args, context) : makeEffectApi(args, context)
  }

  const wake = () => {
    agent.wakeHands()
    void endLeftMakes().catch(orReport('Ending the makes of an earlier start', undefined))
  }
  onSignIn(wake)
  wake()
  const { compareVideo, extractResponse } = createOldComparisons(userDataDir)
  return {
    wakeHands: agent.wakeHands,
    extractResponse,
    runners: { 'effect-make': withLibraryRoom(root, makeEffect) },
    handlers: agentHandlers({
      agent,
      queue,
      projects,
      isPicture: finder.isPicture,
      localMakeReady: localMake.isReady,
      compareVideo,
    }),
  }
}
