// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { packEffectKind } from '../../../../shared/effectFormat'
import type { PictureElement } from '../../../../shared/server/finder'
import type { LibraryClass, LibraryEntry } from '../../../../shared/server/styleLibrary'
import { wordsOfEffect } from '../effects/effectWords'
import { isEffectLink, loadLibrary, metaOf, rank, rankLineEffects, setOf } from '../effects/styleLibrary'
import { keepPart, readPart } from '../state/projectMarks'
import { scanUrl, stillsOf } from '../state/projectMedia'
import { isPicture } from '../state/projects'
import { fakeBridge } from '../state/testPage'
import { firstDocText } from './list/firstDoc'
import { cardView, elementAt } from './pictures/pictureElements'
import { cropTo } from './stage/cropTo'

/**
 * Twenty stills, one a second, numbered 0 to 19. The number is the last piece of a still's
 * address.
 */
const scan = { from: 0, every: 1, count: 20 }
const numbers = (stills: string[]) => stills.map(still => Number(new URL(still).pathname.split('/').at(-1)))
// A long span is thinned to eight stills: 20 in steps of 2.5, rounded down, gives 0, 2, 5, 7 and
// so on to 17. Spans keep their given order, one without length still gets a still, and one past
// the end of the scan gets none.
test.each([
  { spans: [{ from: 0, to: 30 }], stills: [0, 2, 5, 7, 10, 12, 15, 17] },
  { spans: [{ from: 2.5, to: 5.5 }], stills: [3, 4, 5] },
  {
    spans: [
      { from: 8, to: 9 },
      { from: 1, to: 1 },
    ],
    stills: [8, 9, 1],
  },
  { spans: [{ from: 40, to: 50 }], stills: [] },
])('stills of $spans', ({ spans, stills }) => expect(numbers(stillsOf('a', scan, spans))).toEqual(stills))

// Still 3 is another moment when the part begins elsewhere: with one every 0.5 seconds it lies at
// 1.5 from 0 and at 3.5 from 2. The start therefore has to be in the address.
test('a still of another part has another address', () => {
  const of = (from: number) => scanUrl('a', 3, { from, every: 0.5 })
  expect(of(0)).not.toBe(of(2))
})

// Undefined means that nobody chose yet, null that the whole video was chosen. A part without
// length or without an end is read as null too. The steps share the key `a`, so their order
// matters.
test('the chosen part: never chosen, chosen, and everything else is the whole video', () => {
  expect(readPart('a')).toBeUndefined()
  keepPart('a', { from: 1, to: 5 })
  expect(readPart('a')).toEqual({ from: 1, to: 5 })
  for (const part of [null, { from: 5, to: 5 }, { from: 5 } as never]) {
    keepPart('a', part)
    expect(readPart('a')).toBeNull()
  }
})

// Only the last ending counts, in capitals or not, and a project without a file is no picture.
test.each([
  ['A.PNG', true],
  ['a.png.mp4', false],
  [null, false],
])('%s is a picture: %s', (fileName, picture) => expect(isPicture({ fileName })).toBe(picture))

// Times are rounded to tenths, so 1.25 becomes 0:01.3, and 70 runs over into 1:10.0. For a picture
// the times are left out.
test('the first document lists what was chosen', () => {
  const words = { docVideo: 'Original', docEffects: 'Effects' }
  const spans = [
    { from: 1.25, to: 3 },
    { from: 70, to: 71.5 },
  ]
  const segments = [{ title: 'Title', spans }]
  expect(firstDocText({ name: 'Trip', fileName: 'my clip.mp4' }, segments, words)).toBe(
    '# Trip\n\n![Original](source/my%20clip.mp4)\n\n## Effects\n\n- Title · 0:01.3–0:03.0, 1:10.0–1:11.5\n',
  )
  // Brackets and spaces would break the Markdown link, and a bare percent sign would read as the
  // start of an escape. The Chinese characters may stay.
  const odd = firstDocText({ name: 'Trip', fileName: '50% off (#1) [旅行]?.mp4' }, segments, words)
  expect(odd).toContain('(source/50%25%20off%20%28%231%29%20%5B旅行%5D%3F.mp4)')
  expect(firstDocText({ name: 'Trip', fileName: 'a.png' }, segments, words)).toContain('\n- Title\n')
})

