/*
 * Builds a working effect library over a temporary folder, with simple functions in place of the
 * shell, the projects and the server. put writes effects to disk, start opens the library over the
 * same folder, and the arrays and maps in the answer record what it did or steer what it finds. A
 * test may call start again to open the same files anew. Unless a test passes its own server
 * methods, calls answer status 0, which an upload takes as offline.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { onTestFinished } from 'vitest'
import type { EffectOrigin } from '../../../shared/effectFormat'
import type { JsonRecord } from '../../../shared/narrow'
import type { Shell } from '../../shell/shell'
import { writeJson } from '../base/jsonFiles'
import { createEffects, type EffectsDeps } from './createEffects'
import { readMeta, writeEffectMeta } from './library/effectFiles'
import { newEffect } from './library/newEffect'

export const repoDir = fileURLToPath(new URL('../../..', import.meta.url))

const noBrowser: Shell['openOffscreen'] = async () => {
  throw new Error('no browser in this test')
}

/** An effect library in a fresh folder, gone when the test is over. */
export function testLibrary(
  more: Partial<EffectsDeps['server']> & Partial<Pick<Shell, 'openOffscreen'>> = {},
) {
  const home = mkdtempSync(join(tmpdir(), 'effects-'))
  const root = join(home, 'root')
  const trashDir = join(home, 'trash')
  for (const dir of [root, trashDir]) mkdirSync(dir)
  const projectFolders = new Map<string, string>()
  const pushed: string[][] = []
  const opened: string[] = []
  // Does nothing until a started library hands over its listener; a later start replaces that
  // listener.
  let onChange = (_path: string) => {}
  let trashCount = 0

  const { openOffscreen = noBrowser, ...server } = more
  const start = ({
    rootReady = () => true,
    ai,
  }: { rootReady?: () => boolean } & Pick<EffectsDeps, 'ai'> = {}) => {
    const effects = createEffects({
      appDir: repoDir,
      userDataDir: join(home, 'data'),
      shell: {
        openOffscreen,
        folder: name => join(home, name),
        files: {
          // The count keeps two things of the same name apart: 1 Title, then 2 Title.
          trash: async path => renameSync(path, join(trashDir, `${++trashCount} ${basename(path)}`)),
          // push answers the new length, so this is always true.
          open: async path => opened.push(path) > 0,
        },
      },
      projects: {
        projectsRoot: () => root,
        rootReady,
        folderOf: id => projectFolders.get(id) ?? null,
        onEffectsChange: listener => {
          onChange = listener
        },
      },
      server: {
        callServer: async () => ({ status: 0, json: {} }),
        uploadServer: async () => ({ status: 0, json: {} }),
        serverFile: async () => null,
        ...server,
      },
      member: () => 'm_mei',
      onEffectsChanged: ids => void pushed.push(ids),
      ai,
    })
    effects.startEffects()
    onTestFinished(() => effects.close())
    return effects
  }
  // Vitest runs these hooks in reverse order, so libraries started later are closed before their
  // folder goes.
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))

  /** An effect of one type that draws nothing. */
  function put(
    name: string,
    { group = '', origin = { kind: 'new' } as EffectOrigin, meta = {} as JsonRecord & { id?: string } } = {},
  ) {
    const made = newEffect(root, name, origin, group, { width: 100, height: 100, fps: 30 })
    // The record is written back without its unfinished mark. Fields in meta win over it, and an
    // id given there becomes the effect's id, which the answer then carries too.
    const { unfinished: _, ...known } = readMeta(made.dir)!
    writeEffectMeta(made.dir, { ...known, ...meta })
    return { ...made, id: meta.id ?? made.id }
  }

  return {
    home,
    root,
    library: join(root, 'Effects'),
    trashDir,
    projectFolders,
    pushed,
    opened,
    start,
    put,
    putContent: (dir: string, cues: unknown[]) => writeJson(join(dir, 'content.json'), { cues, kept: 1 }),
    /** As the watcher of the projects root tells it. */
    change: (path: string) => onChange(path),
  }
}
