// Fills the projects store: the server's list, joined with what is on this computer.
import { toast } from 'sonner'
import type { Project } from '../../../../../shared/server/projects'
import type { LocalProject, LocalProjectFacts, PendingImport } from '../../../../bridge/projects'
import { refreshCredits } from '../../credits/credits'
import { loadLibrary } from '../../effects/styleLibrary'
import { api } from '../../state/api'
import { getState, openTab } from '../../state/appState'
import { bridge } from '../../state/bridge'
import { langNow } from '../../state/lang'
import { onForgotten } from '../../state/member'
import {
  ended,
  getProjects,
  isMade,
  isPicture,
  keepProjects,
  keptProjects,
  type ProjectLocal,
  type ProjectsState,
  setProjects,
} from '../../state/projects'
import { stringsFor } from '../../words/useStrings'
import { writeFirstDoc } from './firstDoc'

const POLL_MS = 2000

// Loads overlap. An answer that was asked for before the one on show must not bring an older list back.
let lastAsked = 0
let lastShown = 0
export function dropLoadsUnderWay() {
  lastShown = ++lastAsked
}
onForgotten(() => {
  dropLoadsUnderWay()
  stopPolling()
})

/** Ends once the store holds a list at least as new as this call. Fails only when the core does not answer. */
export async function loadProjects() {
  const asked = ++lastAsked
  const facts = await bridge().localProjects()
  const { loaded, projects: shown } = getProjects()
  if (!loaded && shown.length === 0 && asked > lastShown) showKept(facts)
  const listed = await api('GET', '/api/projects').then(
    ({ projects }) => (Array.isArray(projects) ? projects : null),
    () => null,
  )
  const isNothingHere = !Object.values(facts).some(({ folder, own }) => folder && !own)
  const away =
    isNothingHere &&
    (await bridge()
      .isRootAway()
      .catch(() => false))
  if (asked < lastShown) return
  lastShown = asked
  if (listed) keepProjects(listed)

  const before = getProjects()
  const projects = sameRows(before.projects, withOpen(before.projects, listOf(before, facts, listed), away))
  for (const { id } of stoppedRunning(before.projects, projects)) ended(id)
  setProjects(({ local }) => ({ loaded: true, away, projects, local: localOf(local, projects, facts) }))

  for (const project of projects) if (isMade(project)) void writeFirstDoc(project.id)
  if (projects.some(isRunning)) poll()
  if (projects.some(({ hub }) => hub === 'add')) void loadLibrary()
}

/** For whoever can go on without it: a load that fails keeps what was there. */
export const reloadProjects = () => loadProjects().catch(() => {})

/** A network that stalls may keep the first list waiting for long, while all projects are on this computer. */
function showKept(facts: LocalProjectFacts) {
  const projects = listOf(getProjects(), facts, null)
  setProjects(({ local }) => ({ projects, local: localOf(local, projects, facts) }))
}

/** What this computer has of the listed projects. A video may go and come back without any news for the list. */
export async function loadLocal() {
  const facts = await bridge().localProjects()
  setProjects(({ projects, local }) => ({ local: localOf(local, projects, facts) }))
}

/** A folder that is renamed or moved is missing for a moment. */
const MISSING_MS = 1500
let missing: { id: string; sinceMs: number } | null = null

/** The open project may be deleted in its folder or on another computer. Then its tool's start page takes over. */
function withOpen(before: Project[], now: Project[], away: boolean): Project[] {
  const { tab, project: open } = getState()
  const gone = now.some(({ id }) => id === open) ? null : before.find(({ id }) => id === open)
  if (tab !== 'project' || !gone) {
    missing = null
    return now
  }
  if (missing?.id !== open) {
    missing = { id: open, sinceMs: Date.now() }
    setTimeout(reloadProjects, MISSING_MS + 50) // timers may come a little early
  }
  if (Date.now() - missing.sinceMs < MISSING_MS) return [gone, ...now]
  missing = null
  leaveProject(gone)
  const t = stringsFor(langNow())
  toast(away ? t.projectsAway : t.projectGone(gone.name))
  return now
}

