// The last step of `tools/selfBuild.mjs`, in the checkout of the commit that is built.

import packageFile from '../package.json' with { type: 'json' }
import { installCopy } from './installCopy'

const [folder, repo, head] = process.argv.slice(2) as [string, string, string]
const { version } = packageFile
await installCopy(folder, { name: 'Lumaquill Dev', version }, { repo, head, version })
