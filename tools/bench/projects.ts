/*
 * Measures two kinds of background work against the least that the disk or ffmpeg needs for the
 * same input. The first row lays out a thousand small projects known to a fake server, lets one
 * pass settle them, and then times further passes in which nothing has changed. The second draws a
 * test video, plans the scan from what probing finds, and times taking the stills. All preparation
 * is done before a row is returned, so none of it enters the figures.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { scanPlan } from '../../desktop/main/finder/scanPlan'
import { ffmpegPath, run } from '../../desktop/main/media/ffmpeg'
import { probe } from '../../desktop/main/media/probe'
import { extractScan } from '../../desktop/main/media/stills'
import { createProjects } from '../../desktop/main/projects/createProjects'
import { createFakeServer } from '../../desktop/main/projects/fakeServer'
import type { BenchRows } from '../benchRow'

const PROJECTS = 1000

/**
 * Takes plain functions as well as asynchronous ones, since awaiting a value that is no promise
 * just goes on.
 */
const timed = async (work: () => unknown) => {
  const begunAt = performance.now()
  await work()
  return performance.now() - begunAt
}

/**
 * Lists each folder and asks for the state of each file, without opening any. For the layout
 * written below that is 3 files a project, 3000 in all.
 */
function walk(dir: string) {
  for (const entry of readdirSync(dir, { withFileTypes: true })) {
    const path = join(dir, entry.name)
    if (entry.isDirectory()) walk(path)
    else statSync(path)
  }
}

export const rows: BenchRows = [
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'bench-projects-'))
    const root = join(home, 'root')
    const server = createFakeServer()
    for (let number = 0; number < PROJECTS; number++) {
      // Without its file's name each would be a video that is new here, and looked into.
      const { id, name } = server.add({ name: `Clip ${number}`, fileName: 'a.mp4' })
      // The folder takes the name that the server gave back, which ties it to the server's entry
      // together with the id in project.json.
      const dir = join(root, 'Plumcast', name)
      mkdirSync(join(dir, 'source'), { recursive: true })
      const meta = { lumaquill: 1, id, hub: 'get', video: 'source/a.mp4', group: '' }
      writeFileSync(join(dir, 'project.json'), JSON.stringify(meta))
      writeFileSync(join(dir, 'result.json'), JSON.stringify({ result: { number }, choices: null }))
      writeFileSync(join(dir, 'source', 'a.mp4'), '')
    }
    const projects = createProjects({
      dataDir: home,
      videosDir: home,
      trash: async () => {},
      keepRoot: () => {},
      settleMs: 0,
    })
    projects.startFolders(server.call, () => {}, root)
    // This first pass meets all the projects as new. Run inside the measurement, it would make the
    // first figure something other than an idle pass.
    await projects.reconcile()
    await new Promise(resolve => setTimeout(resolve, 2500)) // files count as settled only then
    return {
      name: `an idle pass over ${PROJECTS} projects`,
      unit: 'ms',
      ours: () => timed(projects.reconcile),
      against: { name: 'a bare walk of their folders', measure: () => timed(() => walk(root)) },
      close() {
        projects.close()
        rmSync(home, { recursive: true })
      },
    }
  },
  async () => {
    const dir = mkdtempSync(join(tmpdir(), 'bench-stills-'))
    const video = join(dir, 'in.mp4')
    const source = ['-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:d=30']
    await run(ffmpegPath(), ['-y', '-v', 'error', ...source, '-pix_fmt', 'yuv420p', video])
    // The plan is made once, so every round takes stills over the same span and at the same
    // spacing.
    const { from, to, every } = scanPlan(await probe(video), { from: 0, to: 30 })
    return {
      name: "the finder's stills of 30 s at 1080p",
      unit: 'ms',
      ours: () => timed(() => extractScan(video, join(dir, 'scan'), from, to, every, undefined, () => {})),
      against: {
        name: 'one bare pass of ffmpeg',
        // The null output makes ffmpeg decode every frame and write no file.
        measure: () => timed(() => run(ffmpegPath(), ['-v', 'error', '-i', video, '-f', 'null', '-'])),
      },
      close: () => rmSync(dir, { recursive: true }),
    }
  },
]
