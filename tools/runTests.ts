// `npm test`: the checks, then the tests. What is wrong is always shown whole; the summary comes last.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '../shared/narrow'
import { buildAll, buildDir } from './build'
import { runChecks, runTool, tellChecks } from './checks'

export async function runTests(args: string[]): Promise<number> {
  const startedMs = Date.now()
  const checked = await runChecks()
  // Once, before several roads ask for it at the same time.
  const built = await buildAll().then(
    () => ({ exitCode: 0, output: '' }),
    (error: unknown) => ({ exitCode: 1, output: messageOf(error) }),
  )
  const failedChecks = tellChecks([...checked, { name: 'Build', ...built }])

  const resultFile = join(buildDir, 'tests.json')
  const tests = await runTool(
    'vitest/vitest.mjs',
    ['run', '--reporter=default', '--reporter=json', `--outputFile.json=${resultFile}`, ...args],
    { quiet: false },
  )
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
