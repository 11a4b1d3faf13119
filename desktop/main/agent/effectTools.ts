// An agent's own effects: begun, built, and marked as still while nothing in them moves.

import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { asString, isRecord, type JsonRecord } from '../../../shared/narrow'
import type { BuildAnswer } from '../../../shared/node/effectBuild'
import { readRecord } from '../../../shared/node/readEffectFile'
import { writeJson } from '../base/jsonFiles'
import { orReport } from '../base/report'
import { EFFECT_META, TEMPLATE } from '../effects/library/effectFiles'
import { canvasAsked, effectParent, newEffect, originAsked } from '../effects/library/newEffect'
import type { AgentTask, FileChange, Tool } from './agentTask'
import type { TurnBackups } from './turnBackups'
import { exists, relOf, resolveInside } from './workspacePaths'

export type EffectMachine = {
  build?: (dir: string) => Promise<BuildAnswer>
  /** Whether an effect's drawing changes; null when that cannot be told. */
  moves?: (dir: string) => Promise<boolean | null>
}
/** `still` is null when it cannot be told. */
export type StillAnswer = { still: boolean | null; changes?: FileChange[] }
export type StillTest = (root: string, task: AgentTask, dir: string) => Promise<StillAnswer>

export function effectFolder(root: string, path: unknown): string {
  const dir = resolveInside(root, path)
  if (!existsSync(join(dir, EFFECT_META))) throw new Error(`${path} is not an effect folder`)
  return dir
}

export const newEffectTool = ({ noteNew }: TurnBackups): Tool => ({
  writes: [],
  async run(root, { input, turn }) {
    const [name, group] = [input.name, input.group].map(folderName) as [string, string]
    const parent = effectParent(root, group)
    const isNewParent = !exists(parent)
    const canvas = canvasAsked(input.canvas)
    // Finding a free name and taking it is one step: several agents make effects of one title at once.
    const { dir, id } = newEffect(root, name, originAsked(input.origin), group, canvas)
    try {
      await noteNew(root, turn, ...(isNewParent ? [parent, dir] : [dir]))
    } catch (error) {
      rmSync(dir, { recursive: true, force: true })
      throw error
    }
    const folder = relOf(root, dir)
    return { ok: true, json: { folder, id }, changes: [{ path: folder, change: 'created' }] }
  },
})

const folderName = (value: unknown): string =>
  asString(value)
    .replace(/[/:\\]/g, ' ')
    .trim()
    .slice(0, 120)

export const buildTool = ({ build }: EffectMachine, stillTest: StillTest): Tool => ({
  writes: ['effect'],
  async run(root, task) {
    const dir = effectFolder(root, task.input.effect)
    if (!build) throw new Error('build is not available here')
    const startedMs = performance.now()
    const { ok, errors } = await build(dir)
    const ms = Math.round(performance.now() - startedMs)
    if (!ok) return { ok: true, json: { ok, ms, errors: buildErrors(errors) } }
    const { still, changes } = await stillTest(root, task, dir)
    return { ok: true, json: { ok, ms, ...(still !== null && { still }) }, ...(changes && { changes }) }
  },
})

/** The bundler's texts as records that name the place. */
const buildErrors = (errors: readonly string[]) =>
  errors.map(text => {
    const [, file, line, column, message] = /^([^\s:][^:]*):(\d+):(\d+) (.*)$/s.exec(text) ?? []
    return file === undefined
      ? { file: '', line: 0, column: 0, message: text }
      : { file, line: Number(line), column: Number(column), message: message! }
  })

/** An effect made of a picture counts as a still one as long as nothing in it moves. */
export function createStillTest(
  { build, moves }: EffectMachine,
  { keep }: TurnBackups,
  alone: <T>(work: () => Promise<T>) => Promise<T>,
): StillTest {
  async function test(root: string, task: AgentTask, dir: string): Promise<StillAnswer> {
    const template = readRecord(dir, TEMPLATE)
    if (!moves || !template || !mayBeStill(template)) return { still: null }
    const isMoving = await moves(dir)
    if (isMoving === null) return { still: null }
    const still = !isMoving
    if (template.still === still) return { still }
    const file = join(dir, TEMPLATE)
    await alone(async () => {
      await keep(root, task.turn, file)
      const now = readRecord(dir, TEMPLATE) // the effect may have been edited while it was drawn
      if (now) writeJson(file, { ...now, still })
    })
    await build?.(dir)
    return { still, changes: [{ path: relOf(root, file), change: 'modified' }] }
  }

  return (...asked) =>
    // Built it is, all the same.
    test(...asked).catch(orReport('Telling whether an effect moves', { still: null }))
}

function mayBeStill(template: JsonRecord): boolean {
  if (typeof template.still === 'boolean') return true
  const parts = isRecord(template.parts) ? template.parts : {}
  const picture = parts.picture ?? parts.layer1
  return isRecord(picture) && isRecord(picture.styles) && typeof picture.styles.file === 'string'
}
