/*
 * Bundles the helper source, which exists only as text, and calls its functions as an effect
 * would. Each test builds the module anew and reads numbers out of the paths it returns.
 */
import { build } from 'esbuild'
import { expect, test } from 'vitest'
import { KIT } from './drawingHelpers'

type Helpers = {
  rounded(points: [number, number][], radius: number | number[]): string
  trapezoid(...sizes: number[]): string
  at(list: number[], frame: number, before: number): number
  baseline(p: (property: string) => number, line: number, lines: number): number
}

async function helpers(): Promise<Helpers> {
  const spec = {
    name: 'spec',
    // The source imports resolve from ./spec, so the plugin answers that import with a module that
    // returns values unchanged.
    setup: (own: import('esbuild').PluginBuild) => {
      own.onResolve({ filter: /^\.\/spec$/ }, () => ({ path: 'spec', namespace: 'spec' }))
      own.onLoad({ filter: /./, namespace: 'spec' }, () => ({
        contents: 'export const resolve = value => value',
      }))
    },
  }
  const { outputFiles } = await build({
    stdin: { contents: KIT, loader: 'tsx', resolveDir: import.meta.dirname },
    bundle: true,
    write: false,
    format: 'esm',
    jsx: 'automatic',
    plugins: [spec],
    define: { 'process.env.NODE_ENV': '"production"' },
  })
  // The module is imported from memory. React has to be in the bundle, as a data address has no
  // folder to find packages from.
  return import(`data:text/javascript;base64,${Buffer.from(outputFiles[0]!.contents).toString('base64')}`)
}

test('paths have round corners, as far as their edges have room', async () => {
  const { rounded, trapezoid } = await helpers()
  const square: [number, number][] = [
    [0, 0],
    [10, 0],
    [10, 10],
    [0, 10],
  ]
  const numbersIn = (path: string) => (path.match(/-?[\d.]+(e-?\d+)?/g) ?? []).map(Number)
  // The path starts on the edge from the last point, 2 before the corner at (0, 0), hence 0,2 and
  // then the radius.
  const [x, y, radius] = numbersIn(rounded(square, 2))
  expect([x, y, radius]).toEqual([0, expect.closeTo(2), expect.closeTo(2)])
  // Each corner may use half an edge, so an edge of 10 limits the radius to 5.
  expect(numbersIn(rounded(square, 99))[2]).toBeCloseTo(5)
  expect(numbersIn(rounded(square, [0, 3, 0, 0]))[2]).toBe(0)
  // The first two points are the same, so the edge between them has no length to divide by.
  const doubled = rounded(
    [
      [0, 0],
      [0, 0],
      [10, 10],
      [0, 10],
    ],
    3,
  )
  expect(doubled).not.toContain('NaN')
  // Widths of 20 and 40 round x = 50 give 40 to 60 above and 30 to 70 below.
  expect(trapezoid(50, 0, 10, 20, 40, 0)).toMatch(/^M40,0A.*L60,0A.*L70,10A.*L30,10A.*Z$/)
})

test('lists are read by frame, and lines stand round their part', async () => {
  const { at, baseline } = await helpers()
  const list = [5, 6, 7, 8]
  // Before the start and for an empty list the given value counts; 2.7 reads entry 2, and 25 the
  // last entry.
  expect([at(list, -1, 0), at([], 3, 9), at(list, 2.7, 0), at(list, 25, 0)]).toEqual([0, 9, 7, 8])
  const part = (property: string) => ({ baseline: 500, 'line-pitch': 80 })[property]!
  // The middle of three lines stays at 500, and the others are one pitch of 80 away.
  expect([baseline(part, 0, 1), baseline(part, 0, 3), baseline(part, 2, 3)]).toEqual([500, 420, 580])
})
