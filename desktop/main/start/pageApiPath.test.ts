/*
 * Puts single addresses through pageApiPath against one server: each row holds what the page asks
 * and the path that comes back, or null for a refusal. Double slashes are refused in the path but
 * kept in the query, and a fragment is dropped.
 */
import { expect, test } from 'vitest'
import { pageApiPath } from './pageApiPath'

test.each([
  { path: '/api/me', allowed: '/api/me' },
  { path: '/api/x/../projects?a=1&b=//#part', allowed: '/api/projects?a=1&b=//' },
  { path: '/api/records/7', allowed: '/api/records/7' },
  { path: '/api/records', allowed: null },
  { path: '/api/x/../admin/users', allowed: null },
  { path: '/api/%2e%2e/api/admin', allowed: null },
  { path: '/api/%61dmin', allowed: null },
  { path: '/api/x%2f..%2fadmin', allowed: null },
  { path: '/api/../desktop', allowed: null },
  { path: '/api//admin', allowed: null },
  { path: '/api/auth/desktop/exchange', allowed: null },
  { path: 'http://elsewhere.example/api/me', allowed: null },
  { path: ['/api/me'], allowed: null },
])('$path', ({ path, allowed }) => {
  expect(pageApiPath(path, 'http://127.0.0.1:8800')).toBe(allowed)
})
