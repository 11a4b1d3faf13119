/*
 * Runs real child programs through startProgram and checks how the end of each is told. The helper
 * gathers the lines and turns the end callback into a promise, which a test awaits once it has
 * moved the clock past the wait of 5000 ms. Only setTimeout and clearTimeout are faked, so output,
 * exits and setImmediate still come in real time.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { type Program, startProgram } from './startProgram'

afterEach(() => {
  vi.useRealTimers()
})

function start(command: string, args: string[], signal?: AbortSignal) {
  const lines: string[] = []
  // The promise's executor runs at once, so this is set before start returns.
  let program!: Program
  const ended = new Promise(resolve => {
    program = startProgram(
      { command, args, cwd: '/', env: process.env, signal },
      { line: line => lines.push(line), complaint: () => {}, end: resolve },
    )
  })
  return { program, lines, ended }
}

test('a program that will not end is ended, with what it started', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const stop = new AbortController()
  // The shell ignores SIGTERM, so only the end of its whole group stops it, and a signal leaves no
  // exit code.
  const { lines, ended } = start('sh', ['-c', 'trap "" TERM; echo on; sleep 60; sleep 60'], stop.signal)
  await vi.waitFor(() => expect(lines).toEqual(['on']))
  stop.abort()
  await vi.advanceTimersByTimeAsync(5000)
  expect(await ended).toEqual({ code: null, error: '' })
})

test('what ends without a last line break is heard whole, and what cannot begin says so', async () => {
  const { lines, ended } = start('printf', ['a\nb'])
  expect([await ended, lines]).toEqual([{ code: 0, error: '' }, ['a', 'b']])
  expect(await start('/nowhere', []).ended).toMatchObject({ error: expect.stringContaining('ENOENT') })
})

test('a program has ended though one that it left behind, in a group of its own, holds its output open', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const script = `
    const options = { detached: true, stdio: 'inherit' }
    const left = require('node:child_process').spawn('sleep', ['600'], options)
    left.unref()
    console.log(left.pid)`
  const { program, lines, ended } = start(process.execPath, ['-e', script])
  // Once the exit is seen, the faked timer is set and can be moved.
  await vi.waitFor(() => expect([lines.length, program.isRunning()]).toEqual([1, false]))
  await vi.advanceTimersByTimeAsync(5000)
  expect(await ended).toEqual({ code: 0, error: '' })
  process.kill(Number(lines[0]))
})
