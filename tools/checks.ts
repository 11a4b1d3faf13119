// What has to hold before any test runs: format and lint, types, and who imports whom.

import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { repoDir } from './build'
import { houseFaults, missingOnMap, readHouse, readMap } from './house'

export type Check = { name: string; exitCode: number; output: string }

/**
 * The two tools run side by side as processes of their own; the import check runs in this one,
 * after both have ended.
 */
export async function runChecks({ write = false } = {}): Promise<Check[]> {
  const [linted, typed] = await Promise.all([
    runTool('@biomejs/biome/bin/biome', ['check', ...(write ? ['--write'] : []), '.'], { quiet: true }),
    runTool('typescript/bin/tsc', ['--noEmit'], { quiet: true }),
  ])
  const house = readHouse()
  // One fault from either list is enough to fail the imports, and the output then has a line for
  // each.
  const faults = [...houseFaults(house), ...missingOnMap(house, readMap())]
  return [
    { name: 'Format and lint', ...linted },
    { name: 'Types', ...typed },
    { name: 'Imports', exitCode: faults.length > 0 ? 1 : 0, output: faults.join('\n') },
  ]
}

/** Prints what each check found; answers the names of those that failed. */
export function tellChecks(checks: readonly Check[]): string[] {
  for (const { name, exitCode, output } of checks)
    console.log(exitCode === 0 ? `${name}: fine` : `${name}: FAILED\n${output}`)
  return checks.filter(check => check.exitCode !== 0).map(check => check.name)
}

/** Runs a program of an npm package. */
export function runTool(program: string, args: string[], { quiet }: { quiet: boolean }) {
  const child = spawn(process.execPath, [join(repoDir, 'node_modules', program), ...args], {
    cwd: repoDir,
    stdio: ['ignore', quiet ? 'pipe' : 'inherit', quiet ? 'pipe' : 'inherit'],
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    // With `quiet` both streams land in one text in order of arrival. Without it they are null,
    // and `output` stays empty.
    stream?.on('data', (part: Buffer) => {
      output += part
    })
  }
  return new Promise<{ exitCode: number; output: string }>((resolve, reject) => {
    child.on('error', reject)
    // A program ended by a signal has a null exit code, which counts as 1 so that it can't pass
    // for a success.
    child.on('close', exitCode => resolve({ exitCode: exitCode ?? 1, output }))
  })
}