/**
 * The box is in shares of the picture, and the outline is its four corners, so hits inside the box
 * and inside the outline agree.
 */
const element = (id: string, [x, y, width, height]: [number, number, number, number]): PictureElement => ({
  id,
  kind: 'other',
  title: id,
  text: null,
  box: { x, y, width, height },
  outline: [
    [x, y],
    [x + width, y],
    [x + width, y + height],
    [x, y + height],
  ],
})
// Both boxes hold the first point, and `word` wins with an area of 0.02 against 0.81. The line's
// box covers everything, but its outline of two points encloses nothing, so the last point hits
// none.
test('the smallest element under the point is picked, whatever lies in front', () => {
  const elements = [element('word', [0.2, 0.2, 0.2, 0.1]), element('ground', [0, 0, 0.9, 0.9])]
  const line: PictureElement = {
    ...element('line', [0, 0, 1, 1]),
    outline: [
      [0, 0],
      [1, 1],
    ],
  }
  const at = (x: number, y: number) => elementAt([...elements, line], x, y)?.id
  expect([at(0.3, 0.25), at(0.6, 0.6), at(0.95, 0.95)]).toEqual(['word', 'ground', undefined])
})

// In pixels the first box is 100 by 50. A margin of 5 at each side makes it 110 wide, and 110 /
// 1.7 gives the height of 64.706, centred on the box. The second is 110 high with its margin and
// grows in width instead, to 187.
test.each([
  { box: [0, 0, 0.1, 0.05], view: [-5, -7.353, 110, 64.706] },
  { box: [0.1, 0.1, 0.1, 0.1], view: [56.5, 95, 187, 110] },
])('card of $box', ({ box: [x, y, width, height], view }) => {
  const shown = cardView({ x: x!, y: y!, width: width!, height: height! }, { width: 1000, height: 1000 })
  const numbers = shown.split(' ').map(Number)
  for (const [index, value] of view.entries()) expect(numbers[index]).toBeCloseTo(value, 2)
})

// A name that says both Keyword and Caption counts as flower.
test.each([
  ['大花字', 'flower'],
  ['KeywordCaption', 'flower'],
  ['MainSubtitle', 'regular'],
  ['Sticker', 'other'],
])('an effect named %s is of kind %s', (name, kind) => expect(packEffectKind(name)).toBe(kind))

// A blank keyword counts as none. Of the tags, `numbers` is left out beside its Chinese twin,
// while a tag of the effect's own stays as it is.
test('an effect without keywords is described by its tags', () => {
  expect(wordsOfEffect({ keywords: [' '], tags: ['数字', 'numbers', '自造'] })).toEqual(['数字', '自造'])
})

const cls = (kind: LibraryClass['kind'], tags: string[], drawn = false): LibraryClass => ({
  kind,
  title: kind,
  tags,
  ...(drawn && { effect: { pack: 'p', index: 0, clip: false, hash: '', width: 1, height: 1 } }),
})
/**
 * `web:x` fits best by its tags and is drawn, yet must not turn up in a ranking. `plain` has the
 * same tags but nothing drawn.
 */
const library: LibraryEntry[] = [
  { folder: 'web:x', title: 'X', classes: { a: cls('flower', ['数字', '提问'], true) } },
  {
    folder: 'plain',
    title: 'Plain',
    set: 'S',
    classes: { a: cls('flower', ['数字', '提问']), b: { ...cls('regular', []), formerly: ['old#b'] } },
  },
  {
    folder: 'one',
    title: 'One',
    classes: { o: cls('other', ['数字'], true), a: cls('flower', ['提问'], true) },
  },
  {
    folder: 'two',
    title: 'Two',
    set: 'S',
    classes: { a: cls('flower', ['提问'], true), b: cls('flower', [], true) },
  },
]
const idsOf = (candidates: { id: string }[]) => candidates.map(({ id }) => id)

