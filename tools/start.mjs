import { setUp } from './setup.mjs'

await setUp()
const { launch } = await import('./launch.ts')
process.exitCode = await launch(process.argv.slice(2))
