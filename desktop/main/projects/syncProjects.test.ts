/*
 * Runs whole passes of `reconcile` over real folders and a server that the test can steer. A test
 * puts project folders on the disk, starts the projects, awaits a pass, and then compares the
 * folders, the server's projects and the requests that were made. Many run a first pass only to
 * make both sides agree, because what counts as a change is measured against that state.
 * `answerInstead` puts a status in place of the server's answer, or lets it answer as usual on
 * undefined.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { cp } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { readMeta } from './projectFolders'
import { resultText, testProjects } from './testProjects'

const read = (dir: string) => readFileSync(join(dir, 'result.json'), 'utf8')

test('results go both ways, and a pass that finds nothing new only asks for the list', async () => {
  const { server, start, putFolder } = testProjects()
  const here = server.add({ name: 'Here' })
  const there = server.add({ name: 'There' })
  server.putResult(there.id, { from: 'server' })
  const dirs = [putFolder('Plumcast/Here', here.id, { from: 'here' }), putFolder('Plumcast/There', there.id)]
  const projects = start()
  await projects.reconcile()
  expect(server.resultOf(here.id)).toEqual({ from: 'here' })
  expect(read(dirs[1]!)).toBe(resultText({ from: 'server' }))
  expect(projects.syncedResult(there.id)).toEqual({
    at: there.updatedAt,
    result: { from: 'server' },
    choices: null,
  })
  // Forgets the requests of the first pass. The single GET that follows shows that neither result
  // is fetched or sent a second time.
  server.calls.length = 0
  await projects.reconcile()
  expect(server.calls).toEqual(['GET /api/projects'])
})

test('an older result that is brought in never overwrites the newer one, and is kept', async () => {
  const { server, start, putFolder, dataDir } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  server.putResult(id, { day: 'Tuesday' })
  // No pass has seen this folder yet, so nothing tells which state its result was based on. The
  // server's result wins then, and the one found here is put aside under the project's id.
  const dir = putFolder('Plumcast/Clip', id, { day: 'Monday' })
  await start().reconcile()
  expect(server.resultOf(id)).toEqual({ day: 'Tuesday' })
  expect(read(dir)).toBe(resultText({ day: 'Tuesday' }))
  const [kept] = readdirSync(join(dataDir, 'work', id))
  expect(readFileSync(join(dataDir, 'work', id, kept!), 'utf8')).toBe(resultText({ day: 'Monday' }))
})

test('where both sides changed, the text here wins and the other is kept', async () => {
  const { server, start, putFolder, dataDir } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id, { step: 1 })
  const projects = start()
  await projects.reconcile()
  // Both sides now differ from the step 1 they agreed on, which is what makes this a conflict and
  // not a plain update.
  writeFileSync(join(dir, 'result.json'), resultText({ step: 'here' }))
  server.putResult(id, { step: 'there' })
  await projects.reconcile()
  expect(server.resultOf(id)).toEqual({ step: 'here' })
  const kept = readdirSync(join(dataDir, 'work', id)).map(name =>
    readFileSync(join(dataDir, 'work', id, name), 'utf8'),
  )
  // Exactly one text is put aside: the server's, since the one from here went on.
  expect(kept).toEqual([resultText({ step: 'there' })])
})

test('a first result whose answer got lost is still ours', async () => {
  const { server, start, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id, { step: 1 })
  const projects = start()
  server.answerInstead(method => {
    // The server saves the result, but the status 0 says that no answer came, as when the
    // connection breaks just after the upload.
    if (method === 'PUT') server.putResult(id, { step: 1 })
    return method === 'PUT' ? 0 : undefined
  })
  await projects.reconcile()
  server.answerInstead()
  // The next pass finds step 1 on the server and has to know it as its own. Taken for somebody
  // else's, it could win over step 2, as in the test of the older result.
  writeFileSync(join(dir, 'result.json'), resultText({ step: 2 }))
  await projects.reconcile()
  expect(server.resultOf(id)).toEqual({ step: 2 })
})

test('a result changed here waits while the server works, and is sent after', async () => {
  const { server, start, putFolder } = testProjects()
  const project = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', project.id, { step: 1 })
  const projects = start()
  await projects.reconcile()
  // While the project is running, the changed result may be neither sent nor overwritten by the
  // server's older one. Both sides keep what they have until the status changes.
  server.touch(project, { status: 'running' })
  writeFileSync(join(dir, 'result.json'), resultText({ step: 2 }))
  await projects.reconcile()
  expect(server.resultOf(project.id)).toEqual({ step: 1 })
  expect(read(dir)).toBe(resultText({ step: 2 }))
  server.touch(project, { status: 'done' })
  await projects.reconcile()
  expect(server.resultOf(project.id)).toEqual({ step: 2 })
})

test('a refused result is sent again only after it changed; a torn one never', async () => {
  const { server, start, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id, { big: true })
  server.answerInstead(method => (method === 'PUT' ? 413 : undefined))
  const projects = start()
  await projects.reconcile()
  // The second pass meets the same refused text and must not send it, so the count stays at one.
  await projects.reconcile()
  const puts = () => server.calls.filter(call => call.startsWith('PUT')).length
  expect(puts()).toBe(1)
  server.answerInstead()
  writeFileSync(join(dir, 'result.json'), resultText({ big: false }))
  await projects.reconcile()
  expect(server.resultOf(id)).toEqual({ big: false })
  // JSON that breaks off is no change by the member: it is not sent, and the server's last good
  // result takes its place.
  writeFileSync(join(dir, 'result.json'), '{ "result": { "half')
  await projects.reconcile()
  expect(read(dir)).toBe(resultText({ big: false }))
  // One upload that was refused and one that was accepted; the torn file added none.
  expect(puts()).toBe(2)
})

test('a copied folder becomes a project of its own, whichever sorts first', async () => {
  const { server, start, root, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id, { step: 1 })
  const projects = start()
  await projects.reconcile()
  // The copy carries the same project id in its meta. "A copy" sorts before "Clip", so giving the
  // id to the first folder found would hand the project to the copy.
  await cp(dir, join(root, 'Plumcast', 'A copy'), { recursive: true })
  await projects.reconcile()
  expect(projects.folderOf(id)).toBe(dir)
  const copyId = readMeta(join(root, 'Plumcast', 'A copy'))!.id!
  expect(copyId).not.toBe(id)
  expect(server.projects.get(copyId)).toMatchObject({ name: 'A copy' })
  expect(server.resultOf(copyId)).toEqual({ step: 1 })
  expect(server.projects.size).toBe(2)
})

test('a link back into the root shows no project twice', async () => {
  const { server, start, root, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id)
  // The link leads to the root itself. A search that followed it would find Clip again below All,
  // and then again without end.
  symlinkSync(root, join(root, 'All'))
  const projects = start()
  await projects.reconcile()
  expect(server.projects.size).toBe(1)
  expect(projects.folderOf(id)).toBe(dir)
})

test('folders are brought into their hub, with the place they had as their group', async () => {
  const { server, start, root, trashed, putFolder } = testProjects()
  // With no group in its meta, the folder gets one from its place: what lies between the hub's
  // folder and the project, here Trips/Summer.
  putFolder('Plumcast/Trips/Summer/Clip', null, undefined, { group: undefined })
  const other = server.add({ name: 'Moved', hub: 'add' })
  // The server has this project in the hub "add" while its folder lies in Plumcast, so the folder
  // has to move to Dabcast.
  putFolder('Plumcast/Moved', other.id)
  const projects = start()
  await projects.reconcile()
  const [clip] = [...server.projects.values()].filter(project => project.name === 'Clip')
  expect(clip).toMatchObject({ folder: 'Trips/Summer', hub: 'get' })
  expect(projects.folderOf(clip!.id)).toBe(join(root, 'Plumcast', 'Clip'))
  expect(projects.folderOf(other.id)).toBe(join(root, 'Dabcast', 'Moved'))
  // Once Clip has moved out, Summer is empty and Trips holds nothing else, so both go to the
  // trash, the inner one first.
  expect(trashed).toEqual([join(root, 'Plumcast/Trips/Summer'), join(root, 'Plumcast/Trips')])
})

test('a folder is taken in once its video is there and nothing in it changes any more', async () => {
  const { server, start, root, putFolder } = testProjects()
  // Half a second of rest is enough for a folder with its video. One that lacks it has to rest 30
  // times as long, here 15 seconds.
  const projects = start({ settleMs: 500 })
  const dir = putFolder('Clip', null, undefined, { video: 'source/a.mp4' })
  await projects.reconcile()
  // A large film comes before the video, and takes longer than a folder has to rest.
  mkdirSync(join(dir, 'output'))
  // Ten rounds of 100 ms last longer than the 500 ms of rest, but each one changes the film again,
  // so the folder stays where it is.
  for (let n = 0; n < 10; n++) {
    appendFileSync(join(dir, 'output', 'film.mp4'), 'more')
    await projects.reconcile()
    await new Promise(resolve => setTimeout(resolve, 100))
  }
  expect([existsSync(dir), server.projects.size]).toEqual([true, 0])
  mkdirSync(join(dir, 'source'))
  writeFileSync(join(dir, 'source', 'a.mp4'), 'video')
  // No pass is asked for here. The folder has to be noticed by the timer that looks at restless
  // folders again, so the test polls until the project appears.
  await vi.waitFor(() => expect([...server.projects.values()]).toMatchObject([{ fileName: 'a.mp4' }]))
  expect(existsSync(join(root, 'Plumcast', 'Clip', 'output', 'film.mp4'))).toBe(true)
})

test('the server hears of a video that came after its project', async () => {
  const { server, start, putFolder } = testProjects()
  const project = server.add({ name: 'Clip', fileName: null })
  const dir = putFolder('Plumcast/Clip', project.id, undefined, { video: 'source/a.mp4' })
  const projects = start()
  await projects.reconcile()
  mkdirSync(join(dir, 'source'))
  writeFileSync(join(dir, 'source', 'a.mp4'), 'video')
  await projects.reconcile()
  // The size is that of the text "video", 5 bytes.
  expect(project).toMatchObject({ fileName: 'a.mp4', fileSize: 5 })
})

test('a folder that is still being copied in is neither moved nor read', async () => {
  const { home, server, start, root, putFolder } = testProjects()
  const dir = putFolder('On its way', null)
  // This path leads out of the root, so the folder can only come in through the import.
  const complete = putFolder('../elsewhere/Complete', null)
  // Within this minute no fresh folder comes to rest. The imported one is taken in all the same,
  // because an import marks its folders as whole.
  const projects = start({ settleMs: 60_000 })
  await projects.importPaths('get', [complete], false)
  await projects.reconcile()
  expect([...server.projects.values()].map(project => project.name)).toEqual(['Complete'])
  expect(existsSync(dir)).toBe(true)
  // Started without the long rest, the same folder is taken in.
  await start().reconcile()
  expect(existsSync(join(root, 'Plumcast', 'On its way'))).toBe(true)
  expect(existsSync(join(home, 'elsewhere', 'Complete'))).toBe(true)
})

test('a new name goes to the other computers, which give it to their folders', async () => {
  const { server, start, root, putFolder } = testProjects()
  const project = server.add({ name: 'land' })
  const taken = server.add({ name: 'Holiday' })
  putFolder('Plumcast/land', project.id)
  putFolder('Plumcast/Holiday', taken.id)
  // This pass stores the name both sides agree on. Without it, the next start could not tell that
  // only the server's name changed, and would send the old one back.
  await start().reconcile()

  server.touch(project, { name: 'Beach: 2' })
  const projects = start()
  await projects.reconcile()
  expect(projects.folderOf(project.id)).toBe(join(root, 'Plumcast', 'Beach- 2')) // as folders can be called
  // The folder cannot bear the colon, so it gets the cleaned name, and the same pass sends that
  // back to the server.
  expect(project.name).toBe('Beach- 2')

  // Another folder already has this name, so the project gets the next free one, and the server
  // hears of it too.
  server.touch(project, { name: 'Holiday' })
  await projects.reconcile()
  expect([project.name, taken.name]).toEqual(['Holiday 2', 'Holiday'])

  // The last agreed name was "Holiday 2". Now the folder and the server both differ from it, and
  // in that case the folder's name wins.
  renameSync(join(root, 'Plumcast', 'Holiday 2'), join(root, 'Plumcast', 'Here'))
  server.touch(project, { name: 'There' })
  await projects.reconcile()
  expect(project.name).toBe('Here')
  expect(projects.folderOf(project.id)).toBe(join(root, 'Plumcast', 'Here'))
})

test('groups follow whoever changed them', async () => {
  const { server, start, root, putFolder } = testProjects()
  const project = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', project.id)
  const projects = start()
  await projects.reconcile()
  // Only the server's group differs from the agreed one, so it is written into the folder's meta.
  server.touch(project, { folder: 'From server' })
  await projects.reconcile()
  expect(readMeta(dir)!.group).toBe('From server')

  renameSync(dir, join(root, 'Plumcast', 'Trip'))
  server.touch(project, { folder: 'Server again' })
  // The group now differs on both sides and the name only here, so the server has to take both
  // from the folder.
  putFolder('Plumcast/Trip', project.id, undefined, { group: 'Here' })
  await projects.reconcile()
  expect(project).toMatchObject({ name: 'Trip', folder: 'Here' })
  expect(projects.nameOfProject(project.id)).toBe('Trip')

  // A server that keeps only part of a name is not asked again and again.
  server.answerInstead(method => (method === 'PATCH' ? 400 : undefined))
  renameSync(join(root, 'Plumcast', 'Trip'), join(root, 'Plumcast', 'Odd'))
  // The server refuses the new name in this pass. The pair of names is remembered, so the next
  // pass sends no PATCH for it.
  await projects.reconcile()
  server.calls.length = 0
  await projects.reconcile()
  expect(server.calls).toEqual(['GET /api/projects'])
})

test.each([
  { did: 'deleted it', isLeft: false },
  { did: 'never heard of it', isLeft: true },
])('a deletion without an answer is settled by the next list: the server $did', async ({ isLeft }) => {
  const { server, start, trashed, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id)
  const projects = start()
  await projects.reconcile()
  server.answerInstead(method => {
    // In both cases the answer is lost. They differ only in whether the project is really gone
    // from the server.
    if (method === 'DELETE' && !isLeft) server.projects.delete(id)
    return method === 'DELETE' ? 0 : undefined
  })
  expect(await projects.forget(id)).toMatchObject({ status: 0 })
  // A status of 0 leaves open what happened, so the folder must not go to the trash before a list
  // has shown it.
  expect(trashed).toEqual([])
  await projects.reconcile()
  expect(trashed).toEqual(isLeft ? [] : [dir])
  expect(projects.folderOf(id)).toBe(isLeft ? dir : null)
})

test('a missing folder is forgotten only when it can be told to be missing', async () => {
  const { server, start, root, home, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id, { step: 1 })
  const projects = start()
  await projects.reconcile()
  // The disk goes away while the server answers.
  const away = join(home, 'away')
  server.answerInstead((_method, path) => {
    // Moves the root away in the middle of the pass, after it has begun. The check for the root
    // keeps a later list request from moving it again.
    if (path === '/api/projects' && existsSync(root)) renameSync(root, away)
    return undefined
  })
  await projects.reconcile()
  expect(existsSync(root)).toBe(false)
  // With the root gone, every folder seems to be missing. The entry has to stay, with the hash
  // that tells what was last synced.
  expect(projects.local().get(id)).toMatchObject({ hash: expect.any(String) })
  server.answerInstead()
  renameSync(away, root)
  // Now the root is there and only the project's folder is missing, so its entry may go.
  rmSync(dir, { recursive: true })
  await projects.reconcile()
  expect(projects.local().has(id)).toBe(false)
})

test('projects that the server no longer lists leave the store, and their folders stay', async () => {
  const { server, start, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id)
  const projects = start()
  await projects.reconcile()
  server.projects.delete(id)
  await projects.reconcile()
  expect(projects.local().has(id)).toBe(false)
  // The folder still carries its id but has no entry any more. Another pass must not take it for a
  // new project and bring it back to the server.
  await projects.reconcile()
  expect(readMeta(dir)?.id).toBe(id)
  expect(server.projects.size).toBe(0)
})

test('any number of requests during a pass bring exactly one more', async () => {
  const { server, start } = testProjects()
  const projects = start()
  let isFirst = true
  server.answerInstead(() => {
    // All three requests come while the first pass waits for its list, and share one further pass.
    // Without `isFirst`, that pass would ask for more in its turn.
    if (isFirst) for (let n = 0; n < 3; n++) void projects.reconcile()
    isFirst = false
    return undefined
  })
  await projects.reconcile()
  expect(server.calls).toEqual(['GET /api/projects', 'GET /api/projects'])
})

test('a folder renamed while the server is away is found again', async () => {
  const { server, start, root, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id)
  const projects = start()
  await projects.reconcile()
  // No request gets an answer, so there is no list to go by. The folder has to be found on the
  // disk, by the id in its meta.
  server.answerInstead(() => 0)
  renameSync(dir, join(root, 'Plumcast', 'Trip'))
  await projects.reconcile()
  expect(projects.folderOf(id)).toBe(join(root, 'Plumcast', 'Trip'))
})

test('the store outlives a damaged file, which is kept', async () => {
  const { dataDir, server, start, putFolder } = testProjects()
  const { id } = server.add({ name: 'Clip' })
  const dir = putFolder('Plumcast/Clip', id)
  // Written before the start, so that the store meets JSON that breaks off when it reads its file.
  writeFileSync(join(dataDir, 'projects.json'), '{ "p_1": { "di')
  const projects = start()
  await projects.reconcile()
  expect(projects.folderOf(id)).toBe(dir)
  // The damaged file stays under a longer name, next to the new one.
  expect(readdirSync(dataDir).filter(name => name.startsWith('projects.json'))).toHaveLength(2)
  mkdirSync(join(dataDir, 'x'))
  // This start runs no pass, so the folder can only be known from the file that was saved.
  expect(start().folderOf(id)).toBe(dir)
})
