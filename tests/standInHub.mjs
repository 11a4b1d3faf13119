// Takes the place of the script in the developers' workspace: the same commands, as far as the application calls them.

import { appendFileSync, cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'

const [command, name, ...args] = process.argv.slice(2)
const optionOf = option => args[args.indexOf(option) + 1]
const project = `files/reelyard/sceneforge/${name}`
appendFileSync('commands.jsonl', `${JSON.stringify([command, name, ...args])}\n`)

if (command === 'new') {
  cpSync('scaffold', project, { recursive: true })
  writeFileSync(`${project}/template.json`, '{"parts": {}, "effects": []}')
}
if (command === 'brief') {
  mkdirSync(optionOf('--out'), { recursive: true })
  writeFileSync(
    `${optionOf('--out')}/资料.json`,
    JSON.stringify({ text: `Measured: ${optionOf('--title')}`, images: ['nowhere.png'] }),
  )
}
if (command === 'check' && existsSync('complaint')) {
  console.log(readFileSync('complaint', 'utf8'))
  rmSync('complaint')
  process.exit(1)
}
