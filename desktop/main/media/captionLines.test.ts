/*
 * Checks how timed words become caption lines, and how raw tokens and pieces become those words.
 * Most cases are written as plain text, which spoken() gives even times, so a line's end depends
 * on the words, their marks and the pauses put in. The later tests set times by hand where a gap
 * or a length is what counts.
 */
import { expect, test } from 'vitest'
import { languageOf, linesOf, pauseIn, type Word, wordsFromPieces, wordsFromTokens } from './captionLines'

/** Words of 0.2 s, one right after the other; "|" is a pause of one second. */
function spoken(text: string): Word[] {
  let at = 0
  return text.split(' ').flatMap(w => {
    if (w === '|') {
      at += 1
      return []
    }
    at += 0.2
    return [{ w, s: at - 0.2, e: at }]
  })
}
const english = (text: string) => linesOf(spoken(text), 'en').map(line => line.text)
/**
 * Each character becomes a word of its own, so the line breaks have to find the real words.
 */
const chinese = (text: string) => linesOf(spoken(text.split('').join(' ')), 'zh').map(line => line.text)

test.each([
  { why: 'twelve words fit', text: 'one1 two2 three3 four4 go go go go go go go go' },
  { why: 'the left middle wins', text: 'go go go go go go / run run run run run run run' },
  { why: 'a comma pulls the break', text: 'go go go go go, / run run run run run run run run' },
  {
    why: '"the" goes with its noun',
    text: 'go go go go go go the / run run run run run run'.replace('the /', '/ the'),
  },
  {
    why: 'a name stays together',
    text: 'go go go go go go Ada / run run run run run run'.replace('Ada /', '/ Ada'),
  },
  { why: 'a number stays with its noun', text: 'go go go go go 50 run / run run run run run run' },
  { why: 'sentences and pauses end lines', text: 'Yes. / Go on | / then stop, now' },
])('English: $why', ({ text }) => {
  // The slash marks an expected break and is taken out of the input. The bar stays in the input as
  // a pause and is taken out of the expected lines.
  expect(english(text.replaceAll(' /', ''))).toEqual(text.replace(' |', '').split(' / '))
})

test('only a gap above 0.6 s is a pause, and a shorter one where nobody writes marks', () => {
  const pair = (gap: number, w = 'a') => [
    { w, s: 0, e: 1.1 },
    { w: 'b', s: 1.1 + gap, e: 3 },
  ]
  expect([0.6, 0.61].map(gap => linesOf(pair(gap), 'en').length)).toEqual([1, 2])
  // The same gap of 0.5 s splits words without marks, but not those where a comma shows that marks
  // are written.
  const breath = [pair(0.5), pair(0.5, 'a,')].map(words => linesOf(words, 'en', pauseIn(words)).length)
  expect(breath).toEqual([2, 1])
})

test('Chinese lines end at clauses of eight characters and never inside a word', () => {
  // The first clause has only two characters, so the line goes on to the next comma, where it has
  // nine.
  expect(chinese('你好，今天我们来做饭，先洗菜')).toEqual(['你好，今天我们来做饭，', '先洗菜'])
  expect(chinese('我们今天去北京大学参加国际会议讨论未来发展方向')).toEqual([
    '我们今天去北京大学参加',
    '国际会议讨论未来发展方向',
  ])
  expect(chinese('今天下午我们看到的蓝色的天空下面有一只小鸟')).toEqual([
    '今天下午我们看到的蓝色的天空',
    '下面有一只小鸟',
  ])
  // A single word of twenty characters stays whole, and the next word begins a second line.
  expect(linesOf([{ w: '长'.repeat(20), s: 0, e: 1 }, ...spoken('好')], 'zh')).toHaveLength(2)
})

test('lines are numbered through and carry the times of their words', () => {
  const lines = linesOf(spoken('One. Two. Three.'), 'en')
  expect(lines.map(line => line.id)).toEqual(['L01', 'L02', 'L03'])
  expect(lines[1]).toMatchObject({ start: 0.2, end: 0.4, words: [{ w: 'Two.' }] })
  expect(linesOf([], 'en')).toEqual([])
  expect(linesOf([{ w: ' ', s: 0, e: 1 }], 'zh')).toEqual([])
})

test('an hour without a pause is cut in a moment', () => {
  for (const language of ['en', 'zh'] as const) {
    // Each word starts just as the last one ends, so no pause ever helps to divide the work.
    const words = Array.from({ length: 100_000 }, (_, at) => ({ w: '发展方向'[at % 4]!, s: at, e: at + 1 }))
    expect(linesOf(words, language).length).toBeGreaterThan(2000)
  }
})

test('one kana among English words makes the language Chinese', () => {
  expect(['hello', 'hello ね', '한', ''].map(languageOf)).toEqual(['en', 'zh', 'zh', 'en'])
})

test('tokens are joined to words that have a length', () => {
  // "ing" has no space before it and joins "talk". It starts at 0.5 and lasts no time, so the word
  // gets 0.08 s after that, and the offset of 10 makes its end 10.58.
  expect(wordsFromTokens(['talk', 'ing', ' ', ' now'], [0, 0.5, 0.7, 1], [0.5, 0, 0.1, 0], 10)).toEqual([
    { w: 'talking', s: 10, e: 10.58 },
    { w: 'now', s: 11, e: 11.08 },
  ])
  // A mark with no word before it stands alone, while "!" joins "Hi" although a space came
  // between.
  const pieces = [
    { w: ',', s: 0, e: 0 },
    { w: ' Hi ', s: 1, e: 2 },
    { w: '!', s: 2, e: 2.1 },
  ]
  expect(wordsFromPieces(pieces)).toEqual([
    { w: ',', s: 0, e: 0.08 },
    { w: 'Hi!', s: 1, e: 2.1 },
  ])
})