/** To the start page of its tool, when the project is open. */
export function leaveProject(project: Project) {
  const { tab, project: open } = getState()
  if (tab === 'project' && open === project.id) openTab(isPicture(project) ? 'pic' : project.hub)
}

const isRunning = ({ status }: Project) => status === 'running'

const stoppedRunning = (before: Project[], now: Project[]) => {
  const ran = new Set(before.filter(isRunning).map(({ id }) => id))
  return now.filter(project => ran.has(project.id) && !isRunning(project))
}

function listOf(before: ProjectsState, facts: LocalProjectFacts, listed: Project[] | null): Project[] {
  const own = Object.values(facts).flatMap(fact => fact.own ?? [])
  const ownIds = new Set(own.map(({ id }) => id))
  const known =
    listed ?? (before.loaded ? before.projects : keptProjects()).filter(({ id }) => !facts[id]?.pending)
  const knownIds = new Set(known.map(({ id }) => id))
  const waiting = Object.entries(facts).flatMap(([id, { pending }]) =>
    pending && !knownIds.has(id) ? waitingRow(id, pending) : [],
  )
  const others = [...known, ...waiting]
    .filter(({ id }) => !ownIds.has(id))
    .map(project => ({ ...project, name: folderName(facts[project.id]) ?? project.name }))
  return [...others, ...own].filter(({ id }) => facts[id]?.folder)
}

/** A project is called like its folder. The server hears of a new name later, without a network much later. */
const folderName = (fact: LocalProject | undefined) => fact?.dir?.split(/[\\/]/).at(-1)?.normalize()

/** An import that the server does not know yet. */
export const waitingRow = (id: string, pending: PendingImport): Project => ({
  id,
  hub: pending.hub,
  name: pending.name,
  folder: pending.folder,
  fileName: pending.fileName,
  duration: pending.duration,
  status: 'new',
  error: null,
  endReason: null,
  hasResult: false,
  updatedAt: pending.createdAt,
})

export const localFactsOf = (facts: LocalProjectFacts, id: string): ProjectLocal => {
  const fact = facts[id]
  return {
    here: fact?.exists ?? false,
    bytes: fact?.bytes,
    dir: fact?.dir,
    size: fact?.size ?? null,
    task: fact?.task ?? null,
    pending: fact?.pending != null,
  }
}

// What did not change stays the same object, so that a load redraws only the rows that it changed.
const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

function sameRows(before: Project[], now: Project[]): Project[] {
  const known = new Map(before.map(project => [project.id, project]))
  const rows = now.map(project => {
    const old = known.get(project.id)
    return old && isSame(old, project) ? old : project
  })
  return rows.length === before.length && rows.every((row, index) => row === before[index]) ? before : rows
}

function localOf(local: ProjectsState['local'], projects: Project[], facts: LocalProjectFacts) {
  const next = { ...local }
  for (const { id } of projects) {
    if (!facts[id]?.folder) continue
    const merged = { ...local[id], ...localFactsOf(facts, id) }
    if (!isSame(local[id], merged)) next[id] = merged
  }
  return next
}

let polling: ReturnType<typeof setInterval> | null = null

function stopPolling() {
  if (polling !== null) clearInterval(polling)
  polling = null
}

/** Asks the server again and again for as long as it works on a project. */
export function poll() {
  polling ??= setInterval(async () => {
    const running = getProjects().projects.filter(isRunning)
    if (running.length === 0) {
      stopPolling()
      return
    }
    await reloadProjects()
    const stillRunning = new Set(
      getProjects()
        .projects.filter(isRunning)
        .map(({ id }) => id),
    )
    if (running.some(({ id }) => !stillRunning.has(id))) void refreshCredits()
  }, POLL_MS)
}
