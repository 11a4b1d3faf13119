import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { repoDir } from './build'

const dir = mkdtempSync(join(tmpdir(), 'programs-'))
afterAll(() => rmSync(dir, { recursive: true }))

test.each([
  { encoder: 'libopenh264', said: /without libx264[\s\S]*(install|swap)/ },
  { encoder: 'libx264', said: /^(?![\s\S]*libx264)/ },
])('what the set-up says of an ffmpeg with $encoder', ({ encoder, said }) => {
  writeFileSync(join(dir, 'ffmpeg'), `#!/bin/sh\necho ' V....D ${encoder}  H.264'\n`, { mode: 0o755 })
  // The folder comes first, so its ffmpeg is found before an installed one; everything else still
  // comes from the usual PATH.
  const env = { ...process.env, PATH: `${dir}${delimiter}${process.env.PATH}` }
  const setUp = spawnSync(process.execPath, [join(repoDir, 'tools/setup.mjs')], { env, encoding: 'utf8' })
  expect([setUp.status, setUp.stderr]).toEqual([0, expect.stringMatching(said)])
})
