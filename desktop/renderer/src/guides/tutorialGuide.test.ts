/*
 * Checks the tutorial's two guide texts against each other and against the picture's elements, as
 * the help-tips kit reads them. Each text is flattened into mark keys with their links, so equal
 * lists mean that a tick made in one language fits the other.
 */
import { expect, test } from 'vitest'
import sample from '../../../../howto/Pic/elements.json'
import en from '../../../../howto/Pic/guide.en.md?raw'
import zh from '../../../../howto/Pic/guide.zh.md?raw'
import { type PointLink, parseGuide } from '../../../../kits/help-tips/guideMarkdown'
import { markKey, stepLines, stepTargets } from '../../../../kits/help-tips/guideSteps'

const targetsIn = (markdown: string) =>
  stepLines(parseGuide(markdown)).flatMap(line =>
    stepTargets(line).map(({ index, link }) => ({
      key: markKey(line.line, index),
      link: link as PointLink,
    })),
  )

test('both languages lead to the same controls, and to elements that are in the picture', () => {
  const [english, chinese] = [en, zh].map(targetsIn)
  const unnamed = (targets = english!) => targets.map(({ key, link: { n: _, ...link } }) => ({ key, link }))
  // A link added to both texts, or dropped from both, changes this count too.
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
