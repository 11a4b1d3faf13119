// Starts, stops and ends work on a project. Every call keeps the project's step in the store in line with what runs,
// and every failure comes back as an answer.
import { asString, messageOf } from '../../../../../shared/narrow'
import type { AiPick } from '../../../../../shared/server/aiChoices'
import type { ChosenSegment } from '../../../../../shared/server/finder'
import { pathTo } from '../../../../../shared/server/pathTo'
import type { Project } from '../../../../../shared/server/projects'
import type { ServerAnswer } from '../../../../bridge/account'
import type { ProgressMessage } from '../../../../bridge/finder'
import { refreshCredits } from '../../credits/credits'
import { api, throwIfRefused } from '../../state/api'
import { bridge } from '../../state/bridge'
import { dropPart, putOutOven } from '../../state/projectMarks'
import {
  ended,
  getProjects,
  type ProjectLocal,
  patchLocal,
  resolveNames,
  setProjects,
} from '../../state/projects'
import { dropFirstDoc, keepFirstDoc } from './firstDoc'
import { leaveProject, poll, reloadProjects } from './loadProjects'
import { dropAfterExport, resumeMakes } from './makeEffects'

const STOPPED = 499
const NO_STEP: ProjectLocal = { step: undefined, progress: undefined }

/** The page may lose the core in the middle of a call; for the caller that is a failure like any other. */
const asAnswer = (call: () => Promise<ServerAnswer>): Promise<ServerAnswer> =>
  call().catch(error => ({ status: 500, json: { code: 'local', error: messageOf(error) } }))

export const codeOf = ({ status, json }: ServerAnswer) =>
  typeof json.code === 'string' ? json.code : String(status)

/** The steps that this page waits for itself. */
const awaited: string[] = []
async function awaitStep(id: string, call: () => Promise<ServerAnswer>) {
  awaited.push(id)
  const answer = await asAnswer(call)
  awaited.splice(awaited.indexOf(id), 1)
  return answer
}

/**
 * Follows the steps that run on this computer, also those that began before the page was loaded: `onLeft` hears of their
 * ends. Answers the way to stop.
 */
export function watchSteps(onLeft: (id: string, isDone: boolean) => void) {
  const show = ({ id, step, progress, count, every, from }: ProgressMessage) => {
    const isScan = step === 'scan' && count !== undefined && every && from !== undefined
    patchLocal(id, { step, progress, failure: undefined, ...(isScan && { scan: { count, every, from } }) })
  }
  const stops = [
    bridge().onProgress(show),
    bridge().onStepEnded(async ({ id, refusal }) => {
      if (awaited.includes(id)) return
      // The list first: without it the project would be at rest for a moment as it was before the step.
      await reloadProjects()
      onLeft(id, refusal === null)
      if (!getProjects().local[id]?.step) return
      if (refusal) {
        dropAfterExport(id)
        putOutOven(id)
        return showRefused(id, refusal)
      }
      ended(id)
      patchLocal(id, { ...NO_STEP, scan: undefined })
    }),
  ]
  void bridge()
    .runningSteps()
    .then(steps => steps.forEach(show))
    .then(resumeMakes)
    .catch(() => {})
  return () => {
    for (const stop of stops) stop()
  }
}

async function firstStep(id: string, scan: ProjectLocal['scan'], call: () => Promise<ServerAnswer>) {
  patchLocal(id, { step: 'scan', progress: 0, scan, failure: undefined })
  const answer = await awaitStep(id, call)
  // Looking again takes back the failure of the last time, and whoever goes on needs the list as it is now.
  if (answer.status === 200) await reloadProjects()
  else void reloadProjects()
  if (answer.status !== STOPPED) ended(id)
  patchLocal(id, { ...NO_STEP, scan: undefined })
  void refreshCredits()
  return answer
}

/** Finds what moves between two seconds of a video. With status 200 `json` is `FoundSegments`. */
export const findSegments = (id: string, from: number, to: number, ai: AiPick | null) =>
  firstStep(id, { count: 0, every: 0.5, from }, () => bridge().findSegments(id, from, to, resolveNames(), ai))

/** Finds the elements of a picture. With status 200 `json` is `FoundElements`. */
export const findElements = (id: string, anew: boolean, ai: AiPick | null) =>
  firstStep(id, undefined, () => bridge().findElements(id, anew, resolveNames(), ai))

export type SecondStep = {
  chosen: ChosenSegment[]
  /** Written into the project's folder once the result is there. */
  doc: string
  /**
   * Called once when the step ends without a result, before the store shows the project at rest: whoever waits for
   * the result must let go first, or takes the result of an earlier run for the new one.
   */
  onRefused?: () => void
}

const refusals = new Map<string, () => void>()
function tellRefused(id: string) {
  const tell = refusals.get(id)
  refusals.delete(id)
  tell?.()
}

/**
 * Extracts the chosen effects, or without a second step adds effects: to what is said, or to the lines of an SRT text.
 * Answers null or the code of the failure.
 */
export async function runProject(
  id: string,
  second?: SecondStep,
  ai: AiPick | null = null,
  subtitles: string | null = null,
): Promise<string | null> {
  patchLocal(id, { step: second ? 'frames' : 'audio', progress: 0, failure: undefined })
  if (second) keepFirstDoc(id, second.doc)
  if (second?.onRefused) refusals.set(id, second.onRefused)
  const answer = await awaitStep(id, () =>
    bridge().run(id, resolveNames(), ai, second?.chosen ?? [], subtitles),
  )

  if (answer.status >= 200 && answer.status < 300) {
    refusals.delete(id)
    // From here on the server adds the effects; the page must not show the project at rest until it has asked.
    if (!second) showAsRunning(id)
    patchLocal(id, NO_STEP)
    await reloadProjects()
    void refreshCredits()
    poll()
    return null
  }

  tellRefused(id)
  if (codeOf(answer) === 'offline') void reloadProjects() // so that the page notices when the server is back
  showRefused(id, answer)
  return codeOf(answer)
}

function showRefused(id: string, answer: ServerAnswer) {
  const code = codeOf(answer)
  const rest = { ...NO_STEP, scan: undefined }
  dropFirstDoc(id)
  if (code === 'cancelled') return patchLocal(id, rest)
  ended(id)
  patchLocal(id, { ...rest, failure: code === 'local' ? asString(answer.json.error) : code })
}

const showAsRunning = (id: string) =>
  setProjects(({ projects }) => ({
    projects: projects.map(project => (project.id === id ? { ...project, status: 'running' } : project)),
  }))

/** Fails when the server refuses to stop its run. */
export async function stopProject({ id }: Project) {
  if (getProjects().local[id]?.step) {
    await bridge().cancel(id)
    tellRefused(id)
    patchLocal(id, NO_STEP)
    return
  }
  await api('POST', pathTo('/api/projects/:id/stop', { id }))
  await reloadProjects()
  void refreshCredits()
}

/** Fails, with everything still in its place, when the server refuses. */
export async function removeProject(project: Project) {
  const { id } = project
  throwIfRefused(await bridge().forget(id))
  dropAfterExport(id)
  dropPart(id)
  putOutOven(id)
  leaveProject(project)
  await reloadProjects()
}
