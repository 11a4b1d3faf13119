/*
 * Runs the repository's checks and exits with 1 when any fails.
 */
import { setUp } from './setup.mjs'

await setUp()
const { runChecks, tellChecks } = await import('./checks.ts')
const failed = tellChecks(await runChecks({ write: process.argv.includes('--write') }))
process.exitCode = failed.length > 0 ? 1 : 0
