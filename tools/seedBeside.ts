import { spawn } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { repoDir, stampOf } from './build'

/**
 * Fills the collection of our own server while the application starts. Answers how to stop that; the next start
 * goes on where it ended.
 */
export function seedBeside(server: string, dataDir: string): () => void {
  const stampFile = join(dataDir, 'sample-effects.stamp')
  const stamp = stampOf({ sources: ['devserver/effects', 'film', 'in-page', 'shared'] })
  if (textOf(stampFile) === stamp) return () => {}
  const program = join(repoDir, 'tools/seedEffects.ts')
  const seeding = spawn(process.execPath, ['--import', 'tsx', program, server], {
    cwd: repoDir,
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  seeding.on('exit', code => {
    if (code === 0) writeFileSync(stampFile, stamp)
  })
  return () => void seeding.kill()
}

function textOf(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return null
  }
}
