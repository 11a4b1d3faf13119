/*
 * Checks how the name, the packaged flag and the environment decide the data folder, the kind of
 * copy and the server address.
 */
import { expect, test } from 'vitest'
import { appKind, serverAddress, userDataDir } from './appKind'

const source = { name: 'Lumaquill', packaged: false }

// The last name has 61 characters, one more than allowed; the empty one and the one with dots and
// a slash fall back too.
test.each([
  { chosen: 'Round 3_b-c', name: 'Round 3_b-c' },
  { chosen: '', name: 'Lumaquill Local' },
  { chosen: '../up', name: 'Lumaquill Local' },
  { chosen: 'x'.repeat(61), name: 'Lumaquill Local' },
])('data folder "$chosen"', ({ chosen, name }) => {
  expect(userDataDir(source, '/data', { LUMAQUILL_USER_DATA: chosen })).toBe(`/data/${name}`)
  expect(userDataDir({ ...source, packaged: true }, '/data', { LUMAQUILL_USER_DATA: chosen })).toBe(
    '/data/Lumaquill',
  )
})

test('which copy runs, and its server', () => {
  expect(appKind(source)).toBe('local')
  expect(appKind({ name: 'Lumaquill Dev', packaged: true })).toBe('dev')
  expect(serverAddress(source, { LUMAQUILL_SERVER: 'http://there:1//' })).toBe('http://there:1')
  // An empty variable counts as unset.
  expect(serverAddress(source, { LUMAQUILL_SERVER: '' })).toBe('http://127.0.0.1:8800')
})