test('drawn classes come first, then more hits, then the set of the captions, then their order', () => {
  // `numbers` hits the tag 数字. `two#a` and `one#a` have one hit each, and the set decides between
  // them. `two#b` is in the set but has no hit, so it follows `one#a`; `plain#a` has two hits but
  // is not drawn.
  expect(idsOf(rank('flower', ['numbers', '提问'], library, 'set:S'))).toEqual([
    'two#a',
    'one#a',
    'two#b',
    'plain#a',
  ])
  expect(idsOf(rank('flower', [], library, null))).toEqual(['one#a', 'two#a', 'two#b', 'plain#a'])
  // `one#o` is drawn and has the tag, but its kind is other, which puts it behind the rest.
  expect(idsOf(rankLineEffects(['数字'], library, null)).at(-1)).toBe('one#o')
})

// An entry without a set stands for itself: its own title serves as the set's title and its folder
// as the set's id. An unknown class has no set.
test('a class is found by the id that it had before, and a class from the web only by its id', () => {
  expect(metaOf(library, 'old#b')).toMatchObject({ folder: 'plain', cls: 'b', setTitle: 'S' })
  expect(metaOf(library, 'web:x#a')?.setTitle).toBe('X')
  expect([setOf(library, 'two#a'), setOf(library, 'one#a'), setOf(library, 'gone#a')]).toEqual([
    'set:S',
    'one',
    null,
  ])
})

test.each([
  { link: 'fx:0123456789#Title', isLink: true },
  { link: 'fx:abc#Title', isLink: true },
  { link: 'fx:0123456789#Two words', isLink: false },
  { link: null, isLink: false },
])('effect link $link', ({ link, isLink }) => expect(isEffectLink(link)).toBe(isLink))

test.each([
  { what: 'a caption of a wide video', kind: 'other', box: [0.4, 0.9, 0.2, 0.05], ratio: 16 / 9 },
  { what: 'a title of an upright video', kind: 'flower', box: [0.05, 0.1, 0.9, 0.15], ratio: 9 / 16 },
  { what: 'a dot in the corner', kind: 'other', box: [0.98, 0.98, 0.02, 0.02], ratio: 1 },
] as const)('a card shows $what whole, and nothing beside the picture', ({ kind, box, ratio }) => {
  // The crop comes as four insets in percent, in the order top, right, bottom, left. None may be
  // negative, as that would show something beside the picture.
  const [x, y, width, height] = box
  const { objectViewBox } = cropTo(kind, { x, y, width, height }, ratio)
  const [top, right, bottom, left] = [...String(objectViewBox).matchAll(/(-?[\d.]+)%/g)].map(
    ([, side]) => Number(side) / 100,
  ) as [number, number, number, number]
  expect(Math.min(top, right, bottom, left)).toBeGreaterThanOrEqual(0)
  expect([left <= x, top <= y, 1 - right >= x + width - 0.001, 1 - bottom >= y + height - 0.001]).toEqual([
    true,
    true,
    true,
    true,
  ])
  // The shares of width and height become real proportions only when multiplied by the picture's
  // ratio. The card's shape must come out the same for all three pictures.
  expect(((1 - left - right) * ratio) / (1 - top - bottom)).toBeCloseTo(1.55, 1)
})

// The first load fills what the second falls back on when the bridge answers with status 0, so
// both have to happen in this order.
test('without the server, the last style library serves', async () => {
  fakeBridge({ api: async () => ({ status: 200, json: { projects: library } }) })
  await loadLibrary(true)
  fakeBridge({ api: async () => ({ status: 0, json: {} }) })
  expect(await loadLibrary(true)).toEqual(library)
})
