// The start of the core, in its order: one line for each feature. The window opens meanwhile, and what its page asks
// waits until all of this is done.

import type { Handlers } from '../../bridge/contract'
import type { Shell } from '../../shell/shell'
import { type createPreferences, resolveLang } from '../account/preferences'
import { appKind, LINK_SCHEMES, serverAddress } from '../base/appKind'
import { report } from '../base/report'
import { effectHandlers } from '../effects/effectHandlers'
import { exportHandlers } from '../jobs/exportHandlers'
import type { Core } from './answerFrom'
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
import { projectAnswers, projectSources, startPlayerCopies, startProjects } from './startProjects'
import { startUpdates } from './startUpdates'
import { startVersions } from './startVersions'
import { windowHandlers } from './windowHandlers'

export type StartOptions = {
  env: Record<string, string | undefined>
  /** Claimed already: no other copy runs on it. */
  userDataDir: string
  preferences: ReturnType<typeof createPreferences>
  mockup: Mockup | null
  /** What newer releases are signed with; only a released copy has it. */
  releaseKey?: string
}

/**
 * Builds the services, then the features, each handed the earlier ones it needs, so a line can
 * move up only as far as its arguments allow. Then it gathers the features' handlers and file
 * sources into the core. Calls passed through answerFrom wait for this promise, so a slow step
 * here delays them and an error in it makes them fail.
 */
export async function start(shell: Shell, options: StartOptions): Promise<Core> {
  const { env, userDataDir, preferences, mockup, releaseKey } = options
  const kind = appKind(shell.app)
  const services = createServices(shell, {
    kind,
    server: serverAddress(shell.app, env),
    userDataDir,
    preferences,
  })
  // An unpackaged copy does not register itself for links.
  if (shell.app.packaged) shell.lifeCycle.registerLinkScheme(LINK_SCHEMES[kind])
  answerSecondStarts(services)

  // The queue is made first because projects, finder and agent take it, but its runners come from
  // features made later, so exports are started only further down.
  const jobs = startJobs(services)
  const projects = startProjects(services, jobs)
  const localAi = startLocalAi(services)
  const effects = startEffects(services, projects, localAi)
  const media = startMedia(services, projects, effects)
  const versions = startVersions(services, effects, media)
  const runs = startFinderRuns(services, jobs, projects)
  const copies = startPlayerCopies(services, projects, runs)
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

  // The scheme treats most sources as optional: one left out here raises no type error, and its
  // host just answers "not found".
  const serveRy = createRyScheme({
    serverFile: services.client.serverFile,
    galleryResponse: effects.galleryResponse,
    fontResponse: media.fontResponse,
    elementPicture: pictures.elementPicture,
    extractResponse: agent.extractResponse,
    adminCode: admin.adminCode,
    ...projectSources(projects, copies),
  })
  // The type makes the compiler demand that every call has a handler. It does not notice two
  // features giving the same name: the later spread wins.
  const handlers: Handlers = {
    ...windowHandlers(services, { projectList: projects.reconcile, chat: agent.wakeHands }),
    ...projectAnswers(services, projects, copies),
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
  // Possible only now, as the runners come from media, effects and agent together. Here too a
  // later spread wins over an equal name.
  jobs.queue.startExports({
    runners: { ...media.runners, ...effects.runners, ...agent.runners },
    // This and makeWay are functions, so the language and the choice of local AI are read when the
    // queue asks, and a change made while the application runs counts.
    lang: () => resolveLang(services.preferences.current().lang, shell.languages()),
    makeWay: () => (localAi.localAiOn() ? 'claude-code' : 'api'),
  })

  // Not awaited: the window's calls need not wait for the server to end old sessions, and a
  // failure is only reported.
  services.session.flush().catch(error => report('Ending signed-out sessions', error))
  // Awaited, so in mockup mode the sign-in attempt is over before the page gets its first answer.
  // Outside that mode it returns at once.
  await startMockup(mockup, services.session, services.client.callServer)
  return { handlers, serveRy }
}
