/*
 * Checks the words for colours at the borders between them, and when a token is reused or added.
 */
import { expect, test } from 'vitest'
import { addColor, colorName, colorReference } from './colorTokens'

test.each([
  ['#FFFFFF', 'white', '白'],
  ['#141414', 'ink', '近黑'],
  ['#808080', 'light-gray', '浅灰'],
  ['#7F7F7F', 'dark-gray', '深灰'],
  ['#800000', 'dark-red', '深红'],
  ['#FF99CC', 'light-pink', '浅粉'],
  ['#00FFFF', 'teal', '青绿'],
  ['#FF0011', 'red', '红'], // from the far end of the hues
])('%s is %s', (hex, key, zh) => expect(colorName(hex)).toEqual([key, zh]))

test('a colour gets a key of its own, and near ones share it', () => {
  const tokens = { 'color-red': { name: 'Red', value: '#E01010' }, title: { value: 'Inter' } }
  // The plain key is taken, so counting starts at 2, whatever the language of the names.
  expect(addColor(tokens, '#FF2020', 'en')).toBe('color-red-2')
  expect(addColor(tokens, '#D00000', 'zh')).toBe('color-red-3')
  expect(tokens).toMatchObject({
    'color-red-2': { name: 'Red 2', value: '#FF2020' },
    'color-red-3': { name: '红 3' },
  })
  // This differs from #FF2020 by only 1, 4 and 2 in its channels, so that token is reused. No
  // token is near the blue, which is added.
  expect(colorReference(tokens, '#FE2422', 'en')).toBe('$color-red-2')
  expect(colorReference(tokens, '#2030A0', 'en')).toBe('$color-blue')
})
