// Where the server offers new versions, and how their files are called.

import { pathTo } from './server/pathTo'

export type Release = {
  version: string
  /** The kind of computer it runs on: "linux-x64". */
  system: string
  /** Its archive, beside the feed. */
  file: string
  sizeBytes: number
  sha256: string
}
/** What a feed holds: the release as one text, and the maker's signature of exactly that text. */
export type Feed = { release: string; signature: string }

type Computer = { platform: string; arch: string }

export const releaseSystem = ({ platform, arch }: Computer) => `${platform}-${arch}`
export const feedName = (computer: Computer) => `${releaseSystem(computer)}.json`
export const releasePath = (file: string) => pathTo('/releases/:file', { file })

/** What a member installs by hand. */
export function installerName(version: string, computer: Computer): string {
  switch (computer.platform) {
    case 'win32':
      return `Lumaquill-${version}-x64-setup.exe`
    case 'darwin':
      return `Lumaquill-${version}-arm64.dmg`
    default:
      return archiveName(version, computer)
  }
}
export const archiveName = (version: string, computer: Computer) =>
  `Lumaquill-${version}-${releaseSystem(computer)}.tar.gz`
