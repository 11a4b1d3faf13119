// An effect version: the files of an effect as they were at one moment, and the fonts of this computer that it draws with.

import { createHash, randomUUID } from 'node:crypto'
import { existsSync, statSync } from 'node:fs'
import { mkdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isNumber, isRecord } from '../../../../shared/narrow'
import { cloneFile } from '../../base/cloneFiles'
import { report } from '../../base/report'
import { CONTENT, EFFECT_META, PLAYER_FILE, TEMPLATE } from '../library/effectFiles'
import { sourceFiles } from '../library/sourceHash'

export type VersionFont = {
  sha256: string
  size: number
  /** Asked for by name, without being the effect's own. */
  families: string[]
  /** The effect's own fonts that lack characters which this face drew instead. */
  fallback: { families: string[]; chars: string } | null
  /** Names under which the effect looks for installed faces. */
  locals: string[]
  name: string
  weight: number
  italic: boolean
  glyphs: number
}
export type EffectVersion = {
  id: string
  effect: string
  name: string
  /** The agent's run that changed the effect. */
  run: string | null
  /** The task in which the effect was made here, and its part in it. */
  task: string | null
  part: number | null
  when: 'before' | 'after'
  at: number
  app: string
  os: string
  files: { path: string; sha256: string; size: number }[]
  fonts: VersionFont[]
}

const MIB = 1024 * 1024
const VERSION_LIMITS = { files: 500, fileBytes: 64 * MIB, bytes: 256 * MIB }

export const filesIn = (versionDir: string) => join(versionDir, 'files')
export const fontFile = (versionDir: string, sha256: string) => join(versionDir, 'fonts', sha256)
export const sha256Of = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

/** Null for a folder that was never built or holds too much. */
function pathsOf(folder: string): string[] | null {
  const own = [TEMPLATE, CONTENT, EFFECT_META, PLAYER_FILE].filter(path => existsSync(join(folder, path)))
  const paths = [...own, ...sourceFiles(folder).filter(path => /^(src|public)\//.test(path))]
  const sizes = paths.map(path => statSync(join(folder, path)).size)
  const fits =
    paths.length <= VERSION_LIMITS.files &&
    sizes.every(size => size <= VERSION_LIMITS.fileBytes) &&
    sizes.reduce((sum, size) => sum + size, 0) <= VERSION_LIMITS.bytes
  return own.includes(PLAYER_FILE) && fits ? paths : null
}

export type Taken = Pick<EffectVersion, 'effect' | 'name' | 'when' | 'app' | 'os'> &
  Partial<Pick<EffectVersion, 'run' | 'task' | 'part'>>

/** Copies what belongs to a version into a folder of the box. Null when there is none to keep. */
export async function stageVersion(
  folder: string,
  stageDir: (id: string) => string,
  taken: Taken,
): Promise<EffectVersion | null> {
  const id = randomUUID()
  try {
    const paths = pathsOf(folder)
    if (!paths) return null
    const files: EffectVersion['files'] = []
    for (const path of paths) {
      const copy = join(filesIn(stageDir(id)), path)
      await mkdir(dirname(copy), { recursive: true })
      await cloneFile(join(folder, path), copy)
      const bytes = await readFile(copy)
      files.push({ path, sha256: sha256Of(bytes), size: bytes.length })
    }
    const { effect, name, run = null, task = null, part = null, when, app, os } = taken
    return { id, effect, name, run, task, part, when, at: Date.now(), app, os, files, fonts: [] }
  } catch (error) {
    report('Keeping a version of an effect', error)
    await rm(stageDir(id), { recursive: true, force: true }).catch(() => {}) // the next start clears it
    return null
  }
}

/** Whether an effect still is what it was. Its record changes by itself. */
export function sameFiles(one: EffectVersion, other: EffectVersion): boolean {
  const marks = ({ files }: EffectVersion) =>
    files
      .filter(({ path }) => path !== EFFECT_META)
      .map(({ path, sha256 }) => `${path} ${sha256}`)
      .sort()
      .join('\n')
  return marks(one) === marks(other)
}

export const isVersion = (value: unknown): value is EffectVersion =>
  isRecord(value) &&
  typeof value.id === 'string' &&
  isNumber(value.at) &&
  [value.files, value.fonts].every(
    list => Array.isArray(list) && list.every(item => isRecord(item) && typeof item.sha256 === 'string'),
  )
