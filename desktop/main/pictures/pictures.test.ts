import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test, vi } from 'vitest'
import { asList, type JsonRecord } from '../../../shared/narrow'
import type { ServerAnswer } from '../../bridge/account'
import type { ProgressMessage } from '../../bridge/finder'
import { writeJson } from '../base/jsonFiles'
import { testLibrary } from '../effects/testLibrary'
import { createFinderRuns } from '../finder/finderRuns'
import type { RunnerContext } from '../jobs/exportQueue'
import { COMMANDS } from '../kit/commands'
import { addStyle, readStyles } from '../projects/resultStyles'
import { createPictures } from './createPictures'
import type { KeptElements } from './keptElements'
import type { PictureKit } from './pictureKit'
import { elementsOf, placedPath } from './serverElements'

vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, renameSync: vi.fn(fs.renameSync) }
})

const SIZE = { width: 120, height: 80 }
const block = (id: string, title: string, x: number, y: number, side = 20) => {
  const corners = [
    [x, y],
    [x + side, y],
    [x + side, y + side],
    [x, y + side],
  ]
  const outline = corners.map(([left, top]) => [left! / SIZE.width, top! / SIZE.height])
  const box = {
    x: x / SIZE.width,
    y: y / SIZE.height,
    width: side / SIZE.width,
    height: side / SIZE.height,
  }
  return { id, kind: 'other', title, text: null, solid: false, box, outline }
}
const BLOCKS = [block('E1', 'Red', 10, 10), block('E2', 'Blue', 50, 10), block('E3', 'Green', 80, 50)]

