/*
 * Runs words, AI descriptions and cue lists through the vocabulary and compares what would be
 * stored or shown. The fixtures mix known words, unknown ones and values of the wrong type, since
 * the input is untyped.
 */
import { expect, test } from 'vitest'
import {
  ALL,
  canonical,
  FORMS,
  holdsOf,
  keywordsFrom,
  narrowKeywords,
  standardIn,
  standardOf,
} from './vocabulary'

test('no two words share a form', () => {
  // 22 uses, 9 moods and 17 looks. A form used twice would overwrite its map entry and lower the
  // 118; a new word changes both numbers.
  expect([ALL.length, FORMS.size]).toEqual([48, 118])
})

test('a word is known in every form', () => {
  expect(narrowKeywords([' word highlight ', '逐词高亮', 'Karaoke', '', 7, '新词 '])).toEqual([
    '逐词高亮',
    '新词',
  ])
  expect(canonical('TikTok风')).toBe('抖音风')
  expect(standardOf(['促销', 'foo', 'e-commerce'])).toEqual(['促销'])
  expect([standardIn('en', '弹跳'), standardIn('en', 'foo')]).toEqual(['bounce', null])
})

test('keywords and shown words of a description', () => {
  const answer = {
    tags: ['title', 'x'],
    tagsEn: ['Title', 'X word'],
    names: { zh: '标题', en: 'Title' },
    kind: 'flower',
  }
  // The Chinese name with its suffix equals the effect's own name, so zh stays empty.
  expect(keywordsFrom('标题 2', answer, ' 2')).toEqual({
    keywords: ['标题', 'x'],
    kind: 'flower',
    i18n: { zh: {}, en: { '标题 2': 'Title 2', 标题: 'title', x: 'X word' } },
  })
  // English words that do not pair with the tags say nothing about any of them.
  expect(keywordsFrom('a', { ...answer, tagsEn: ['X word'], names: null })?.i18n.en).toEqual({
    标题: 'title',
  })
  // A blank tag leaves no keyword, and without keywords there is no description.
  expect(keywordsFrom('a', { tags: [' '] })).toBeNull()
})

test.each([
  { cues: undefined, holds: [] },
  { cues: [{}], holds: ['没有文字位'] },
  {
    cues: [{ lines: ['你好世界', { text: '再见' }], name: '' }, { lines: ['hello big world'] }],
    holds: ['1–2 行字', '每行约 4 字', '每行约 3 词', '人名'],
  },
  { cues: [{ words: [] }, { text: '', title: '' }], holds: ['整句', '标题字'] },
  { cues: [{ counter: {}, ring: 'a', lines: [''] }], holds: ['1 行字', '圆环文字', '滚动数字'] },
])('cues hold $holds', ({ cues, holds }) => expect(holdsOf(cues)).toEqual(holds))
