/*
 * Runs the tests once setup has registered tsx for runTests.ts.
 */
import { setUp } from './setup.mjs'

await setUp({ forTests: true })
const { runTests } = await import('./runTests.ts')
process.exitCode = await runTests(process.argv.slice(2))
