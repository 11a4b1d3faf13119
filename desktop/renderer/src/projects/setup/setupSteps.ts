// What the setup screen knows and does of each project. It lives longer than the screen: a step goes on while the
// member looks at something else, and its end is there when they come back.
import type { AiPick } from '../../../../../shared/server/aiChoices'
import type { FoundSegment, Span } from '../../../../../shared/server/finder'
import type { Project } from '../../../../../shared/server/projects'
import type { FoundElements, FoundSegments } from '../../../../bridge/found'
import { bridge } from '../../state/bridge'
import { createStore } from '../../state/createStore'
import { KEPT, keptById } from '../../state/kept'
import { onBack, onForgotten } from '../../state/member'
import { lightOven, putOutOven } from '../../state/projectMarks'
import { getProjects, isMade, isPicture, resolveNames, setAgain } from '../../state/projects'
import { forPicture, stringsFor } from '../../words/useStrings'
import { codeOf, findElements, findSegments, runProject } from '../list/finderCalls'
import { firstDocText } from '../list/firstDoc'
import { dropAfterExport, makeAfterExport } from '../list/makeEffects'
import { elementsOf } from '../pictures/pictureElements'

export type Found = FoundSegments | FoundElements

export type Setup = {
  /** The first step's answer: undefined until it is read, null when there is none. */
  found: Found | null | undefined
  /** By segment: whether it is to be extracted. */
  kept: Record<string, boolean>
  picked: string | null
  /** Why the last first step failed. */
  failure: { code: string; serverText: unknown } | null
}

const untouched: Setup = { found: undefined, kept: {}, picked: null, failure: null }
const setups = createStore<Record<string, Setup>>({})
onForgotten(() => {
  for (const id of Object.keys(setups.get())) setups.set({ [id]: untouched })
})

export const useSetup = (id: string): Setup => setups.use(all => all[id] ?? untouched)
export const setupOf = (id: string) => setups.get()[id] ?? untouched
export const patchSetup = (id: string, patch: Partial<Setup>) =>
  setups.set({ [id]: { ...setupOf(id), ...patch } })

onBack(() => {
  for (const [id, { failure }] of Object.entries(setups.get()))
    if (failure?.code === 'offline') patchSetup(id, { failure: null })
})

/** Of a video, what may be no effect at all is left out; of a picture everything is wanted. */
const withFound = (found: Found | null): Partial<Setup> => ({
  found,
  picked: null,
  kept: Object.fromEntries(
    found?.segments.map(({ id, kind }) => [id, kind !== 'other' || elementsOf(found) !== null]) ?? [],
  ),
})

/** Reads the saved answer. What the member ticked in the same answer stays ticked. */
export async function readFound(id: string): Promise<Found | null> {
  const before = setupOf(id).found
  const found = await bridge()
    .segments(id)
    .catch(() => null)
  const now = setupOf(id).found
  // A step that ended meanwhile has brought a newer one.
  if (now !== before) return now ?? null
  const isSame = before !== undefined && before?.at === found?.at
  patchSetup(id, isSame ? { found } : withFound(found))
  return found
}

/** Pictures whose first step is to be followed by the second. The page may be loaded anew meanwhile. */
const toExtract = keptById(KEPT.toExtract)

/** Goes on for the page that began the step. */
export async function takeOver(id: string, isDone: boolean) {
  const project = getProjects().projects.find(project => project.id === id)
  const isAwaited = toExtract.read(id) === true
  toExtract.drop(id)
  if (!project || !isAwaited || !isDone) return
  const found = await readFound(id)
  if (found && found.segments.length > 0) await extract(project, found.segments)
}

/** The first step. A picture goes on with the second one, since all of its elements are wanted. */
export async function find(project: Project, part: Span, ai: AiPick | null) {
  const { id } = project
  const picture = isPicture(project)
  const before = setupOf(id).found
  patchSetup(id, { failure: null })
  const isAnew = getProjects().again[id] === 'select' || before?.segments.length === 0
  if (picture) toExtract.write(id, true)
  const answer = picture ? await findElements(id, isAnew, ai) : await findSegments(id, part.from, part.to, ai)
  toExtract.drop(id)

  if (answer.status === 200) {
    const found = answer.json as Found
    patchSetup(id, withFound(found))
    if (!picture) {
      const now = getProjects().projects.find(project => project.id === id) ?? project
      setAgain(id, isMade(now) ? 'choose' : null)
    } else if (found.segments.length > 0) await extract(project, found.segments)
    return
  }
  const code = codeOf(answer)
  if (code === 'cancelled') return
  patchSetup(id, { failure: { code, serverText: answer.json.error } })
  if (before) setAgain(id, 'select')
}

/** The second step, with the effects made afterwards. */
export async function extract(project: Project, segments: FoundSegment[]) {
  const { id } = project
  const t = stringsFor(resolveNames())
  const doc = firstDocText(project, segments, (isPicture(project) ? forPicture(t) : t).seg)
  patchSetup(id, { failure: null })
  lightOven(id)
  makeAfterExport(id)
  setAgain(id, null)
  await runProject(id, {
    chosen: segments.map(({ title, kind, spans }) => ({ title, kind, spans })),
    doc,
    onRefused() {
      dropAfterExport(id)
      putOutOven(id)
    },
  })
}
