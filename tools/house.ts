// Who may import whom. Every import points down: a newcomer can read any folder without those above it, and two
// folders never hold each other fast. `npm run check` and `npm test` fail when a line of the code says otherwise.

import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, normalize, relative, sep } from 'node:path'
import { repoDir } from './build'

/** The areas, each with the areas and single files of others that it may use. */
const AREAS: Record<string, string[]> = {
  shared: [],
  // What needs Node stands apart from the rest of `shared`, which the page uses as well.
  'shared/node': ['shared'],
  film: ['shared'],
  'in-page': ['film', 'shared'],
  kits: ['shared'],
  'desktop/bridge': ['shared'],
  'desktop/shell/page': ['desktop/bridge', 'shared'],
  'desktop/shell': ['desktop/bridge', 'desktop/shell/page', 'shared', 'shared/node'],
  'desktop/main': [
    'in-page',
    'desktop/bridge',
    'desktop/shell/shell.ts',
    'desktop/shell/fileResponse.ts',
    'shared',
    'shared/node',
  ],
  'desktop/renderer': ['desktop/bridge', 'kits', 'shared'],
  devserver: ['film', 'in-page', 'shared', 'shared/node'],
  tools: [
    'kits',
    'desktop/bridge',
    'desktop/main',
    'desktop/shell',
    'devserver',
    'film',
    'in-page',
    'shared',
    'shared/node',
  ],
  tests: ['desktop/main', 'desktop/shell', 'devserver', 'film', 'in-page', 'shared', 'shared/node', 'tools'],
}

/** What runs in a page has no Node. */
const WITHOUT_NODE = [
  'shared',
  'film',
  'in-page',
  'kits',
  'desktop/renderer',
  'desktop/bridge',
  'desktop/shell/page',
]

/** The floors of the two large areas, lowest first. Folders of one floor do not know each other. */
const FLOORS: Record<string, string[]> = {
  'desktop/main': [
    'base',
    'media account',
    'kit',
    'jobs',
    'projects',
    'effects/library',
    'effects/drawing',
    'effects/packs effects/versions',
    'effects',
    'kit/host',
    'finder',
    'pictures',
    'agent',
    'local-ai updates admin howto',
    'start',
    '.',
  ],
  'desktop/renderer/src': [
    'lib',
    'state',
    'words',
    'components/ui',
    'components',
    'ai art credits player updates',
    'tasks',
    'chat',
    'effects',
    'subtitles',
    'gallery',
    'projects/list projects/stage',
    'projects/pictures projects/folder',
    'projects/setup',
    'projects/result',
    'projects/dabcast',
    'chat-column tasks-page',
    'guides',
    'projects',
    'settings',
    'admin sign-in',
    'layout',
    '.',
  ],
}

/** The one file that puts core and shell together. */
const JOINTS = ['desktop/main/main.ts']

/** So many files in one folder need a word on what they are. */
const LARGE = 10

const IMPORT = /(?:from|import)\s*\(?\s*'([^']+)'/g

export type SourceFile = { path: string; text: string }

export function readHouse(): SourceFile[] {
  const places = [...new Set(Object.keys(AREAS).map(area => area.split('/')[0]!))]
  return places.flatMap(place =>
    readdirSync(join(repoDir, place), { recursive: true, encoding: 'utf8' })
      .filter(name => /\.tsx?$/.test(name))
      .map(name => {
        const path = join(place, name)
        return { path: path.replaceAll(sep, '/'), text: readFileSync(join(repoDir, path), 'utf8') }
      }),
  )
}

export const readMap = () =>
  ['README.md', 'docs/house.md'].map(name => readFileSync(join(repoDir, name), 'utf8')).join('\n')

export function houseFaults(files: readonly SourceFile[]): string[] {
  return [...sameNames(files.map(file => file.path)), ...files.flatMap(wrongImports), ...circles(files)]
}

