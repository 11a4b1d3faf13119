import { expect, test } from 'vitest'
import { pathTo } from './pathTo'

test('every part is encoded in its place; the rest is the query', () => {
  expect(pathTo('/api/projects/:id/scan/:index', { id: 'a/b?c', index: 0 })).toBe(
    '/api/projects/a%2Fb%3Fc/scan/0',
  )
  expect(pathTo('/api/runs/:run', { run: 'a_1', after: 0 })).toBe('/api/runs/a_1?after=0')
  expect(pathTo('/api/:about/:id/chat', { about: 'packs', id: 'x', session: undefined })).toBe(
    '/api/packs/x/chat',
  )
  // An empty list tells the server that there is nothing; none would tell it nothing.
  expect(pathTo('/api/local-ai/next', { have: '' })).toBe('/api/local-ai/next?have=')
  expect(pathTo('/api/agent/next', { platform: 'linux', have: 't_1,t&2' })).toBe(
    '/api/agent/next?platform=linux&have=t_1,t%262',
  )
})
