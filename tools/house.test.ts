/*
 * Checks the rules for imports, names, circles and the map on small made-up file lists, so no
 * source is read from disk and the result hangs only on the tables in house.ts. The cases use real
 * areas and floors from there, and moving one of those can change what is expected here.
 */
import { expect, test } from 'vitest'
import { houseFaults, missingOnMap } from './house'

const page = 'desktop/renderer/src'
// A fault of null means the import is allowed; otherwise the text must occur in the one message.
// Type imports count like others: media stands on floor 1 and may not name jobs on floor 3.
test.each([
  { path: `${page}/gallery/a.tsx`, text: "import { b } from '../player/b'", fault: null },
  {
    path: `${page}/player/a.tsx`,
    text: "import { b } from '../gallery/b'",
    fault: 'does not stand below player',
  },
  { path: `${page}/projects/setup/a.ts`, text: "import { b } from '../result/b'", fault: 'projects/result' },
  { path: `${page}/a.tsx`, text: "import fs from 'node:fs'", fault: 'no Node' },
  { path: `${page}/lib/a.ts`, text: "import '../../../../shared/node/platform'", fault: 'does not know' },
  { path: 'kits/folder/a.tsx', text: `import { b } from '../../${page}/state/b'`, fault: 'does not know' },
  { path: 'desktop/main/media/a.ts', text: "import type { B } from '../jobs/b'", fault: 'jobs' },
  { path: 'desktop/main/effects/drawing/a.ts', text: "import { B } from '../library/b'", fault: null },
  {
    path: 'desktop/main/jobs/a.ts',
    text: "import { B } from '../../shell/chromium/b'",
    fault: 'does not know',
  },
  { path: 'desktop/main/jobs/a.ts', text: "import type { B } from '../../shell/shell'", fault: null },
  { path: 'desktop/main/new/a.ts', text: "import { b } from '../base/b'", fault: 'no floor' },
])('$path: $text', ({ path, text, fault }) => {
  const faults = houseFaults([{ path, text }])
  if (fault) expect(faults).toEqual([expect.stringContaining(fault)])
  else expect(faults).toEqual([])
})

// The limit is 10: eleven files need a mention, and the ten left by slice(1) need none. The map
// must contain "new/", which `film/` alone does not.
test('a folder of many files is on the map', () => {
  const files = Array.from({ length: 11 }, (_, index) => ({ path: `film/new/a${index}.ts`, text: '' }))
  expect(missingOnMap(files, 'See `film/new/`.')).toEqual([])
  expect(missingOnMap(files, 'See `film/`.')).toEqual([expect.stringContaining('film/new: ')])
  expect(missingOnMap(files.slice(1), '')).toEqual([])
})

test('two names that only case or ending tells apart are one name elsewhere', () => {
  const files = ['film/Player.tsx', 'film/player.ts', 'film/players.ts'].map(path => ({ path, text: '' }))
  expect(houseFaults(files)).toHaveLength(1)
})

// The walk from a closes the circle and marks all three as done, so d, which only leads into it,
// adds no second message.
test('files that need each other by way of a third are told once', () => {
  const needs = { a: 'b', b: 'c', c: 'a', d: 'a' }
  const files = Object.entries(needs).map(([name, other]) => ({
    path: `film/${name}.ts`,
    text: `import { it } from './${other}'`,
  }))
  expect(houseFaults(files)).toEqual([
    expect.stringContaining('film/a.ts -> film/b.ts -> film/c.ts -> film/a.ts'),
  ])
})
