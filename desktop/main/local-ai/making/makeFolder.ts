// The folder in the developers' workspace in which Claude Code makes an effect. It outlives the make: what was begun
// there is taken up again.

import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { asList, asString, isRecord } from '../../../../shared/narrow'
import { wholeFile } from '../../../../shared/node/wholeFile'
import { cloneFile } from '../../base/cloneFiles'
import { readJson, writeJson } from '../../base/jsonFiles'
import { safeName } from '../../base/safeName'
import { CONTENT, TEMPLATE } from '../../effects/library/effectFiles'

const GROUP = 'Lumaquill'
const PARENT = `files/reelyard/sceneforge/${GROUP}`
const DRAFT = '.lumaquill-make-draft.json'
const EFFECT_SOURCE = 'src/Effect.tsx'
const EMPTY_SCAFFOLD = /=>\s*<AbsoluteFill\s*\/>;?\s*$/
export const MAKE_LOG = '.lumaquill-make.jsonl'

export type MakeFolder = {
  dir: string
  /** As the workspace's script calls it. */
  name: string
  /** Inside of the workspace. */
  path: string
}
/** What a later make takes up. */
export type MakeDraft = {
  /** Whose folder it is: two styles of one title each have their own. */
  owner?: string
  /** Claude Code's conversation. */
  session?: string
  /** The effect last published from here, and how it was written then. */
  id?: string
  hash?: string
}

export function readDraft({ dir }: MakeFolder): MakeDraft {
  const raw = readJson(join(dir, DRAFT))
  if (!isRecord(raw)) return {}
  const texts = Object.entries(raw).filter(([, value]) => typeof value === 'string' && value)
  return Object.fromEntries(texts)
}
export const writeDraft = ({ dir }: MakeFolder, draft: MakeDraft) => writeJson(join(dir, DRAFT), draft)

/** The folder of this style, or the first name that is free for it. */
export function makeFolderFor(
  workspace: string,
  title: string,
  owner: string,
  isUsed: (dir: string) => boolean,
): MakeFolder {
  const plain = safeName(title)
  for (let n = 1; ; n++) {
    const name = n > 1 ? `${plain} ${n}` : plain
    const path = `${PARENT}/${name}`
    const folder = { dir: join(workspace, path), name: `${GROUP}/${name}`, path }
    if (isUsed(folder.dir)) continue
    const known = readDraft(folder).owner
    if (known && known !== owner) continue
    mkdirSync(join(folder.dir, 'source'), { recursive: true })
    writeDraft(folder, { ...readDraft(folder), owner })
    return folder
  }
}

/** The project's own copy of the video: the workspace's programs read nothing outside of it. */
export async function videoIn({ dir }: MakeFolder, video: string): Promise<string> {
  const copy = join(dir, 'source', basename(video))
  if (!existsSync(copy)) await wholeFile(copy, part => cloneFile(video, part))
  return copy
}

export function firstClass({ dir }: MakeFolder): string {
  const template = readJson(join(dir, TEMPLATE))
  const [type] = isRecord(template) ? asList(template.effects) : []
  return isRecord(type) ? asString(type.class) : ''
}

/** Whether there is more than the empty beginning. */
export function isWritten({ dir }: MakeFolder): boolean {
  const template = readJson(join(dir, TEMPLATE))
  const parts = isRecord(template) && isRecord(template.parts) ? Object.keys(template.parts) : []
  const source = join(dir, EFFECT_SOURCE)
  return (
    parts.length > 0 &&
    existsSync(join(dir, CONTENT)) &&
    existsSync(source) &&
    !EMPTY_SCAFFOLD.test(readFileSync(source, 'utf8'))
  )
}

/** Changes with all that somebody may have written by hand. */
export function writtenHash(dir: string): string {
  const sources = existsSync(join(dir, 'src'))
    ? readdirSync(join(dir, 'src'), { recursive: true, encoding: 'utf8' }).sort()
    : []
  const hash = createHash('sha256')
  for (const path of [TEMPLATE, CONTENT, ...sources.map(name => `src/${name}`)]) {
    const file = join(dir, path)
    if (statSync(file, { throwIfNoEntry: false })?.isFile())
      hash.update(`/${path}\n`).update(readFileSync(file))
  }
  return hash.digest('hex')
}
