// A project's result and the member's choices, the same in its folder and on the server. Neither side's work is ever
// simply written over.

import { mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isNumber, isRecord, type JsonRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { pathTo } from '../../../shared/server/pathTo'
import type { Project } from '../../../shared/server/projects'
import type { ServerAnswer } from '../../bridge/account'
import { prettyJson } from '../base/jsonFiles'
import type { CallServer } from '../base/serverCall'
import { RESULT } from './projectFolders'
import { contentOf, hashOf, type ProjectEntry, type ProjectStore, readText } from './projectStore'

export type ServerProject = Pick<
  Project,
  'id' | 'hub' | 'name' | 'folder' | 'fileName' | 'status' | 'updatedAt'
>

/** `settleMs`: how long a half-written file may rest before it counts as broken off. */
export function createResultSync(store: ProjectStore, settleMs: number) {
  async function syncResult(call: CallServer, project: ServerProject, folder: string, entry: ProjectEntry) {
    const hash = store.resultHashOf(folder)
    if (hash === null || hash === entry.hash) {
      if (project.updatedAt !== entry.at) await pull(call, project.id, entry, folder)
      return false
    }
    // From here on the text here differs, and is never simply written over.
    if (hash === entry.refused || project.status === 'running' || project.status === 'queued') return false
    const text = readText(join(folder, RESULT))
    if (text === null) return false
    if (!contentOf(text)) {
      // Half-written, by a program that is at it now or that broke off.
      const age = Date.now() - statSync(join(folder, RESULT)).mtimeMs
      if (Math.abs(age) < settleMs) return false
      keepAside(project.id, text)
      await pull(call, project.id, entry, folder)
      if (store.resultHashOf(folder) === hash) entry.refused = hash // the server has nothing better
      return false
    }
    if (entry.hash !== undefined && project.updatedAt === entry.at) return push(call, project.id, entry, text)
    return settle(call, project.id, entry, folder, text)
  }

  // Both sides may have changed, or nothing was ever agreed: a folder that comes from another computer or an old
  // copy. Neither side's work is lost, whichever wins.
  async function settle(call: CallServer, id: string, entry: ProjectEntry, folder: string, text: string) {
    const answer = await call('GET', pathTo('/api/projects/:id', { id }))
    if (answer.status !== 200 || readText(join(folder, RESULT)) !== text) return false
    const theirs = serverText(answer)
    if (theirs !== null && isDeepStrictEqual(contentOf(theirs), contentOf(text))) {
      agree(entry, text, answer)
      return false
    }
    const theirHash = theirs && hashOf(theirs)
    if (theirs === null || theirHash === entry.hash || theirHash === entry.sent)
      return push(call, id, entry, text)
    if (entry.hash === undefined) {
      keepAside(id, text)
      writeAtomic(join(folder, RESULT), theirs, { flush: true })
      agree(entry, theirs, answer)
      return true
    }
    keepAside(id, theirs)
    return push(call, id, entry, text)
  }

  async function push(call: CallServer, id: string, entry: ProjectEntry, text: string): Promise<boolean> {
    const content = contentOf(text)
    if (!content) return false
    entry.sent = hashOf(prettyJson(content))
    const answer = await call('PUT', pathTo('/api/projects/:id/result', { id }), content)
    if (answer.status === 200) {
      agree(entry, text, answer)
      return true
    }
    if (answer.status === 400 || answer.status === 413) entry.refused = hashOf(text)
    if (answer.status >= 400 && answer.status < 500) delete entry.sent
    return false
  }

  async function pull(call: CallServer, id: string, entry: ProjectEntry, folder: string): Promise<void> {
    const file = join(folder, RESULT)
    const before = readText(file)
    const answer = await call('GET', pathTo('/api/projects/:id', { id }))
    if (answer.status !== 200 || readText(file) !== before || store.folderOf(id) !== folder) return
    const theirs = serverText(answer)
    if (theirs === null) {
      entry.at = updatedAtOf(answer)
      return
    }
    if (theirs !== before) writeAtomic(file, theirs, { flush: true })
    agree(entry, theirs, answer)
  }

  function agree(entry: ProjectEntry, text: string, answer: ServerAnswer) {
    entry.hash = hashOf(text)
    entry.at = updatedAtOf(answer)
    delete entry.refused
    delete entry.sent
  }

  function keepAside(id: string, text: string) {
    mkdirSync(store.workDir(id), { recursive: true })
    writeAtomic(join(store.workDir(id), `replaced-result-${hashOf(text).slice(0, 8)}.json`), text, {
      flush: true,
    })
  }

  return { syncResult, push, pull }
}
export type ResultSync = ReturnType<typeof createResultSync>

export function updatedAtOf(answer: ServerAnswer): number | undefined {
  const project: JsonRecord = isRecord(answer.json.project) ? answer.json.project : {}
  return isNumber(project.updatedAt) ? project.updatedAt : undefined
}

/** The result.json text for what the server holds, or null when it holds no result. */
function serverText({ json }: ServerAnswer): string | null {
  return isRecord(json.result) ? prettyJson({ result: json.result, choices: json.choices ?? null }) : null
}
