/*
 * Runs imports on real files in temporary folders, with real ffmpeg, against a server in memory
 * whose answers a test can hold back or replace. `testProjects` gives a test its own home,
 * projects root and server, and `start` begins the application on them; a second `start` on the
 * same folders plays the next launch. `outside` lays out what a member would drop, and `clip` is
 * the one real video behind most of it. Adding a project returns before its file is copied and
 * before the server knows of it, so the tests wait with `vi.waitFor` for what happens in the
 * background.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { cp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { ffmpegPath, run } from '../media/ffmpeg'
import { sourcesIn, VIDEO } from './importVideos'
import { readMeta } from './projectFolders'
import { testProjects } from './testProjects'

let clip: Buffer
beforeAll(async () => {
  const dir = mkdtempSync(join(tmpdir(), 'clip-'))
  // ffmpeg draws the picture itself, so no video has to lie beside the tests: one second, 64 by
  // 36, ten frames.
  const source = ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=d=1:s=64x36:r=10']
  await run(ffmpegPath(), [...source, join(dir, 'a.mp4')])
  clip = readFileSync(join(dir, 'a.mp4'))
  rmSync(dir, { recursive: true })
})

/**
 * Names may hold folders: for 'b/x.mp4' the folder 'b' is made first. The folder is called
 * 'outside', which becomes the group of the videos when it is imported whole.
 */
function outside(home: string, files: Record<string, Buffer | string>) {
  const dir = join(home, 'outside')
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(join(dir, name, '..'), { recursive: true })
    writeFileSync(join(dir, name), content)
  }
  return dir
}

test('videos are found two folders deep, and folders of projects are left alone', () => {
  const { home } = testProjects()
  const project = '{"lumaquill":1,"hub":"get"}'
  // 'b/d' is the second level below the dropped folder and the last one entered, so 'b/d/f/g.mp4'
  // stays out. The files are empty, since `sourcesIn` goes by names alone.
  const files = ['a.mp4', 'b/c.MOV', 'b/d/e.mkv', 'b/d/f/g.mp4', '.x/h.mp4', 'i.txt', 'p/j.mp4']
  const dir = outside(home, {
    ...Object.fromEntries(files.map(name => [`Trip/${name}`, ''])),
    'Trip/p/project.json': project,
  })
  const trip = join(dir, 'Trip')
  writeFileSync(join(dir, 'private.mp4'), '')
  // Leads to the folder above the dropped one. Followed, it would bring in 'private.mp4' and come
  // back to 'Trip' again.
  symlinkSync(dir, join(trip, 'up'))
  symlinkSync(join(dir, 'private.mp4'), join(trip, 'link.mp4'))
  // 'a.mp4' comes twice, as nothing removes duplicates: with the group 'Trip' from the walk, and
  // without a group as a path given by itself.
  expect(sourcesIn([trip, join(trip, 'i.txt'), join(trip, 'a.mp4'), '/none.mp4'], VIDEO)).toEqual([
    ...['a.mp4', 'b/c.MOV', 'b/d/e.mkv'].map(name => ({ file: join(trip, name), folder: 'Trip' })),
    { file: join(trip, 'a.mp4'), folder: '' },
  ])
})

test('a projects folder that takes nothing in is not blamed on the video', async () => {
  const { home, root, start } = testProjects()
  const dir = outside(home, { 'fine.mp4': clip })
  const projects = start()
  rmSync(join(root, 'Plumcast'), { recursive: true, force: true })
  // The video can still be read; only making its project fails. That is what sets
  // `isFolderClosed`, which a broken video does not.
  writeFileSync(join(root, 'Plumcast'), 'a file in its place')
  expect(await projects.importPaths('get', [dir], false)).toEqual({
    added: [],
    skipped: ['fine.mp4'],
    isFolderClosed: true,
  })
})

