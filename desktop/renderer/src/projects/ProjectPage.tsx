// The open project: its folder, or the screen on which the member works on it now.
import { useEffect } from 'react'
import type { Project } from '../../../../shared/server/projects'
import { useStore } from '../state/appState'
import { ovenLit } from '../state/projectMarks'
import { isMade, isPicture, seen, useProject, useProjectLocal, useProjects } from '../state/projects'
import { useWorkOf } from '../tasks/useWork'
import { useStrings } from '../words/useStrings'
import { AddResult } from './dabcast/AddResult'
import { DabcastStart } from './dabcast/DabcastStart'
import { ProjectDoc } from './folder/ProjectDoc'
import { useRunFailure } from './list/runFailure'
import { GetResult } from './result/GetResult'
import { GetSetup } from './setup/GetSetup'

/**
 * The app state only names the open project; what is known of it is looked up among the projects,
 * so the header and the page cannot disagree about it.
 */
export const useOpenProject = () => useProject(useStore(state => state.project))

export function ProjectPage() {
  const t = useStrings()
  const project = useOpenProject()
  const loaded = useProjects(state => state.loaded)
  const view = useStore(state => state.projectView)
  // Until the projects are loaded the paragraph stays blank, so that the words for an empty list
  // do not flash up first.
  if (!project) {
    return (
      <p className="flex flex-1 items-center justify-center p-8 text-muted-foreground">
        {loaded && t.projectsEmpty}
      </p>
    )
  }
  return (
    <>
      <SeenWhileInView id={project.id} />
      {view === 'doc' ? <ProjectDoc project={project} /> : <ProjectEditor project={project} />}
    </>
  )
}

/** Work may end while the page is open in a window that nobody sees; that stays new until the window shows. */
function SeenWhileInView({ id }: { id: string }) {
  useEffect(() => {
    const look = () => {
      if (document.visibilityState === 'visible') seen(id)
    }
    // The event tells only of changes, so a page that opens in a visible window has to be marked
    // as seen right here.
    look()
    document.addEventListener('visibilitychange', look)
    return () => document.removeEventListener('visibilitychange', look)
  }, [id])
  return null
}

function ProjectEditor({ project }: { project: Project }) {
  const work = useWorkOf(project.id)
  const { step } = useProjectLocal(project.id)
  const again = useProjects(state => state.again[project.id])
  // For a picture, having work is not enough: ovenLit must hold for the project too.
  const isMaking = isPicture(project) && work !== null && ovenLit(project.id)
  // A step of any value counts as busy; only undefined means that there is none.
  const busy = step !== undefined || project.status === 'running' || isMaking
  const isGet = project.hub === 'get'
  // A wish to run again brings back the setup only for 'get' projects. With a made project, no
  // work and `again` set, 'get' shows its setup while another hub keeps showing its result.
  const inSetup = busy || !isMade(project) || (isGet && again !== undefined)
  // The key changes with inSetup, so React builds the section anew on each switch: the fade plays
  // again and no state is carried over. Of the four screens below exactly one shows, and a failure
  // is told only above a result.
  return (
    <section
      key={inSetup ? 'setup' : 'result'}
      data-ui-id="project-editor"
      className="motion-fade flex min-h-0 flex-1 flex-col"
    >
      {!inSetup && <RerunFailure project={project} />}
      {isGet && inSetup && <GetSetup project={project} work={work} />}
      {isGet && !inSetup && <GetResult project={project} work={work} />}
      {!isGet && inSetup && <DabcastStart project={project} work={work} />}
      {!isGet && !inSetup && <AddResult project={project} />}
    </section>
  )
}

/**
 * The words stand above a result that is still there, so the member can go on with it.
 */
function RerunFailure({ project }: { project: Project }) {
  const t = useStrings()
  const failure = useRunFailure(project)
  if (!failure) return null
  return (
    <p data-ui-id="rerun-failure" className="px-4 pt-3 text-failure">
      {t.rerunFailed(failure)}
    </p>
  )
}
