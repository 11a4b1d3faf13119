// Brings what Claude Code has made into the library of effects.

import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, renameSync } from 'node:fs'
import { copyFile, rm } from 'node:fs/promises'
import { join, sep } from 'node:path'
import type { JsonRecord } from '../../../../shared/narrow'
import { isUnfinished, wholeFile } from '../../../../shared/node/wholeFile'
import { freeDir } from '../../base/safeName'
import { newId, readMeta, writeEffectMeta } from '../../effects/library/effectFiles'
import { workDir } from '../../effects/library/folderActions'
import { sourceHash } from '../../effects/library/sourceHash'
import { effectsDir } from '../../projects/projectFolders'
import { firstClass, isWritten, type MakeFolder, readDraft, writeDraft, writtenHash } from './makeFolder'

/**
 * Compared with each part of a path, so `source/v.mp4` is left out and `src/output/a.png` too.
 */
const NOT_PUBLISHED = ['source', 'output', '.edit']

export type Published = { id: string; dir: string; class: string }
export type PublishDeps = {
  projectsRoot: () => string
  /** Looks at the library anew. */
  effectDir: (id: string) => string | null
}

/** Null when there is nothing to show yet. */
export async function publishMake(
  { projectsRoot, effectDir }: PublishDeps,
  folder: MakeFolder,
  made: { title: string; project: string; style: string; isFinal: boolean },
): Promise<Published | null> {
  // The class becomes part of the link to the effect, so without one there is nothing to publish.
  const cls = firstClass(folder)
  if (!cls || !isWritten(folder)) return null
  const draft = readDraft(folder)
  // Null as well when the noted effect is no longer in the library; a new one is then made.
  const before = draft.id ? effectDir(draft.id) : null
  const old = before && readMeta(before)

  // The meta is written after the copying, because `base` is the hash of the files in place. Older
  // values come first and give way to the new ones, and `unfinished` is taken out of them, so that
  // a final publishing loses the mark.
  async function fill(dir: string, id: string, { unfinished: _, ...kept }: JsonRecord = {}) {
    await copyEffect(folder.dir, dir)
    writeEffectMeta(dir, {
      ...kept,
      lumaquill: 1,
      id,
      origin: { kind: 'made', project: made.project, style: made.style },
      base: sourceHash(dir),
      ...(!made.isFinal && { unfinished: true }),
    })
    // Before it is in the library: after a crash it is known again.
    writeDraft(folder, { ...readDraft(folder), id, hash: writtenHash(dir) })
  }

  // What somebody changed by hand since is theirs: the new one stands beside it.
  if (before && old && writtenHash(before) === draft.hash) {
    await fill(before, old.id, old)
    return { id: old.id, dir: before, class: cls }
  }
  // The new effect is filled in a work folder and then renamed, so the library does not show it
  // half copied.
  const id = newId()
  const work = join(workDir(projectsRoot()), randomUUID())
  try {
    mkdirSync(work, { recursive: true })
    await fill(work, id)
    const dir = freeDir(effectsDir(projectsRoot()), made.title)
    renameSync(work, dir)
    return { id, dir, class: cls }
  } finally {
    // After the rename there is nothing left at this path, which `force` allows; after a failure
    // it removes what was begun.
    await rm(work, { recursive: true, force: true })
  }
}

async function copyEffect(from: string, to: string) {
  for (const entry of readdirSync(from, { recursive: true, withFileTypes: true })) {
    // Makes the path relative: with `/w/a` as the start, `/w/a/src/Effect.tsx` becomes
    // `src/Effect.tsx`.
    const path = join(entry.parentPath, entry.name).slice(from.length + 1)
    // The prefix covers the draft and the log of the make, which belong to the workspace folder.
    const isOwn = path.startsWith('.lumaquill-make') || isUnfinished(path)
    if (!entry.isFile() || isOwn || path.split(sep).some(part => NOT_PUBLISHED.includes(part))) continue
    await wholeFile(join(to, path), part => copyFile(join(from, path), part))
  }
}