test('videos become projects at once, one broken file keeps nobody back', async () => {
  const { home, root, dataDir, server, start } = testProjects()
  // Two files of one name in different folders, with a percent sign and letters beyond ASCII,
  // which must reach the disk unchanged.
  const dir = outside(home, { 'it%20s 电影.mp4': clip, 'bad.mp4': 'no video', 'b/it%20s 电影.mp4': clip })
  const projects = start()
  const answer = await projects.importPaths('get', [dir], false)
  expect(answer).toEqual({
    added: [{ id: expect.any(String) }, { id: expect.any(String) }],
    skipped: ['bad.mp4'],
  })
  const [first, second] = answer.added.map(({ id }) => id) as [string, string]
  // Both want the same folder name, and projects are made one after another, so the second gets
  // the number.
  expect(projects.nameOfProject(second)).toBe('it%20s 电影 2')
  // Nothing but the two projects: the scratch folders of the reading have been renamed to a
  // project's work folder or removed, that of 'bad.mp4' too.
  expect(readdirSync(join(dataDir, 'work')).sort()).toEqual([first, second].sort())
  expect(existsSync(join(dataDir, 'work', first, 'poster.jpg'))).toBe(true)
  await vi.waitFor(() => {
    const video = join(root, 'Plumcast/it%20s 电影/source/it%20s 电影.mp4')
    expect(projects.videoPathOf(first)).toBe(video)
    // The group is the name of the dropped folder, also for a video that lies in 'b' below it.
    expect(server.projects.get(second)).toMatchObject({ folder: 'outside' })
  })
  expect(projects.localPaths()[first]).toMatchObject({
    exists: true,
    size: { width: 64, height: 36 },
    pending: null,
  })
})

test('a picture called a video is told of, and a video called a picture', async () => {
  const { home, start } = testProjects()
  const dir = outside(home, { 'film.jpg': clip })
  // ffmpeg chooses the format by the ending, so the picture is written as PNG first and renamed
  // after.
  await run(ffmpegPath(), ['-v', 'error', '-i', join(dir, 'film.jpg'), '-frames:v', '1', join(dir, 'a.png')])
  renameSync(join(dir, 'a.png'), join(dir, 'poster.mp4'))
  const projects = start()
  // Only 'poster.mp4' has the name of a video and fails when it is read. 'film.jpg' is passed over
  // by its name, and the other way round for pictures.
  expect(await projects.importPaths('get', [dir], false)).toEqual({ added: [], skipped: ['poster.mp4'] })
  expect(await projects.importPaths('get', [dir], true)).toEqual({ added: [], skipped: ['film.jpg'] })
  // Given by itself, nothing is passed over without a word, as the other files of a folder are.
  const useless = [join(dir, 'film.jpg'), join(dir, 'empty')]
  // A folder without a single source is reported by its own name, so the answer lists 'film.jpg'
  // and 'empty'.
  mkdirSync(useless[1]!)
  expect(await projects.importPaths('get', useless, false)).toEqual({
    added: [],
    skipped: useless.map(path => basename(path)),
  })
})

test('an animated picture is a picture', async () => {
  const { home, start } = testProjects()
  const dir = outside(home, { 'film.mp4': clip })
  const file = join(dir, 'moving.png')
  // The format is named because the ending '.png' alone would not ask for an animated one.
  await run(ffmpegPath(), ['-v', 'error', '-i', join(dir, 'film.mp4'), '-f', 'apng', file])
  expect(await start().importPaths('get', [file], true)).toMatchObject({ added: [{}], skipped: [] })
})

test('a video whose copying a quit cut short arrives after the next start, wherever its project is by then', async () => {
  const { home, root, dataDir, server, start } = testProjects()
  const file = join(outside(home, { 'a.mp4': clip }), 'a.mp4')
  const before = start()
  // Status 0 stands for a server that did not answer, so the project stays unregistered all
  // through this test.
  server.answerInstead(() => 0)
  const id = before.addFolder('get', 'Clip', '', file, { width: 64, height: 36, duration: 1 })
  expect(before.videoPathOf(id)).toBe(file)
  // What a quit at this moment leaves behind.
  const stored = join(dataDir, 'projects.json')
  // Read with no `await` since `addFolder`, so the entry still names the outside file in
  // `copying`.
  const text = readFileSync(stored, 'utf8')
  await vi.waitFor(() => expect(before.videoPathOf(id)).not.toBe(file))
  before.close()
  const clipDir = join(root, 'Plumcast', 'Clip')
  // From here the finished copy is turned back into an unfinished one: the video under its part
  // name, no video in project.json, and the older projects.json.
  renameSync(join(clipDir, 'source', 'a.mp4'), join(clipDir, 'source', '.video.part'))
  const meta = JSON.parse(readFileSync(join(clipDir, 'project.json'), 'utf8'))
  writeFileSync(join(clipDir, 'project.json'), JSON.stringify({ ...meta, video: null }))
  writeFileSync(stored, text)
  // The stored entry now points to a folder that is gone, so the project must be found again by
  // the id in its project.json.
  renameSync(clipDir, join(root, 'Plumcast', 'Trip'))

  const after = start()
  expect(after.videoPathOf(id)).toBe(file)
  const video = join(root, 'Plumcast', 'Trip', 'source', 'a.mp4')
  await vi.waitFor(() => expect(after.videoPathOf(id)).toBe(video))
  expect(readFileSync(video).equals(clip)).toBe(true)
  // The left part file was used up and does not stay beside the video.
  expect(readdirSync(join(root, 'Plumcast', 'Trip', 'source'))).toEqual(['a.mp4'])
})