/** Three blocks on white, one project, and a server of which a test may replace single answers. */
async function open() {
  const library = testLibrary()
  const folder = join(library.home, 'Blocks')
  mkdirSync(folder)
  const file = join(folder, '50%d off.png')
  const colours = { E1: 'red', E2: 'blue', E3: 'green' }
  const drawn = BLOCKS.map(({ id, box }) => {
    const [x, y] = [box.x * SIZE.width, box.y * SIZE.height]
    return `<rect x="${x}" y="${y}" width="20" height="20" fill="${colours[id as 'E1']}"/>`
  })
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="120" height="80"><rect width="120" height="80" fill="white"/>${drawn.join('')}</svg>`
  await sharp(Buffer.from(svg)).png().toFile(file)
  writeJson(join(folder, 'result.json'), { result: { styles: [] } })

  const requests: string[] = []
  const steps: string[] = []
  const answers: Record<string, (body?: JsonRecord) => ServerAnswer | Promise<ServerAnswer>> = {
    elements: () => ({ status: 200, json: { elements: BLOCKS } }),
  }
  async function answer(method: string, path: string, body?: unknown): Promise<ServerAnswer> {
    const what = path.split('/').slice(4).join('/')
    requests.push(`${method} ${what}`)
    return (await answers[what.split('/')[0]!]?.(body as JsonRecord)) ?? { status: 200, json: {} }
  }
  const projects = {
    videoPathOf: () => (existsSync(file) ? file : null),
    folderOf: () => folder,
    workDir: () => join(library.home, 'work'),
    nameOfProject: () => 'Blocks',
    setProjectTask: () => {},
    register: async () => null,
    projectsRoot: () => library.root,
    rootReady: () => true,
  }
  const span = { log: () => {}, end: () => {} }
  const reports = { openTask: () => 'LQ-1', setTaskState: () => {}, taskSpan: () => span }
  const runs = createFinderRuns({
    projects,
    reports,
    call: answer,
    push(name, payload) {
      if (name !== 'progress') return
      const { step, progress } = payload as ProgressMessage
      steps.push(`${step} ${progress}`)
    },
  })
  const commands: string[] = []
  const meanwhile: Record<string, () => void> = {}
  const kit: PictureKit = async (command, args) => {
    commands.push(command)
    meanwhile[command]?.()
    return (COMMANDS as unknown as Record<string, (given: unknown) => never>)[command]!(args)
  }
  const effects = library.start()
  const pictures = createPictures({
    projects,
    runs,
    kit,
    effects,
    call: answer,
    fonts: async () => [],
    upload: (path, bytes) => answer('PUT', path, { size: bytes.length }),
  })
  const find = (anew = false) => pictures.findElements('p', anew, 'page', 'en', null)
  const make = (style: string, signal = new AbortController().signal) => {
    const context = { signal, span, step: () => {}, progress: () => {}, made: () => {} }
    return pictures.makeElement(['p', style, 'en'], context as unknown as RunnerContext)
  }
  /** As the second step leaves them. */
  const addStyles = () =>
    BLOCKS.map(({ title }) => addStyle(folder, { kind: 'other', title })!) as [string, string, string]
  const kept = () =>
    JSON.parse(readFileSync(join(library.home, 'work', 'elements.json'), 'utf8')) as KeptElements
  const trashed = () => readdirSync(library.trashDir).map(name => name.replace(/^\d+ /, ''))
  const styles = () => readStyles(folder)
  const world = { ...library, folder, file, requests, steps, answers, commands, meanwhile, runs, effects }
  return { ...world, pictures, find, make, addStyles, kept, trashed, styles }
}

test('a picture is read, named by the server and cut; the next run goes on from there', async () => {
  const { find, steps, requests, kept, pictures, commands } = await open()
  const found = await find()
  expect(found).toMatchObject({ status: 200, json: { ...SIZE, count: 0, every: 3 } })
  expect(asList(found.json.segments)).toHaveLength(4)
  expect(kept().elements.map(({ id }) => id)).toEqual(['E0', 'E1', 'E2', 'E3'])
  expect(steps).toEqual(['scan 0.1', 'upload 0', 'looking 0', 'cut 0.1', 'cut 0.6', 'cut 0.8'])
  expect(requests).toEqual(['PUT scan/0', 'POST elements'])

  const alone = sharp((await pictures.elementPicture('p', 'E2'))!)
  const { data, info } = await alone.raw().toBuffer({ resolveWithObject: true })
  expect(info).toMatchObject(SIZE)
  const at = (x: number, y: number) => [...data.subarray((y * 120 + x) * 4, (y * 120 + x) * 4 + 4)]
  expect([at(60, 20), at(20, 20)[3]]).toEqual([[0, 0, 255, 255], 0])

  steps.length = 0
  commands.length = 0
  expect((await find()).status).toBe(200)
  expect([steps, requests.length, commands]).toEqual([['cut 0.1', 'cut 0.8'], 2, []])
})

test('cuts that were lost are made again for whoever wants to see them, once for all', async () => {
  const { find, pictures, commands, home, file } = await open()
  await find()
  const lose = () => rmSync(join(home, 'work', 'elements'), { recursive: true })
  lose()
  commands.length = 0
  expect(pictures.shownElements('p')?.elements).toHaveLength(4)
  expect(await pictures.elementPicture('p', 'E3', 'card')).toBeNull() // at once
  const seen = await Promise.all(['E0', 'E1', 'E2', 'E9'].map(id => pictures.elementPicture('p', id)))
  expect(seen.map(path => path !== null && existsSync(path))).toEqual([true, true, true, false])
  expect(commands).toEqual(['readPicture', 'readAround', 'cutPicture'])

  expect(await pictures.elementPicture('p', 'E3', 'card')).not.toBeNull()

  lose()
  rmSync(file)
  expect(await pictures.elementPicture('p', 'E1')).toBeNull()
})

test('a search that fails leaves what an earlier one found; cancelling one tells the server to stop', async () => {
  const { find, answers, requests, kept, pictures, runs, home, meanwhile } = await open()
  answers.elements = () => new Promise(() => {})
  const first = find()
  await expect.poll(() => requests).toContain('POST elements')
  expect(await find()).toMatchObject({ status: 409 })
  runs.cancel('p')
  expect(await first).toMatchObject({ status: 499, json: { code: 'cancelled' } })
  expect([requests.at(-1), existsSync(join(home, 'work', 'elements.json'))]).toEqual(['POST stop', false])

  answers.elements = () => ({ status: 200, json: { elements: BLOCKS } })
  await find()
  const before = kept()
  answers.scan = () => ({ status: 402, json: { code: 'credits' } })
  expect(await find(true)).toEqual({ status: 402, json: { code: 'credits' } })
  expect(kept()).toEqual(before)

  delete answers.scan
  answers.elements = () => ({ status: 200, json: { elements: [BLOCKS[2]] } })
  meanwhile.cutPicture = () => runs.cancel('p')
  expect(await find(true)).toMatchObject({ status: 499 })
  expect(kept()).toEqual(before)
  expect(await pictures.elementPicture('p', 'E1')).not.toBeNull()
  delete meanwhile.cutPicture
  expect((await find(true)).status).toBe(200)
  expect(kept().elements.map(({ id }) => id)).toEqual(['E0', 'E3'])
  expect(readdirSync(join(home, 'work')).sort()).toEqual(['elements', 'elements.json'])
})

test.each(['new-elements', 'new-elements.json'])(
  'new elements take the place of known ones though %s could not be moved at first',
  async name => {
    const { find, answers, pictures, home } = await open()
    await find()
    answers.elements = () => ({ status: 200, json: { elements: [BLOCKS[2]] } })
    const rename = vi.mocked(renameSync).getMockImplementation()!
    vi.mocked(renameSync).mockImplementation((from, to) => {
      if (from !== join(home, 'work', name)) return rename(from, to)
      vi.mocked(renameSync).mockImplementation(rename)
      throw new Error('EBUSY')
    })
    expect(await find(true)).toMatchObject({ status: 500 })
    expect(pictures.shownElements('p')?.elements?.map(({ id }) => id)).toEqual(['E0', 'E3'])
    expect(await pictures.elementPicture('p', 'E3')).not.toBeNull()
  },
)

test('a picture is cut once, for its letters and its elements, unless something is covered', async () => {
  const { find, answers, commands } = await open()
  answers.elements = () => ({ status: 200, json: { elements: [{ ...BLOCKS[0], text: 'A' }] } })
  await find()
  expect(commands.filter(command => command === 'cutPicture')).toHaveLength(1)
})

test('a picture in which nothing is found has no background either', async () => {
  const { find, answers, pictures, commands } = await open()
  answers.elements = () => ({ status: 200, json: { elements: [] } })
  expect((await find()).json).toMatchObject({ segments: [], elements: [] })
  expect(pictures.shownElements('p')).toMatchObject({ segments: [] })
  expect(commands).toEqual(['readPicture'])
})

test('elements whose names or places cannot be used are put right or left out', () => {
  const long = 'x'.repeat(70)
  const named = [
    ...[
      block('E1', 'Star', 0, 0),
      block('E2', ' Star ', 0, 0),
      block('E3', long, 0, 0),
      block('E4', long, 0, 0),
    ],
    { ...block('E5', '', 0, 0), text: ' ', kind: 'huge' },
    ...[
      block('E0', 'Ground', 0, 0),
      block('../E6', 'Path', 0, 0),
      { ...block('E7', 'Bad', 0, 0), outline: [[1]] },
    ],
    ...[{ ...block('E8', 'Bad', 0, 0), box: { x: null } }, null, block('E1', 'Again', 0, 0)],
  ]
  const elements = elementsOf(named)
  expect(elements.map(({ title }) => (title.length > 9 ? title.length : title))).toEqual([
    'Star',
    'Star 2',
    60,
    56,
    'E5',
  ])
  expect(elements.at(-1)).toMatchObject({ text: null, kind: 'other' })
})

test('a path that the server drew lands on the picture', () => {
  const covered = { at: { x: 0.5, y: 0.25, width: 0.2, height: 0.1 }, width: 400, height: 200 }
  expect(placedPath('M10,20 L30,40Z', covered)).toBe('M 5050, 2600 L 5150, 2700Z')
})

test('effects made side by side are all kept; one made anew replaces the one before, unless it was saved', async () => {
  const { find, make, addStyles, styles, trashed, effects, pictures, root } = await open()
  await find()
  const ids = addStyles()
  const crashed = { lumaquill: 1, id: '0123456789', unsaved: true, unfinished: true }
  const origin = { kind: 'made', project: 'p', style: ids[0] }
  mkdirSync(join(root, 'Effects', 'Half'), { recursive: true })
  writeJson(join(root, 'Effects', 'Half', 'effect.json'), { ...crashed, origin })
  expect((await Promise.all(ids.map(id => make(id)))).every(({ ok }) => ok)).toBe(true)
  expect([effects.unsavedOf('p').length, trashed()]).toEqual([3, ['Half']])
  const linked = () => styles().map(({ effect }) => String(effect).slice(3, 13))
  expect(linked().every(id => effects.find(id))).toBe(true)

  effects.saveToMine([linked()[1]])
  await make(ids[0])
  await make(ids[1])
  expect(trashed()).toEqual(['Half', 'Red'])

  const stopped = new AbortController()
  const making = make(ids[2], stopped.signal)
  stopped.abort()
  expect(await making).toEqual({ ok: false, error: 'cancelled' })
  expect(effects.unsavedOf('p')).toHaveLength(3)

  expect(await pictures.deleteElements('p', [ids[0], 'S9'])).toEqual([ids[0]])
  expect([trashed(), styles().map(({ id }) => id)]).toEqual([['Half', 'Red', 'Red 2'], ids.slice(1)])
})

test('elements are put together, each way with a name of its own', async () => {
  const { find, addStyles, pictures, styles, kept, root } = await open()
  await find()
  const [red, blue, green] = addStyles()
  const add = async (...ids: string[]) => (await pictures.addElement('p', ids, 'en'))?.title
  expect(await add(red, blue)).toBe('Without Green')
  expect(await add(green)).toBe('Green 2')
  const { id: both } = styles().find(({ title }) => title === 'Without Green')!
  expect(await add(both, green)).toBe('Group 1')
  expect(await add('S99')).toBeUndefined()
  expect((await pictures.addWhole('p', 'en'))?.title).toBe('Original')
  expect(await pictures.addWhole('p', 'en')).toBeNull()
  expect(kept().elements.at(-1)).toMatchObject({ whole: true, of: ['E1', 'E2', 'E3'] })
  const template = JSON.parse(readFileSync(join(root, 'Effects', 'Without Green', 'template.json'), 'utf8'))
  expect(Object.keys(template.parts)).toEqual(['layer1', 'layer2'])
  expect(await pictures.addBackground('p', 'en')).toBeNull() // it was found with the others
})

test('a copy of an element with words has them as they were typed, to be typed anew', async () => {
  const { find, make, addStyles, pictures, root } = await open()
  await find()
  const [red] = addStyles()
  const { ok, path } = (await make(red)) as { ok: boolean; path: string }
  expect(ok).toBe(true)
  const template = JSON.parse(readFileSync(join(path, 'template.json'), 'utf8'))
  writeJson(join(path, 'template.json'), { ...template, words: { quad: [], lines: [] } })
  writeJson(join(path, 'content.json'), { cues: [{ id: 'element_1', lines: [{ text: 'Typed' }] }] })

  expect((await pictures.addElement('p', [red], 'en'))?.title).toBe('Red 2')
  const copied = (file: string) => readFileSync(join(root, 'Effects', 'Red 2', file), 'utf8')
  expect(copied('content.json')).toContain('Typed')
  expect(JSON.parse(copied('template.json'))).toMatchObject({
    name: 'Red 2',
    effects: [{ name: 'Red 2' }],
    words: {},
  })
})

test('what cannot be built leaves neither a style nor an element', async () => {
  const { find, addStyles, pictures, styles, kept, root, home } = await open()
  await find()
  const ids = addStyles()
  const before = kept()
  rmSync(join(root, 'Effects'), { recursive: true, force: true })
  writeFileSync(join(root, 'Effects'), 'a file where the folder should be')
  expect(await pictures.addElement('p', ids, 'en')).toBeNull()
  expect([styles().length, kept()]).toEqual([3, before])
  expect(readdirSync(join(home, 'work', 'elements')).filter(name => name.startsWith('drawn'))).toEqual([])
})
