// Carries out the tool calls of an AI agent on this computer. Every place that a tool changes is backed up first in
// the turn it belongs to, so that the member can take the whole turn back.

import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { open, readFile } from 'node:fs/promises'
import { dirname, extname, join } from 'node:path'
import { asString, isRecord, type JsonRecord, messageOf } from '../../../shared/narrow'
import type { BuildAnswer } from '../../../shared/node/effectBuild'
import { readRecord } from '../../../shared/node/readEffectFile'
import { writeJson } from '../base/jsonFiles'
import { slots } from '../base/turns'
import { EFFECT_META, TEMPLATE } from '../effects/library/effectFiles'
import { canvasAsked, effectParent, newEffect, originAsked, renewEffect } from '../effects/library/newEffect'
import { META } from '../projects/projectFolders'
import { editedFile } from './editFile'
import { listing } from './folderWalks'
import { runCommand } from './runCommand'
import { clone, createTurnBackups } from './turnBackups'
import { contentPlace, exists, insideRoot, ownPlace, realpath, relOf, resolveInside } from './workspacePaths'

export type AgentTask = {
  id: string
  run: string
  tool: string
  input: JsonRecord
  /** "chat:12": names the backups that take what the task changes. */
  turn: string
}
export type FileChange = {
  path: string
  change: 'created' | 'modified' | 'trashed' | 'copied' | 'moved'
  from?: string
}
export type ToolPicture = { type: string; data: string; label: string }
export type ToolAnswer = {
  ok: boolean
  text?: string
  json?: unknown
  images?: ToolPicture[]
  changes?: FileChange[]
  error?: string
}
export type LookedAt = { effect: string | null; project: string | null }

export type HandsMachine = {
  trash: (path: string) => Promise<void>
  build?: (dir: string) => Promise<BuildAnswer>
  /** Whether an effect's drawing changes; null when that cannot be told. */
  moves?: (dir: string) => Promise<boolean | null>
  canRunCommands: (task: AgentTask) => Promise<boolean>
  askFirst: () => boolean
  ask: (task: AgentTask, command: string, cwd: string) => Promise<boolean>
  video?: (tool: string, task: AgentTask, at: LookedAt) => Promise<ToolAnswer>
  shell?: string
}
export type Hands = ReturnType<typeof createHands>

const PICTURES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
}
const LOOK_TOOLS = ['study', 'fit', 'render', 'sheet', 'frame', 'measure', 'export']
const CHANGING = ['write_file', 'put_file', 'edit_file', 'copy', 'move', 'trash', 'new_effect']
const NEED_PROJECT = ['sheet', 'frame', 'measure', 'study', 'fit']
const TEXT_PROBE_BYTES = 8192

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true
const isPlainFile = (path: string) => exists(path) && existsSync(path) && !isFolder(path)

