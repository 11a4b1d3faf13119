// Tries the whole road of an update on this computer, with the development server as the maker's:
//   npx tsx tools/release.ts install <folder>   an installed copy; start it with <folder>/lumaquill
//   npx tsx tools/release.ts offer <version>    offers it what stands in this repository, as a newer release

import { join, resolve } from 'node:path'
import packageFile from '../package.json' with { type: 'json' }
import { repoDir } from './build'
import { installCopy, startCommand } from './installCopy'
import { offerRelease, releaseKeys } from './offerRelease'

const [command, argument] = process.argv.slice(2)
const keys = releaseKeys(join(repoDir, '.run/release-keys.json'))
if (command === 'install' && argument) {
  const { version } = packageFile
  await installCopy(resolve(argument), { name: 'Lumaquill', version, releaseKey: keys.publicKey })
  console.log(startCommand(resolve(argument)))
} else if (command === 'offer' && argument) {
  await offerRelease(join(repoDir, '.run/server/releases'), argument, keys)
  console.log(`The development server offers ${argument}.`)
} else {
  console.error('Usage: npx tsx tools/release.ts install <folder> | offer <version>')
  process.exitCode = 2
}