test('a file that is still being written comes in whole', async () => {
  const { home, start } = testProjects()
  const film = Buffer.alloc(5000, 'film')
  const file = join(outside(home, { 'Live.mkv': film.subarray(0, 1000) }), 'Live.mkv')
  // `copyRest` goes on only while the last change is less than three seconds old. A time one
  // minute ahead keeps it from ending before the rest is written.
  const soon = new Date(Date.now() + 60_000) // written just now, however long a busy computer takes
  utimesSync(file, soon, soon)
  const projects = start()
  const id = projects.addFolder('get', 'Live', '', file, { width: 64, height: 36, duration: 1 })
  // The first 1000 bytes must be in the project before more come; otherwise a single copy could
  // take all 5000 and the second copying would go untested.
  await vi.waitFor(() => expect(projects.videoPathOf(id)).not.toBe(file))
  appendFileSync(file, film.subarray(1000))
  // `copyRest` pauses three seconds before it copies again, more than the one second that
  // `waitFor` allows by itself.
  await vi.waitFor(() => expect(readFileSync(projects.videoPathOf(id)!).equals(film)).toBe(true), 20_000)
})

test('a file that grows faster than it is copied comes in as soon as it rests', async () => {
  const { home, start } = testProjects()
  // Large, so that the file has time to grow while it is copied. It need not be a video, as the
  // facts are handed to `addFolder`.
  const file = join(outside(home, { 'Card.mkv': Buffer.alloc(30_000_000, 1) }), 'Card.mkv')
  const projects = start()
  // At every turn of the event loop, so that no copy is ever as long as the file.
  let isGrowing = true
  const grow = () => {
    if (!isGrowing) return
    appendFileSync(file, 'x')
    setImmediate(grow)
  }
  grow()
  const id = projects.addFolder('get', 'Card', '', file, { width: 64, height: 36, duration: 1 })
  // Time for copies to be made and turned down, because their size no longer equals that of the
  // file.
  await new Promise(resolve => setTimeout(resolve, 500))
  isGrowing = false
  // A copy that failed is tried again only after a minute.
  await vi.waitFor(() => {
    // The limit of 45 seconds lies below that minute, so the test passes only if the import itself
    // noticed that the file rests.
    expect(projects.videoPathOf(id)).not.toBe(file)
    expect(statSync(projects.videoPathOf(id)!).size).toBe(statSync(file).size)
  }, 45_000)
})

test('another file of that name is not taken for the one whose copying was cut short', async () => {
  const { home, dataDir, server, start, putFolder } = testProjects()
  const copying = join(outside(home, { 'MVI_0001.mp4': clip }), 'MVI_0001.mp4')
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id)
  // No file made just now was born at 1, so the one at this path counts as another. Cameras do
  // give the same names again.
  const entry = { dir, hub: 'get', copying, copyingBorn: 1 }
  writeFileSync(join(dataDir, 'projects.json'), JSON.stringify({ [id]: entry }))
  const projects = start()
  await projects.reconcile()
  expect(projects.videoPathOf(id)).toBeNull()
  // The name is still known, so that the member can be told which file is missing.
  expect(projects.localPaths()[id]).toMatchObject({ fileName: 'MVI_0001.mp4', exists: false })
  expect(readdirSync(dir)).toEqual(['project.json'])
})

test('a project renamed while its video copies keeps the video', async () => {
  const { home, root, start } = testProjects()
  const file = join(outside(home, { 'a.mp4': clip }), 'a.mp4')
  // Padding that keeps the copying busy while the project is renamed.
  appendFileSync(file, Buffer.alloc(30_000_000, 1))
  const projects = start()
  const id = projects.addFolder('get', 'Clip', '', file, { width: 64, height: 36, duration: 1 })
  expect(await projects.renameProject(id, 'Trip')).toBe('ok')
  // The copy began in 'Clip'. `finishCopy` asks for the folder anew, and a copy that is not found
  // there is made again.
  const video = join(root, 'Plumcast', 'Trip', 'source', 'a.mp4')
  await vi.waitFor(() => expect(projects.videoPathOf(id)).toBe(video))
})

