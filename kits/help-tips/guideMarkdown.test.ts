/*
 * Checks the path from a guide's markdown to what the panel draws: sections and lines, then steps
 * and their progress, then links, and last the questions with their answers. Most tests share one
 * guide, parsed once from a markdown file, and only read from it. The links are tested apart from
 * it, on single addresses.
 */
import { expect, test } from 'vitest'
import markdown from './everyLink.guide.md?raw'
import { type GuideLine, hrefOf, parseGuide, parseLink, plainLine } from './guideMarkdown'
import { pickLine, pickResults } from './guidePicks'
import { guideProgress, markKey, stepLines, stepTargets } from './guideSteps'

const guide = parseGuide(markdown)
/**
 * Puts the line number before the text. A line added to or removed from the markdown file shifts
 * these numbers, and the mark keys below with them.
 */
const read = (lines: GuideLine[]) => lines.map(line => `${line.line} ${plainLine(line)}`)

test('a guide is read as its writer sees it', () => {
  expect(guide.title).toBe('Paint a picture')
  expect(guide.sections.map(({ lines, ...rest }) => ({ ...rest, lines: read(lines) }))).toEqual([
    { title: 'Read first', kind: 'text', lines: ['7 Paint dries.', '9 Slowly'] },
    {
      title: 'Paint',
      help: 'Each blue word leads somewhere.\nTake your time.',
      kind: 'steps',
      lines: [
        '16 Fetch paint, then take the brush',
        '17 Wipe the lamp and open the red pot',
        '18 Sign in the corner, like others',
        '19 ### Then wait',
      ],
    },
    {
      title: 'Decide',
      help: 'For the frame.',
      kind: 'picks',
      lines: ['25 Colour: Red or Sky blue', '26 Size： Small Large'],
    },
    { title: 'Finish', kind: 'actions', lines: ['30 Hang it up or burn it'] },
  ])
  expect(parseGuide('')).toEqual({ title: '', sections: [] })
})

test('steps are the lines that lead somewhere, and each of their words counts', () => {
  const keys = stepLines(guide).map(line => stepTargets(line).map(({ index }) => markKey(line.line, index)))
  expect(keys).toEqual([['16:1', '16:3'], ['17:1', '17:3'], ['18:1']])
  expect(guideProgress(guide, key => key !== '16:3')).toEqual({ done: 2, total: 3 })
  // A guide with actions but no steps gives null, not 0 of 0.
  expect(guideProgress(parseGuide('## A\n[b](tw:do/b)'), () => true)).toBeNull()
})

test.each([
  ['tw:go/out', { kind: 'go', page: 'out' }],
  ['tw:do/hang', { kind: 'do', action: 'hang' }],
  ['tw:pick/size=s', { kind: 'pick', key: 'size', value: 's', recommended: false }],
  [
    'tw:point?ui=a|b&at=c&n=Deep+red&page=out&wait=50&optional=1',
    { kind: 'point', ui: ['a', 'b'], at: 'c', n: 'Deep red', page: 'out', wait: 50, optional: true },
  ],
] as const)('%s is read, and written again', (href, link) => {
  expect(parseLink(href)).toEqual(link)
  // Holds only for addresses spelled the way hrefOf writes them, down to the order of the
  // parameters and the plus for a space.
  expect(hrefOf(parseLink(href)!)).toBe(href)
})

// An unreadable parameter is dropped and the rest of the link kept; null means that too little is
// left to lead anywhere.
test.each([
  ['tw:point?at=c&ui=|&wait=soon&optional=yes', { kind: 'point', at: 'c' }],
  ['tw:point?n=1', null],
  ['tw:go/', null],
  ['tw:go/100%', null], // no address
  ['tw:pick/size=', null],
  ['TW:go/out', null],
])('%s means %j', (href, link) => expect(parseLink(href)).toEqual(link))

test('questions come with what was answered', () => {
  const decide = guide.sections[2]!
  expect(pickLine(decide.lines[1]!)).toEqual({
    question: 'Size',
    options: [{ label: 'Small', link: { kind: 'pick', key: 'size', value: 's', recommended: false } }],
  })
  // The answer is the option's label, not its value. 'xl' is no option of Size, so it counts as
  // unanswered.
  expect(pickResults(decide, key => (key === 'colour' ? 'sky blue' : 'xl'))).toEqual([
    { question: 'Colour', answer: 'Sky blue', recommended: true },
    { question: 'Size', answer: null, recommended: false },
  ])
})
