/*
 * Checks the guide parser on the two real guide texts and on a small made-up one. The real texts
 * are parsed, reduced to lines with links and flattened into targets, so that their keys and links
 * can be compared across languages. The made-up text pins the whole parsed tree.
 */
import { expect, test } from 'vitest'
import sample from '../../../../howto/Pic/elements.json'
import en from '../../../../howto/Pic/guide.en.md?raw'
import zh from '../../../../howto/Pic/guide.zh.md?raw'
import { parseGuide, stepsOf, targetsOf } from './guideText'

const targetsIn = (markdown: string) => stepsOf(parseGuide(markdown)).flatMap(targetsOf)

test('both languages lead to the same controls, and to elements that are in the picture', () => {
  const [english, chinese] = [en, zh].map(targetsIn)
  // n is a title in the text's own language, so it alone is left out.
  const unnamed = (targets = english!) => targets.map(({ key, link: { n: _, ...link } }) => ({ key, link }))
  expect(english).toHaveLength(13)
  expect(unnamed(chinese)).toEqual(unnamed())
  for (const [lang, targets] of [
    ['en', english!],
    ['zh', chinese!],
  ] as const) {
    const titles = sample.elements.map(({ title }) => title[lang])
    for (const { link } of targets) if (link.n) expect(titles).toContain(link.n)
  }
})

test('a guide is read as its writer sees it', () => {
  // "Lost" stands before any section and is dropped, a||b loses its empty part, and wait=soon is
  // no number, so no waitMs appears.
  const guide = parseGuide(
    'Lost\n# T\n\n## A\nOne\r\nTwo\n\n1. Press [it](tw:point?ui=a||b&n=x+y&wait=soon) or [that](https://a.example)\nAnd so on\n### C',
  )
  expect(guide).toEqual({
    title: 'T',
    sections: [
      {
        title: 'A',
        help: 'One\nTwo',
        lines: [
          {
            line: 8,
            pieces: [
              { text: 'Press ' },
              { text: 'it', link: { ui: ['a', 'b'], n: 'x y' } },
              { text: ' or ' },
              { text: 'that' },
            ],
          },
          { line: 9, pieces: [{ text: 'And so on' }] },
          { line: 10, pieces: [{ text: '### C' }] },
        ],
      },
    ],
  })
})