export function createHands(workspace: () => string, machine: HandsMachine) {
  const backups = createTurnBackups()
  /** From looking at a place to changing it nobody else changes it: what was seen is still true. */
  const oneByOne = slots(1)
  const rootNow = () => realpath(workspace())

  async function run(task: AgentTask): Promise<ToolAnswer> {
    try {
      const root = rootNow()
      if (LOOK_TOOLS.includes(task.tool)) return await look(root, task)
      const tool = Object.hasOwn(tools, task.tool) ? tools[task.tool] : undefined
      if (!tool) throw new Error(`unknown tool ${task.tool}`)
      return await (CHANGING.includes(task.tool) ? oneByOne(() => tool(root, task)) : tool(root, task))
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  }

  const keep = (root: string, { turn }: AgentTask, ...places: string[]) =>
    backups.backUp(
      root,
      turn,
      places.map(place => ({ place: ownPlace(place) })),
    )

  async function write(root: string, task: AgentTask, bytes: Buffer): Promise<ToolAnswer> {
    const place = resolveInside(root, task.input.path)
    if (isFolder(place)) throw new Error(`${task.input.path} is a folder`)
    const target = contentPlace(place)
    const change = exists(target) ? 'modified' : 'created'
    await keep(root, task, target)
    mkdirSync(dirname(target), { recursive: true })
    writeFileSync(target, bytes)
    const path = relOf(root, place)
    return { ok: true, text: `wrote ${path} (${bytes.length} bytes)`, changes: [{ path, change }] }
  }

  /** Where a copy or a move goes from and to. */
  function way(root: string, { input }: AgentTask) {
    const from = resolveInside(root, input.from)
    const to = resolveInside(root, input.to)
    if (!exists(from)) throw new Error(`${input.from} does not exist`)
    if (exists(to)) throw new Error(`${input.to} already exists`)
    return { from, to, fromPath: relOf(root, from), toPath: relOf(root, to) }
  }

  const tools: Record<string, (root: string, task: AgentTask) => Promise<ToolAnswer>> = {
    async list_files(root, { input }) {
      const folder = resolveInside(root, asString(input.path), { rootAllowed: true })
      if (!isFolder(folder)) throw new Error(`${asString(input.path) || '.'} is not a folder`)
      const lines = await listing(root, folder, { recursive: input.recursive === true })
      return { ok: true, text: lines.join('\n') || '(empty)' }
    },

    async read_file(root, { input }) {
      const place = resolveInside(root, input.path)
      if (!isPlainFile(place)) throw new Error(`${input.path} is not a file`)
      const type = PICTURES[extname(place).toLowerCase()]
      // Told by its beginning: a film is not read whole for this.
      if (!type && (await isBinary(place))) throw new Error(`${input.path} is a binary file`)
      const bytes = await readFile(place)
      if (type) {
        const label = asString(input.path)
        const images = [{ type, data: bytes.toString('base64'), label }]
        return { ok: true, text: `${label} (${bytes.length} bytes)`, images }
      }
      return { ok: true, text: askedLines(bytes.toString('utf8'), input) }
    },

    write_file: (root, task) => write(root, task, Buffer.from(asString(task.input.content))),
    put_file: (root, task) => write(root, task, Buffer.from(asString(task.input.base64), 'base64')),

    async edit_file(root, task) {
      const { input } = task
      const place = resolveInside(root, input.path)
      if (!isPlainFile(place)) throw new Error(`${input.path} is not a file`)
      const target = contentPlace(place)
      const path = relOf(root, place)
      const edit = { old: asString(input.old), new: asString(input.new), all: input.all === true }
      const { bytes, count } = editedFile(await readFile(target), edit, path)
      await keep(root, task, target)
      writeFileSync(target, bytes)
      const places = count === 1 ? '1 place' : `${count} places`
      return { ok: true, text: `edited ${path} (${places})`, changes: [{ path, change: 'modified' }] }
    },

    async copy(root, task) {
      const { from, to, fromPath, toPath } = way(root, task)
      if (insideRoot(contentPlace(from), ownPlace(to)))
        throw new Error(`${task.input.to} lies in ${task.input.from}`)
      await keep(root, task, to)
      const isEffect = isFolder(from) && existsSync(join(from, EFFECT_META))
      if (isEffect) {
        mkdirSync(to, { recursive: true })
        for (const name of readdirSync(from))
          if (name !== 'output') await clone(join(from, name), join(to, name))
      } else await clone(from, to)
      const id = isEffect ? renewEffect(to, from) : null
      return {
        ok: true,
        json: { path: toPath, ...(id && { id }) },
        changes: [{ path: toPath, change: 'copied', from: fromPath }],
      }
    },

    async move(root, task) {
      const { from, to, fromPath, toPath } = way(root, task)
      await keep(root, task, from, to)
      mkdirSync(dirname(to), { recursive: true })
      renameSync(from, to)
      return {
        ok: true,
        text: `moved ${fromPath} to ${toPath}`,
        changes: [{ path: toPath, change: 'moved', from: fromPath }],
      }
    },

    async trash(root, task) {
      const place = resolveInside(root, task.input.path)
      if (!exists(place)) throw new Error(`${task.input.path} does not exist`)
      await keep(root, task, place)
      await machine.trash(place)
      const path = relOf(root, place)
      return { ok: true, text: `moved ${path} to the Trash`, changes: [{ path, change: 'trashed' }] }
    },

    async new_effect(root, { input, turn }) {
      const [name, group] = [input.name, input.group].map(folderName) as [string, string]
      const parent = effectParent(root, group)
      const isNewParent = !exists(parent)
      const canvas = canvasAsked(input.canvas)
      // Finding a free name and taking it is one step: several agents make effects of one title at once.
      const { dir, id } = newEffect(root, name, originAsked(input.origin), group, canvas)
      try {
        const made = isNewParent ? [parent, dir] : [dir]
        await backups.backUp(
          root,
          turn,
          made.map(place => ({ place: ownPlace(place), absent: true })),
        )
      } catch (error) {
        rmSync(dir, { recursive: true, force: true })
        throw error
      }
      const folder = relOf(root, dir)
      return { ok: true, json: { folder, id }, changes: [{ path: folder, change: 'created' }] }
    },

    async build(root, task) {
      const dir = effectFolder(root, task.input.effect)
      if (!machine.build) throw new Error('build is not available here')
      const startedMs = performance.now()
      const { ok, errors } = await machine.build(dir)
      const ms = Math.round(performance.now() - startedMs)
      if (!ok) return { ok: true, json: { ok, ms, errors: buildErrors(errors) } }
      const { still, changes } = await stillTest(root, task, dir)
      return { ok: true, json: { ok, ms, ...(still !== null && { still }) }, ...(changes && { changes }) }
    },

    run_command: (root, task) => runCommand(task, root, machine, backups),
  }

  /** An effect made of a picture counts as a still one as long as nothing in it moves. */
  async function stillTest(
    root: string,
    task: AgentTask,
    dir: string,
  ): Promise<{ still: boolean | null; changes?: FileChange[] }> {
    const untold = { still: null }
    try {
      const file = join(dir, TEMPLATE)
      const template = readRecord(dir, TEMPLATE)
      if (!machine.moves || !template || !mayBeStill(template)) return untold
      const moves = await machine.moves(dir)
      if (moves === null) return untold
      const still = !moves
      if (template.still === still) return { still }
      await oneByOne(async () => {
        await keep(root, task, file)
        const now = readRecord(dir, TEMPLATE) // the effect may have been edited while it was drawn
        if (now) writeJson(file, { ...now, still })
      })
      await machine.build?.(dir)
      return { still, changes: [{ path: relOf(root, file), change: 'modified' }] }
    } catch {
      return untold
    }
  }

  async function look(root: string, task: AgentTask): Promise<ToolAnswer> {
    const { tool, input } = task
    if (!machine.video) throw new Error(`${tool} is not available here`)
    const effect = isGiven(input.effect) ? effectFolder(root, input.effect) : null
    const project = isGiven(input.project) ? resolveInside(root, input.project) : null
    if (project && !existsSync(join(project, META)))
      throw new Error(`${input.project} is not a project folder`)
    if (['render', 'export'].includes(tool) && !effect && !project) throw new Error('give effect or project')
    if (NEED_PROJECT.includes(tool) && !project) throw new Error('give project')
    if (['study', 'fit'].includes(tool)) {
      if (!effect) throw new Error('give effect')
      return kitWork(root, task, { effect, project })
    }

    const answer = await machine.video(tool, task, { effect, project })
    const json = isRecord(answer.json) ? answer.json : {}
    if (tool === 'render' && effect && answer.ok && isRecord(json.build) && json.build.ok === true) {
      const { still, changes = [] } = await stillTest(root, task, effect)
      return {
        ...answer,
        ...(still !== null && { json: { ...json, still } }),
        ...(changes.length > 0 && { changes: [...(answer.changes ?? []), ...changes] }),
      }
    }
    if (tool === 'export' && answer.ok && typeof json.path === 'string') {
      const place = resolveInside(root, json.path)
      await backups.backUp(root, task.turn, [{ place: ownPlace(place), absent: true }])
      return { ...answer, changes: [{ path: json.path, change: 'created' }] }
    }
    return answer
  }

  /** The kit writes into the effect by itself: what it changed is found by comparing. */
  async function kitWork(root: string, task: AgentTask, at: LookedAt & { effect: string }) {
    const names = task.tool === 'study' ? [TEMPLATE, 'content.json', 'src/kit.tsx'] : [TEMPLATE]
    const files = names.map(name => join(at.effect, name))
    const textOf = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : null)
    const before = files.map(textOf)
    await keep(root, task, ...files)
    const answer = await machine.video!(task.tool, task, at)
    const changes = files.flatMap((file, index): FileChange[] => {
      const now = textOf(file)
      if (now === null || now === before[index]) return []
      return [{ path: relOf(root, file), change: before[index] === null ? 'created' : 'modified' }]
    })
    return { ...answer, changes }
  }

  function effectFolder(root: string, path: unknown): string {
    const dir = resolveInside(root, path)
    if (!existsSync(join(dir, EFFECT_META))) throw new Error(`${path} is not an effect folder`)
    return dir
  }

  return {
    run,
    /** Answers the workspace paths put back. */
    restore: (turn: string) => oneByOne(() => backups.restore(rootNow(), turn, machine.trash)),
    relative: (path: string) => relOf(rootNow(), exists(path) ? realpath(path) : path),
    resolve: (path: unknown, rootAllowed = false) => resolveInside(rootNow(), path, { rootAllowed }),
  }
}

