/*
 * Finds the application bundle that is running and exchanges it for a newer one. The path of the
 * program leads to the bundle, and the system's signing tool tells which team signed it. A
 * replacement is first compared with the running copy's team and verified, then swapped in by a
 * script, and only then is its folder removed.
 */
import { readdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { runMacScript, runProgram } from './runProgram'
import type { Copies } from './system'

const CODESIGN = '/usr/bin/codesign'
const DESCRIBED_MS = 10_000

export const macCopies: Copies = {
  home: () => bundleOf(process.execPath),
  isSigned: async home => (await teamOf(home)) !== null,
  // Beside the bundle, not inside it, since the exchange replaces the whole bundle.
  nextHome: home => join(dirname(home), '.Lumaquill next'),

  async replace(home, nextHome) {
    const name = readdirSync(nextHome).find(entry => entry.endsWith('.app'))
    if (!name) throw new Error('The new version holds no application')
    const next = join(nextHome, name)
    // Asked of the copy in place, because that one decides what its successor has to show.
    const team = await teamOf(home)
    // A copy that a developer built on this Mac has no such signature, and its successor needs none.
    if (team !== null && !((await teamOf(next)) === team && (await isIntact(next))))
      throw new Error('The new version is not signed by the maker of this one')
    // Everything above only reads, so a refused version leaves the old one untouched.
    const { code, complaint } = await runMacScript(REPLACE, home, next)
    if (code !== 0) throw new Error(`The new version could not be put in place: ${complaint.trim()}`)
    rmSync(nextHome, { recursive: true, force: true })
  },
}

/**
 * "/Applications/X.app/Contents/MacOS/X" gives "/Applications/X.app"; a program outside a bundle
 * gives null.
 */
export const bundleOf = (program: string) => /^(.+\.app)\/Contents\/MacOS\/[^/]+$/.exec(program)?.[1] ?? null

/** The maker's team, when a bundle is signed for being given to others. */
async function teamOf(bundle: string): Promise<string | null> {
  // The tool writes its description to the error stream, so the complaint is what gets parsed even
  // when it succeeds.
  const { code, complaint } = await runProgram(CODESIGN, ['-dv', '--verbose=2', bundle], {
    timeoutMs: DESCRIBED_MS,
  })
  return code === 0 ? signedTeam(complaint) : null
}

/**
 * Gives the whole team line, not just the identifier, which is enough for comparing two bundles. A
 * team line alone does not count: without the Developer ID authority the result is null.
 */
export function signedTeam(description: string): string | null {
  const lines = description.split('\n').map(line => line.trim())
  if (!lines.some(line => line.startsWith('Authority=Developer ID Application:'))) return null
  return lines.find(line => line.startsWith('TeamIdentifier=')) ?? ''
}

/**
 * Describing a signature does not check the files against it; this does, including the code nested
 * in the bundle.
 */
const isIntact = async (bundle: string) =>
  (await runProgram(CODESIGN, ['--verify', '--deep', '--strict', bundle])).code === 0

// The one call that exchanges two folders in a single step.
const REPLACE = `ObjC.import('Foundation')
function run([home, next]) {
  const error = Ref()
  const url = path => $.NSURL.fileURLWithPath(path)
  if (!$.NSFileManager.defaultManager.replaceItemAtURLWithItemAtURLBackupItemNameOptionsResultingItemURLError(
    url(home), url(next), $(), 0, null, error))
    throw new Error(ObjC.unwrap(error[0].localizedDescription))
}`