/** A newcomer finds a large room only when the map leads there. */
export function missingOnMap(files: readonly SourceFile[], map: string): string[] {
  const counts = new Map<string, number>()
  for (const { path } of files) counts.set(dirname(path), (counts.get(dirname(path)) ?? 0) + 1)
  return [...counts]
    .filter(([folder, count]) => count > LARGE && !map.includes(`${folder.split('/').at(-1)}/`))
    .map(
      ([folder]) =>
        `${folder}: holds more than ${LARGE} files and stands neither in README.md nor in docs/house.md`,
    )
}

/** Files that need each other, if only by way of others, can be read and changed only together. */
function circles(files: readonly SourceFile[]): string[] {
  const byName = new Map(files.map(({ path }) => [path.replace(/\.\w+$/, ''), path]))
  const needed = new Map(
    files.map(({ path, text }) => {
      const targets = [...text.matchAll(IMPORT)].map(([, target = '']) => target)
      const near = targets.filter(target => target.startsWith('.'))
      return [path, near.flatMap(target => byName.get(placeOf(path, target)) ?? [])]
    }),
  )
  const found: string[] = []
  const done = new Set<string>()
  function follow(path: string, way: readonly string[]) {
    const start = way.indexOf(path)
    if (start >= 0) found.push(`${[...way.slice(start), path].join(' -> ')}: a circle`)
    if (start >= 0 || done.has(path)) return
    for (const next of needed.get(path)!) follow(next, [...way, path])
    done.add(path)
  }
  for (const path of needed.keys()) follow(path, [])
  return found
}

/** Names that differ only in case or ending are one name to macOS, to Windows, or to whoever imports them. */
function sameNames(paths: readonly string[]): string[] {
  const seen = new Map<string, string>()
  return paths.flatMap(path => {
    const key = path.toLowerCase().replace(/\.\w+$/, '')
    const other = seen.get(key)
    seen.set(key, path)
    return other ? [`${path}: ${other} has the same name but for case or ending`] : []
  })
}

function wrongImports({ path, text }: SourceFile): string[] {
  if (JOINTS.includes(path) || /\.(test|config)\.tsx?$|\/test[A-Z]\w*\.tsx?$/.test(path)) return []
  return [...text.matchAll(IMPORT)].flatMap(([, target = '']) => {
    const fault = target.startsWith('.')
      ? faultBetween(path, placeOf(path, target))
      : target.startsWith('node:') &&
        WITHOUT_NODE.includes(areaOf(path)) &&
        'runs in a page, where no Node is'
    return fault ? [`${path}: '${target}' ${fault}`] : []
  })
}

const placeOf = (path: string, target: string) => normalize(join(dirname(path), target)).replaceAll(sep, '/')

function faultBetween(from: string, to: string): string | false {
  const area = areaOf(from)
  const other = areaOf(to)
  if (!AREAS[area] || !AREAS[other]) return false
  if (area !== other) {
    const isOpen = AREAS[area].some(place => [other, `${to}.ts`].includes(place))
    return !isOpen && `lies in ${other}, which ${area} does not know`
  }
  const floors = Object.keys(FLOORS).find(place => isBelow(from, place) && isBelow(to, place))
  if (!floors) return false
  const [own, theirs] = [from, to].map(path => folderOf(floors, path)) as [string, string]
  if (own === theirs) return false
  const [ownFloor, theirFloor] = [own, theirs].map(folder => floorOf(floors, folder)) as [number, number]
  if (ownFloor < 0) return `is of use to ${own}, which has no floor in tools/house.ts yet`
  return theirFloor >= ownFloor && `lies in ${theirs}, which does not stand below ${own}`
}

const isBelow = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`)
const areaOf = (path: string) =>
  Object.keys(AREAS)
    .filter(area => isBelow(path, area))
    .sort((a, b) => b.length - a.length)[0] ?? ''

/** The deepest folder with a floor of its own that holds the file. */
function folderOf(floors: string, path: string): string {
  const folder = relative(floors, dirname(path)).replaceAll(sep, '/') || '.'
  const known = FLOORS[floors]!.flatMap(floor => floor.split(' '))
  const holding = known.filter(name => isBelow(folder, name)).sort((a, b) => b.length - a.length)
  return holding[0] ?? folder
}
const floorOf = (floors: string, folder: string) =>
  FLOORS[floors]!.findIndex(floor => floor.split(' ').includes(folder))
