// `npm test`: format and lint, types, then the tests. What is wrong is always shown whole; the summary comes last.

import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '../shared/narrow'
import { buildAll, buildDir, repoDir } from './build'

export async function runTests(args: string[]): Promise<number> {
  const startedMs = Date.now()
  const [linted, typed] = await Promise.all([
    run('@biomejs/biome/bin/biome', ['check', '.'], { quiet: true }),
    run('typescript/bin/tsc', ['--noEmit'], { quiet: true }),
  ])
  // Once, before several roads ask for it at the same time.
  const built = await buildAll().then(
    () => ({ exitCode: 0, output: '' }),
    (error: unknown) => ({ exitCode: 1, output: messageOf(error) }),
  )
  const checks = [
    { name: 'Format and lint', ...linted },
    { name: 'Types', ...typed },
    { name: 'Build', ...built },
  ]
  for (const { name, exitCode, output } of checks)
    console.log(exitCode === 0 ? `${name}: fine` : `${name}: FAILED\n${output}`)

  const resultFile = join(buildDir, 'tests.json')
  const tests = await run(
    'vitest/vitest.mjs',
    ['run', '--reporter=default', '--reporter=json', `--outputFile.json=${resultFile}`, ...args],
    { quiet: false },
  )
  const failedChecks = checks.filter(check => check.exitCode !== 0).map(check => check.name)
  const { numPassedTests, numFailedTests, testResults } = JSON.parse(
    readFileSync(resultFile, 'utf8'),
  ) as Results
  // A file that could not even be loaded has no tests to fail.
  const broken = testResults.filter(file => file.status === 'failed' && file.assertionResults.length === 0)
  if (failedChecks.length > 0) console.log(`Failed before the tests: ${failedChecks.join(', ')}`)
  console.log(`${Math.round((Date.now() - startedMs) / 1000)} s in all`)
  console.log(`${numPassedTests} passed, ${numFailedTests + broken.length} failed`)
  return tests.exitCode || (failedChecks.length > 0 ? 1 : 0)
}

type Results = {
  numPassedTests: number
  numFailedTests: number
  testResults: { status: string; assertionResults: unknown[] }[]
}

function run(program: string, args: string[], { quiet }: { quiet: boolean }) {
  const child = spawn(process.execPath, [join(repoDir, 'node_modules', program), ...args], {
    cwd: repoDir,
    stdio: ['ignore', quiet ? 'pipe' : 'inherit', quiet ? 'pipe' : 'inherit'],
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream?.on('data', (part: Buffer) => {
      output += part
    })
  }
  return new Promise<{ exitCode: number; output: string }>((resolve, reject) => {
    child.on('error', reject)
    child.on('close', exitCode => resolve({ exitCode: exitCode ?? 1, output }))
  })
}
