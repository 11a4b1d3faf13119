import { mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { prettyJson, writeJson } from '../base/jsonFiles'
import { createProjects } from './createProjects'
import { createFakeServer } from './fakeServer'

/** Projects over a fresh folder and a server of their own, gone when the test is over. */
export function testProjects() {
  const home = mkdtempSync(join(tmpdir(), 'projects-'))
  const dataDir = join(home, 'Lumaquill')
  const root = join(home, 'disk')
  const trashDir = join(home, 'trash')
  for (const dir of [dataDir, trashDir, join(root, 'Plumcast'), join(root, 'Dabcast')]) {
    mkdirSync(dir, { recursive: true })
  }
  const server = createFakeServer()
  const trashed: string[] = []
  const keptRoots = [root]
  const open: ReturnType<typeof createProjects>[] = []

  /** As after a new start of the application. */
  function start({ settleMs = 0 } = {}) {
    for (const before of open) before.close()
    const projects = createProjects({
      dataDir,
      videosDir: join(home, 'videos'),
      async trash(path) {
        renameSync(path, join(trashDir, `${trashed.length} ${basename(path)}`))
        trashed.push(path)
      },
      keepRoot: path => keptRoots.push(path),
      settleMs,
    })
    open.push(projects)
    projects.startFolders(server.call, () => {}, keptRoots.at(-1)!)
    return projects
  }
  onTestFinished(async () => {
    for (const projects of open) projects.close()
    await Promise.all(open.map(projects => projects.serial(async () => {}))) // a pass may still be on its way
    rmSync(home, { recursive: true, force: true, maxRetries: 3 })
  })

  /** A project folder as the member may bring it in, at a path relative to the root. */
  function putFolder(path: string, id: string | null, result?: object, more: object = {}) {
    const dir = join(root, path)
    mkdirSync(dir, { recursive: true })
    writeJson(join(dir, 'project.json'), { lumaquill: 1, id, hub: 'get', video: null, group: '', ...more })
    if (result) writeJson(join(dir, 'result.json'), { result, choices: null })
    return dir
  }

  return { home, dataDir, root, trashDir, server, trashed, keptRoots, start, putFolder }
}

export const resultText = (result: object) => prettyJson({ result, choices: null })
