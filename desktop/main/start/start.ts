// The start of the core, in its order: one line for each feature. Every call of the bridge is answered before the
// window opens, so that the page may use all of them from its first script on.

import type { CallName, Handlers } from '../../bridge/contract'
import type { Shell, WindowOptions } from '../../shell/shell'
import { resolveLang } from '../account/preferences'
import { appKind, LINK_SCHEMES, serverAddress, userDataDir } from '../base/appKind'
import { report } from '../base/report'
import { effectHandlers } from '../effects/effectHandlers'
import { exportHandlers } from '../jobs/exportHandlers'
import { openMainWindow } from './mainWindow'
import { type Mockup, startMockup } from './mockup'
import { createRyScheme } from './ryScheme'
import { answerSecondStarts } from './secondStarts'
import { createServices } from './services'
import { startAdmin } from './startAdmin'
import { startAgent } from './startAgent'
import { startEffects } from './startEffects'
import { startFinder } from './startFinder'
import { startFinderRuns } from './startFinderRuns'
import { startHowto } from './startHowto'
import { startJobs } from './startJobs'
import { startKit } from './startKit'
import { startLocalAi } from './startLocalAi'
import { startMedia } from './startMedia'
import { startPictures } from './startPictures'
import { projectAnswers, projectSources, startProjects } from './startProjects'
import { startUpdates } from './startUpdates'
import { startVersions } from './startVersions'
import { windowHandlers } from './windowHandlers'

export type StartOptions = {
  env: Record<string, string | undefined>
  args: string[]
  page: WindowOptions['page']
  mockup: Mockup | null
  /** What newer releases are signed with; only a released copy has it. */
  releaseKey?: string
}

export async function start(shell: Shell, { env, args, page, mockup, releaseKey }: StartOptions) {
  const kind = appKind(shell.app)
  const dataDir = userDataDir(shell.app, shell.folder('appData'), env)
  if (!(await shell.lifeCycle.claim(dataDir, args))) {
    console.log('Lumaquill runs already.')
    return shell.lifeCycle.quit()
  }

  const services = createServices(shell, {
    kind,
    server: serverAddress(shell.app, env),
    userDataDir: dataDir,
  })
  if (shell.app.packaged) shell.lifeCycle.registerLinkScheme(LINK_SCHEMES[kind])
  answerSecondStarts(services)
  shell.lifeCycle.onAllWindowsClosed(() => shell.lifeCycle.quit())
  shell.setTheme(services.preferences.current().theme)

  const jobs = startJobs(services)
  const projects = startProjects(services, jobs)
  const localAi = startLocalAi(services)
  const effects = startEffects(services, projects, localAi)
  const media = startMedia(services, projects, effects)
  const versions = startVersions(services, effects, media)
  const runs = startFinderRuns(services, jobs, projects)
  const kit = startKit(services, projects, effects)
  const pictures = startPictures(services, projects, effects, media, runs, kit)
  const finder = startFinder(services, jobs, projects, media, runs, pictures)
  const agent = startAgent({
    services,
    jobs,
    projects,
    effects,
    versions,
    finder,
    pictures,
    kit,
    localAi,
  })
  const howto = startHowto(services, projects, effects)
  const admin = startAdmin(services, projects)
  const updates = startUpdates(services, env, releaseKey)

  shell.scheme.serve(
    createRyScheme({
      serverFile: services.client.serverFile,
      galleryResponse: effects.galleryResponse,
      fontResponse: media.fontResponse,
      elementPicture: pictures.elementPicture,
      extractResponse: agent.extractResponse,
      adminCode: admin.adminCode,
      ...projectSources(projects),
    }),
  )
  const handlers: Handlers = {
    ...windowHandlers(services, { projectList: projects.reconcile, chat: agent.wakeHands }),
    ...projectAnswers(services, projects),
    ...exportHandlers(jobs.queue, projects.videoPathOf),
    ...effectHandlers(effects, jobs.queue, shell.bridge.push),
    ...media.handlers,
    ...finder.handlers,
    ...pictures.handlers,
    ...agent.handlers,
    ...localAi.handlers,
    ...howto.handlers,
    ...admin.handlers,
    ...updates.handlers,
  }
  for (const [name, handler] of Object.entries(handlers)) shell.bridge.answer(name as CallName, handler)
  jobs.queue.startExports({
    runners: { ...media.runners, ...effects.runners, ...agent.runners },
    lang: () => resolveLang(services.preferences.current().lang, shell.languages()),
    makeWay: () => (localAi.localAiOn() ? 'claude-code' : 'api'),
  })

  services.session.flush().catch(error => report('Ending signed-out sessions', error))
  await startMockup(mockup, services.session, services.client.callServer)
  await openMainWindow(shell, page, mockup?.title)
}
