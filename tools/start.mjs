/*
 * Hands the arguments to launch.ts once setup has registered tsx.
 */
import { setUp } from './setup.mjs'

await setUp()
const { launch } = await import('./launch.ts')
try {
  process.exitCode = await launch(process.argv.slice(2))
} catch (error) {
  console.error(error.message)
  process.exitCode = 1
}
