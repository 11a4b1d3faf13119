// The start of the core, in its order: one line for each feature. Every call of the bridge is answered before the
// window opens, so that the page may use all of them from its first script on.

import type { Shell, WindowOptions } from '../../shell/shell'
import { resolveLang } from '../account/preferences'
import { appKind, LINK_SCHEMES, serverAddress, userDataDir } from '../base/appKind'
import { effectHandlers } from '../effects/effectHandlers'
import { exportHandlers } from '../jobs/exportHandlers'
import { answerCalls } from './answerCalls'
import { openMainWindow } from './mainWindow'
import { type Mockup, startMockup } from './mockup'
import { createRyScheme } from './ryScheme'
import { answerSecondStarts } from './secondStarts'
import { createFrame } from './services'
import { startAgent } from './startAgent'
import { startEffects } from './startEffects'
import { startFinder } from './startFinder'
import { startJobs } from './startJobs'
import { startMedia } from './startMedia'
import { projectCalls, projectSources, startProjects } from './startProjects'
import { frameCalls } from './windowCalls'

export type StartOptions = {
  env: Record<string, string | undefined>
  args: string[]
  page: WindowOptions['page']
  mockup: Mockup | null
}

export async function start(shell: Shell, { env, args, page, mockup }: StartOptions) {
  const kind = appKind(shell.app)
  const dataDir = userDataDir(shell.app, shell.folder('appData'), env)
  if (!(await shell.lifeCycle.claim(dataDir, args))) {
    console.log('Lumaquill runs already.')
    return shell.lifeCycle.quit()
  }

  const frame = createFrame(shell, { kind, server: serverAddress(shell.app, env), userDataDir: dataDir })
  if (shell.app.packaged) shell.lifeCycle.registerLinkScheme(LINK_SCHEMES[kind])
  answerSecondStarts(frame)
  shell.lifeCycle.onAllWindowsClosed(() => shell.lifeCycle.quit())
  shell.setTheme(frame.preferences.current().theme)

  const jobs = startJobs(frame)
  const projects = startProjects(frame)
  const effects = startEffects(frame, projects)
  const media = startMedia(frame, projects, effects)
  const finder = startFinder(frame, jobs, projects, media)
  const agent = startAgent(frame, jobs, projects, effects, finder)

  shell.scheme.serve(
    createRyScheme({
      serverFile: frame.client.serverFile,
      galleryResponse: effects.galleryResponse,
      fontResponse: media.fontResponse,
      ...projectSources(projects),
    }),
  )
  answerCalls(
    shell.bridge,
    frameCalls(frame, { projectList: projects.reconcile, chat: agent.wakeHands }),
    projectCalls(frame, projects),
    exportHandlers(jobs.queue, projects.videoPathOf),
    effectHandlers(effects, jobs.queue, shell.bridge.push),
    media.handlers,
    finder.handlers,
    agent.handlers,
  )
  jobs.queue.startExports({
    runners: { ...media.runners, ...effects.runners, ...agent.runners },
    lang: () => resolveLang(frame.preferences.current().lang, shell.languages()),
    makeWay: () => 'api',
  })

  frame.session.flush().catch(error => console.warn('Signed-out sessions could not be ended:', error))
  await startMockup(mockup, frame.session, frame.client.callServer)
  await openMainWindow(shell, page, mockup?.title)
}
