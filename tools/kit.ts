// Runs one command of the measuring kit and prints its answer:
//   npx tsx tools/kit.ts fit '{"dir": "…", "video": "…", "cue": "title_1", "frames": [], "out": "/tmp/fit"}'

import { COMMANDS, type KitCommands } from '../desktop/main/kit/commands'
import { buildAll, withTextReader } from './build'
import { openKit } from './openKit'

const [command = '', args = ''] = process.argv.slice(2)
if (!Object.hasOwn(COMMANDS, command) || !args) {
  console.error(`Usage: npx tsx tools/kit.ts ${Object.keys(COMMANDS).join('|')} '<what it takes, as JSON>'`)
  process.exit(2)
}
await buildAll()
process.env = { ...withTextReader, ...process.env }
const { kit, close } = await openKit()
try {
  console.dir(await kit(command as keyof KitCommands, JSON.parse(args) as never), { depth: 8 })
} finally {
  await close()
}
