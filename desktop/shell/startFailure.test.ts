/*
 * Checks the text chosen for a start error by its `code` and the first language alone: `['de',
 * 'zh-CN']` gives English.
 */
import { expect, test } from 'vitest'
import { startFailureText } from './startFailure'

test.each([
  {
    code: 'ENOSPC',
    languages: ['de', 'zh-CN'],
    says: /^Lumaquill can't open: the disk is full\. Make some room/,
  },
  { code: 'ENOSPC', languages: ['zh-Hans'], says: /^Lumaquill 打不开：磁盘满了/ },
  { code: 'EROFS', languages: [], says: /can't be written to/ },
  { languages: ['en'], says: /\(no browser\)$/ },
])('$code in $languages', ({ code, languages, says }) => {
  // The last row has no `code`, so it reaches the default text.
  const error = Object.assign(new Error('no browser'), { code })
  expect(startFailureText('Lumaquill', error, languages)).toMatch(says)
})
