/*
 * Checks that a script's template literal is also put on `globalThis`, without changing what the
 * script computes.
 */
import { expect, test } from 'vitest'
import { exposeTemplate } from './exposeTemplate'

const own: { __lqTemplate?: unknown } = globalThis as never

test('the effect goes on reading the very object that is exposed', () => {
  // Braces and brackets inside strings, also after an escaped quote, must not count towards the
  // literal's depth.
  const literal = String.raw`{schema:1,a:[{b:"}\"]"},'{',${'`'}[${'`'}],c:{d:2}}`
  const read = new Function(exposeTemplate(`var x=1,t=${literal};return t`))()
  expect(read).toEqual({ schema: 1, a: [{ b: '}"]' }, '{', '['], c: { d: 2 } })
  expect(own.__lqTemplate).toBe(read)
})

test.each(['var t={schema:2,a:1}', 'var t={schema:1,a:1},u={schema:1,b:2}', 'var t={schema:1,a:"'])(
  'left alone: %s',
  script => expect(exposeTemplate(script)).toBe(script),
)
