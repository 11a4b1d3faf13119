/*
 * Bundles a program that starts itself again without a screen, interrupts it as a terminal would,
 * and checks that the second process's exit code comes out of the first.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { expect, test } from 'vitest'
import { SYSTEM } from '../../shared/node/platform'
import { repoDir } from '../../tools/build'

// The second process says so and lives until it is interrupted.
const PROGRAM = `
import { existsSync, writeFileSync } from 'node:fs'
import { startAgain } from ${JSON.stringify(join(repoDir, 'desktop/shell/startAgain.ts'))}
const mark = process.argv[2]
if (existsSync(mark)) {
  process.on('SIGINT', () => process.exit(7))
  setInterval(() => {}, 1000)
  console.log('again')
} else {
  writeFileSync(mark, '')
  process.on('SIGINT', () => {})
  startAgain({ hasScreen: false })
  process.exit()
}`

test.skipIf(SYSTEM === 'windows')(
  'without a screen, Ctrl+C ends the application that started itself again',
  async () => {
    const dir = mkdtempSync(join(tmpdir(), 'again-'))
    const outfile = join(dir, 'main.mjs')
    writeFileSync(join(dir, 'main.ts'), PROGRAM)
    buildSync({ entryPoints: [join(dir, 'main.ts')], outfile, bundle: true, platform: 'node', format: 'esm' })
    // `detached` makes the child lead a process group of its own, so the negative pid below
    // reaches both processes but not the test runner.
    const first = spawn(process.execPath, [outfile, join(dir, 'mark')], { detached: true, stdio: 'pipe' })
    const ended = once(first, 'exit')
    // Only the second process prints, and only after setting its SIGINT handler, so the signal
    // cannot come too early.
    await once(first.stdout, 'data')
    process.kill(-first.pid!, 'SIGINT') // as a terminal does it
    // The first process ignores SIGINT and passes on the 7.
    expect(await ended).toEqual([7, null])
    rmSync(dir, { recursive: true })
  },
)
