import { afterEach, expect, test, vi } from 'vitest'
import { startProgram } from './startProgram'

afterEach(() => {
  vi.useRealTimers()
})

function start(command: string, args: string[], signal?: AbortSignal) {
  const lines: string[] = []
  const ended = new Promise(resolve => {
    startProgram(
      { command, args, cwd: '/', env: process.env, signal },
      { line: line => lines.push(line), complaint: () => {}, end: resolve },
    )
  })
  return { lines, ended }
}

test('a program that will not end is ended, with what it started', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const stop = new AbortController()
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