test('a project forgotten while it is registered leaves nothing on the server', async () => {
  const { home, server, trashed, start } = testProjects()
  const file = join(outside(home, { 'a.mp4': clip }), 'a.mp4')
  const projects = start()
  let answer = () => {}
  // Holds the POST open until the test calls `answer`, which is the request's own `resolve` from
  // then on.
  server.answerInstead(method =>
    method === 'POST' ? new Promise<void>(resolve => (answer = resolve)) : undefined,
  )
  const id = projects.addFolder('get', 'Clip', '', file, { width: 64, height: 36, duration: 1 })
  await vi.waitFor(() => expect(server.calls).toContain('POST /api/projects'))
  // Begun before the POST is let go. The server then adds a project that is already being deleted
  // here, and it must be taken away again.
  const forgotten = projects.forget(id)
  answer()
  await forgotten
  expect(trashed).toHaveLength(1)
  // `forget` does not wait for the deletion on the server, so the last trace of the entry may go a
  // little later.
  await vi.waitFor(() => expect(projects.local().size).toBe(0))
  expect(server.projects.size).toBe(0)
})

test('an import whose registration was never answered leaves nothing on the server when it is deleted', async () => {
  const { home, server, trashed, start } = testProjects()
  const file = join(outside(home, { 'a.mp4': clip }), 'a.mp4')
  const projects = start()
  server.answerInstead((method, path) => {
    // The server has the project, but its answer is lost. `id` is declared further down, so this
    // may run only after `addFolder` has returned.
    if (method === 'POST') server.add({ id })
    // The list and the deletion fail too, so nothing can be cleared on the server yet.
    return path === '/api/projects' || method === 'DELETE' ? 0 : undefined
  })
  const id = projects.addFolder('get', 'Clip', '', file, { width: 64, height: 36, duration: 1 })
  await vi.waitFor(() => expect(projects.local().get(id)).toMatchObject({ unanswered: true }))
  // Succeeds without the server, since the project counts as being only here.
  expect(await projects.forget(id)).toMatchObject({ status: 200 })
  expect(trashed).toHaveLength(1)
  // What is left is a trace without folder or path. It keeps the id until the server can be asked
  // to delete it.
  expect(projects.localPaths()[id]).toMatchObject({ folder: false, pending: null })
  server.answerInstead()
  // The server lists the project now, so this pass sends the deletion again and then drops the
  // trace.
  await projects.reconcile()
  expect(server.projects.size).toBe(0)
  expect(projects.local().size).toBe(0)
})

test('project folders from elsewhere come in, and replace only a hollow one', async () => {
  const { home, root, server, trashed, start, putFolder } = testProjects()
  const mine = server.add({ name: 'Mine' })
  const dir = putFolder('Plumcast/Mine', mine.id, { step: 1 })
  const projects = start()
  await projects.reconcile()
  const copy = join(home, 'Mine')
  await cp(dir, copy, { recursive: true })
  const strange = join(home, 'Strange')
  await cp(dir, strange, { recursive: true })
  // An id that this server does not list, as in a folder from another account.
  writeFileSync(join(strange, 'project.json'), '{"lumaquill":1,"id":"other_1","hub":"add"}')

  // `added` names only projects made from videos or pictures. `dir` already lies under the root,
  // so it counts as in without being copied.
  expect(await projects.importPaths('get', [copy, strange, dir], false)).toEqual({ added: [], skipped: [] })
  await projects.reconcile()
  expect(projects.folderOf(mine.id)).toBe(dir)
  // 'Mine' still has its result, so its copy loses the id and becomes a project of its own.
  // 'Strange' goes to the hub in its project.json.
  expect([...server.projects.values()].map(({ name, hub }) => `${hub} ${name}`).sort()).toEqual([
    'add Strange',
    'get Mine',
    'get Mine 2',
  ])
  expect(server.projects.has('other_1')).toBe(false)

  // With neither a result nor a video the folder is hollow, and the next copy with its id may take
  // its place.
  renameSync(join(dir, 'result.json'), join(dir, 'gone.json'))
  await projects.importPaths('get', [copy], false)
  expect(trashed).toEqual([dir])
  // The old folder went to the trash first, so its name is free and the copy gets the same path,
  // without a number.
  expect(projects.folderOf(mine.id)).toBe(dir)
  expect(readMeta(dir)?.id).toBe(mine.id)
  expect(existsSync(join(root, 'Plumcast/Mine/result.json'))).toBe(true)
})
