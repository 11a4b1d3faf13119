// The tools that look at videos and effects. Here their wishes are checked, and what they wrote is told.

import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentTool } from '../../../shared/agentTools'
import { isRecord, messageOf } from '../../../shared/narrow'
import { CONTENT, TEMPLATE } from '../effects/library/effectFiles'
import { META, readMeta } from '../projects/projectFolders'
import type { AgentTask, FileChange, LookedAt, Tool, ToolAnswer } from './agentTask'
import { effectFolder, type StillTest } from './effectTools'
import type { TurnBackups } from './turnBackups'
import { realpath, relOf, resolveInside } from './workspacePaths'

/** What a look must be given; `either` is an effect or a project. */
type Needs = 'both' | 'project' | 'either'

/**
 * The keys are the list of these tools: `Eye` is taken from them, and `satisfies` checks each
 * against the tools an agent may call. A row's `needs` also decides how a call runs, for those
 * with `both` go through `kitWork`.
 */
const EYES = {
  study: { needs: 'both', writes: ['effect'] },
  fit: { needs: 'both', writes: ['effect'] },
  sheet: { needs: 'project', writes: [] },
  frame: { needs: 'project', writes: [] },
  measure: { needs: 'project', writes: [] },
  render: { needs: 'either', writes: ['effect'] }, // whether it is still
  export: { needs: 'either', writes: [] },
} as const satisfies Partial<Record<AgentTool, { needs: Needs; writes: Tool['writes'] }>>

export type Eye = keyof typeof EYES
export type Look = (tool: Eye, task: AgentTask, at: LookedAt) => Promise<ToolAnswer>

/**
 * Each call first turns its input into real folders, then looks, then adds to the answer what the
 * look has written. Without `look` the tools are still made, but a call throws before its input is
 * read.
 */
export function eyeTools(
  look: Look | undefined,
  backups: TurnBackups,
  stillTest: StillTest,
  folderOf: (project: string) => string | null = () => null,
) {
  // An agent goes on with the name that a project had when its work began: the member may have changed it since.
  const seen = new Map<string, string>()
  // While the folder holds a project, its id is remembered under the path asked for. Once it is
  // gone from there, that id leads to the new place: `Trip` seen with id `p_trip` and renamed to
  // `Holiday` is found by asking `folderOf('p_trip')`. A path must therefore have been used once
  // before the renaming.
  function projectAt(root: string, path: unknown): string {
    const place = resolveInside(root, path)
    if (existsSync(join(place, META))) {
      const id = readMeta(place)?.id
      if (id) seen.set(place, id)
      return place
    }
    const renamed = folderOf(seen.get(place) ?? '')
    if (!renamed) throw new Error(`${path} is not a project folder`)
    return realpath(renamed)
  }
  // A path that is given is checked even when the tool could do without it, so a wrong effect
  // fails a `sheet` too. The paths come before the needs: a bad one is named before a missing one.
  function placesOf(root: string, tool: Eye, { input }: AgentTask): LookedAt {
    const effect = isGiven(input.effect) ? effectFolder(root, input.effect) : null
    const project = isGiven(input.project) ? projectAt(root, input.project) : null
    const { needs } = EYES[tool]
    if (needs === 'either' && !effect && !project) throw new Error('give effect or project')
    if (needs !== 'either' && !project) throw new Error('give project')
    if (needs === 'both' && !effect) throw new Error('give effect')
    return { effect, project }
  }

  const eye = (tool: Eye): Tool => ({
    writes: EYES[tool].writes,
    async run(root, task) {
      if (!look) throw new Error(`${tool} is not available here`)
      const { effect, project } = placesOf(root, tool, task)
      if (EYES[tool].needs === 'both' && effect)
        return kitWork(look, backups, root, tool, task, { effect, project })

      const answer = await look(tool, task, { effect, project })
      const json = isRecord(answer.json) ? answer.json : {}
      // Only an effect that this render has really built is tested, because the test draws it and
      // may write `still` into its template. Those changes are added to the ones that the look
      // told of itself.
      if (tool === 'render' && effect && answer.ok && isRecord(json.build) && json.build.ok === true) {
        const { still, changes = [] } = await stillTest(root, task, effect)
        return {
          ...answer,
          ...(still !== null && { json: { ...json, still } }),
          ...(changes.length > 0 && { changes: [...(answer.changes ?? []), ...changes] }),
        }
      }
      // Where the export lies is known only from the answer, so it is noted as new afterwards,
      // unlike files that are kept before a change.
      if (tool === 'export' && answer.ok && typeof json.path === 'string') {
        await backups.noteNew(root, task.turn, resolveInside(root, json.path))
        return { ...answer, changes: [{ path: json.path, change: 'created' }] }
      }
      return answer
    },
  })
  const names = Object.keys(EYES) as Eye[]
  return Object.fromEntries(names.map(tool => [tool, eye(tool)])) as Record<Eye, Tool>
}

/**
 * An empty text counts as not given, while 0 and false count as given and go on to the path check.
 */
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== ''

/** The kit writes into the effect by itself: what it changed is found by comparing. */
async function kitWork(
  look: Look,
  { keep }: TurnBackups,
  root: string,
  tool: Eye,
  task: AgentTask,
  at: LookedAt & { effect: string },
): Promise<ToolAnswer> {
  // Only files in this list are kept and compared. If the kit wrote into another one, undo would
  // not know of it and the answer would not tell it.
  const names = tool === 'study' ? [TEMPLATE, CONTENT, 'src/kit.tsx'] : [TEMPLATE]
  const files = names.map(name => join(at.effect, name))
  const textOf = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : null)
  const before = files.map(textOf)
  // This has to come before the look, which overwrites the files. The texts read above serve the
  // comparison alone; undo relies on what is kept here.
  await keep(root, task.turn, ...files)
  // One that failed may have written already, and that can be undone like everything else.
  const answer = await look(tool, task, at).catch(
    (error): ToolAnswer => ({ ok: false, error: messageOf(error) }),
  )
  // A file that had no text before and has one now was created, and one with another text was
  // modified. One that is missing now, or reads the same as before, is left out.
  const changes = files.flatMap((file, index): FileChange[] => {
    const now = textOf(file)
    if (now === null || now === before[index]) return []
    return [{ path: relOf(root, file), change: before[index] === null ? 'created' : 'modified' }]
  })
  return { ...answer, changes }
}