async function isBinary(path: string): Promise<boolean> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(TEXT_PROBE_BYTES), 0, TEXT_PROBE_BYTES, 0)
    return buffer.subarray(0, bytesRead).includes(0)
  } finally {
    await file.close()
  }
}

const isGiven = (value: unknown) => value !== undefined && value !== null && value !== ''

const folderName = (value: unknown): string =>
  asString(value)
    .replace(/[/:\\]/g, ' ')
    .trim()
    .slice(0, 120)

function askedLines(text: string, { offset, limit }: JsonRecord): string {
  const [from, count] = [Math.floor(Number(offset)), Math.floor(Number(limit))]
  if (!(from > 0) && !(count > 0)) return text
  const start = from > 0 ? from - 1 : 0
  return text
    .split('\n')
    .slice(start, count > 0 ? start + count : undefined)
    .join('\n')
}

function mayBeStill(template: JsonRecord): boolean {
  if (typeof template.still === 'boolean') return true
  const parts = isRecord(template.parts) ? template.parts : {}
  const picture = parts.picture ?? parts.layer1
  return isRecord(picture) && isRecord(picture.styles) && typeof picture.styles.file === 'string'
}

/** The bundler's texts as records that name the place. */
export const buildErrors = (errors: readonly string[]) =>
  errors.map(text => {
    const [, file, line, column, message] = /^([^\s:][^:]*):(\d+):(\d+) (.*)$/s.exec(text) ?? []
    return file === undefined
      ? { file: '', line: 0, column: 0, message: text }
      : { file, line: Number(line), column: Number(column), message: message! }
  })
