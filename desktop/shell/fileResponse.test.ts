/*
 * Checks how a file and bytes in memory are answered, whole, in part or not at all. One file of
 * ten digits serves all range cases, so each byte's value equals its position.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { bytesResponse, fileResponse } from './fileResponse'

let dir = ''
beforeAll(() => {
  dir = mkdtempSync(join(tmpdir(), 'lumaquill-'))
  writeFileSync(join(dir, 'ten'), '0123456789')
})
afterAll(() => rmSync(dir, { recursive: true, force: true }))

// `bytes` holds the first and last position, both included, or null where nothing can be sent.
// `bytes=-3` means the last three: 10 - 3 = 7, so 7 to 9.
test.each([
  { range: null, status: 200, bytes: [0, 9], contentRange: undefined },
  { range: 'bytes=2-4', status: 206, bytes: [2, 4], contentRange: 'bytes 2-4/10' },
  { range: 'bytes=7-', status: 206, bytes: [7, 9], contentRange: 'bytes 7-9/10' },
  { range: 'bytes=-3', status: 206, bytes: [7, 9], contentRange: 'bytes 7-9/10' },
  { range: 'bytes=-500', status: 206, bytes: [0, 9], contentRange: 'bytes 0-9/10' },
  { range: 'bytes=5-500', status: 206, bytes: [5, 9], contentRange: 'bytes 5-9/10' },
  { range: 'bytes=10-', status: 416, bytes: null, contentRange: 'bytes */10' },
])('range $range', ({ range, status, bytes, contentRange }) => {
  const answer = fileResponse(join(dir, 'ten'), 'video/mp4', { range })
  expect(answer.status).toBe(status)
  expect(answer.headers['content-range']).toBe(contentRange)
  // For a file the body only names the part to read, not its content.
  expect(answer.body).toEqual(bytes ? { file: join(dir, 'ten'), start: bytes[0], end: bytes[1] } : '')
  const inMemory = bytesResponse(Buffer.from('0123456789'), 'video/mp4', { range })
  // `slice` leaves out its end, hence the 1 added: 2 to 4 gives `234`.
  expect(inMemory.body.toString()).toBe(bytes ? '0123456789'.slice(bytes[0], bytes[1]! + 1) : '')
})

test('a missing file and a folder are not found', () => {
  expect(fileResponse(join(dir, 'none'), 'video/mp4', { range: null }).status).toBe(404)
  expect(fileResponse(dir, 'video/mp4', { range: null }).status).toBe(404)
})
