/*
 * Runs `startWorker` against real processes. Before the tests, a small echo worker and an empty
 * one are built into a temporary folder, which is removed at the end. The echo worker answers
 * messages, exits on request, or starts a long-running program whose pid it sends back.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { buildDir, repoDir } from '../../tools/build'
import { startWorker } from './startWorker'

let dir = ''
beforeAll(async () => {
  mkdirSync(buildDir, { recursive: true })
  dir = mkdtempSync(join(buildDir, 'test-worker-')) // packages are found from there
  // Makes Node load the built .js files as ES modules, the format esbuild is told to write.
  writeFileSync(join(dir, 'package.json'), '{"type":"module"}')
  await build({
    stdin: {
      // Programs are started in the way of the core.
      contents: `import { start } from './desktop/main/media/ffmpeg'
     process.on('message', message => {
       if (message === 'end') process.exit(7)
       if (message === 'start') process.send(start('sleep', ['600'], {}).child.pid)
       else process.send({ ...message, bytes: message.bytes.map(byte => byte + 1) })
     })`,
      resolveDir: repoDir,
    },
    outfile: join(dir, 'echo.js'),
    bundle: true,
    platform: 'node',
    format: 'esm',
    logLevel: 'error',
  })
  // An empty entry must end by itself with code 0, which it could not if something loaded ahead of
  // it kept the process alive.
  writeFileSync(join(dir, 'short.js'), '')
})
afterAll(() => rmSync(dir, { recursive: true, force: true }))

const open = (entry: string) => {
  const worker = startWorker(dir, { name: 'Test worker', entry })
  return {
    ...worker,
    // Resolves with the first message after the call, so the tests call it before they send.
    answer: () => new Promise<unknown>(resolve => worker.onMessage(resolve)),
    exit: new Promise<number | null>(resolve => worker.onExit(resolve)),
  }
}

test('bytes stay bytes, and the exit code arrives', async () => {
  const worker = open('echo')
  const answer = worker.answer()
  worker.send({ name: 'a', bytes: new Uint8Array([1, 2]) })
  expect(await answer).toEqual({ name: 'a', bytes: new Uint8Array([2, 3]) })
  worker.send('end')
  expect(await worker.exit).toBe(7)
  expect(await open('short').exit).toBe(0)
})

test('a killed worker takes along what it started', async () => {
  const worker = open('echo')
  const answer = worker.answer()
  worker.send('start')
  const pid = (await answer) as number
  worker.kill()
  expect(await worker.exit).toBeNull()
  // Gone, or dead and waiting for its parent.
  const state = () => spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout
  // Polled, because the program may still show up briefly after the worker's exit. `ps` prints a
  // state beginning with Z for a dead process not yet collected, and nothing for one that is gone.
  await vi.waitFor(() => expect(state()).toMatch(/^(Z|$)/))
})
