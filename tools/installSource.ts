// The last step of `tools/selfBuild.mjs`, in the checkout of the commit that is built.

import packageFile from '../package.json' with { type: 'json' }
import { messageOf } from '../shared/narrow'
import { installCopy, startCommand } from './installCopy'

const [folder, repo, head] = process.argv.slice(2) as [string, string, string]
const { version } = packageFile
try {
  await installCopy(folder, { name: 'Lumaquill Dev', version }, { repo, head, version })
  console.log(startCommand(folder))
} catch (error) {
  console.error(messageOf(error))
  process.exitCode = 1
}
