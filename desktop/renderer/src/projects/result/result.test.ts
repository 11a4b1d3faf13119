/*
 * Checks the result screen's logic without drawing a screen: looks, the swap of lines for cues,
 * what is drawn at a time, the rows of the panel and what a picture lacks. Small builders make
 * styles, lines and cues, and most tests pass them through `buildModel` or `withOwnCues` before
 * asking a question of the model. One effect pack with a single class serves the tests that need a
 * linked style. Nothing is changed between tests, so they can run in any order.
 */
import { expect, test } from 'vitest'
import type { Cue } from '../../../../../shared/effectFormat'
import type { ResultLine } from '../../../../../shared/server/finder'
import type { LibraryEntry } from '../../../../../shared/server/styleLibrary'
import type { ExportTask } from '../../../../bridge/exports'
import type { GetHubResult, ResultStyle } from '../../../../bridge/videoResult'
import type { PackCues } from '../../gallery/usePacks'
import { stringsFor } from '../../words/useStrings'
import { captionPose } from './Caption'
import { cutPictureOf, effectRows, lineRows, lookRows } from './detailRows'
import { drawingOf, lineAt, ownAfter, ownAt, ownDrawings } from './drawings'
import { madeAt, madeCovers, spansOf } from './extraction'
import { panelRows } from './panelRows'
import { missingElement } from './pictureView'
import { buildModel, cueText, flowerLook, lookOfStyle, REGULAR_LOOK, withOwnCues } from './resultModel'
import { currentOf, styleSpans } from './resultPick'
import { makesOf } from './useMakes'

const t = stringsFor('en')
/**
 * A style has no effect and no look unless a test gives it one, so it is drawn as a plain caption
 * in a colour worked out from title, note and position.
 */
const style = (id: string, more: Partial<ResultStyle> = {}): ResultStyle => ({
  id,
  kind: 'flower',
  title: id,
  note: '',
  tags: [],
  frame: null,
  frames: [],
  ...more,
})
/**
 * The text falls back to the id, which lets a test see from the words which line it got.
 */
const line = (id: string, start: number, end: number, text = id): ResultLine => ({ id, start, end, text })
/**
 * The class is the one that `LINK` and the library name; `ownDrawings` drops cues of another
 * class.
 */
const cue = (id: string, start: number, end: number, more: object = {}): Cue => ({
  id,
  class: 'pop',
  start,
  end,
  ...more,
})
const result = (
  styles: ResultStyle[],
  lines: ResultLine[],
  lineStyles: GetHubResult['lineStyles'],
): GetHubResult => ({ kind: 'get', language: 'en', styles, lines, lineStyles, ai: '', times: {} })

/**
 * The pack id has to be the same in the link, the library entry and the map of packs, or a linked
 * style would find no effect.
 */
const PACK = '0123456789'
const LINK = `fx:${PACK}#pop`
const effect = { pack: PACK, index: 0, clip: false, hash: '', width: 720, height: 1280 }
const library: LibraryEntry[] = [
  {
    folder: `fx:${PACK}`,
    title: 'Pop',
    classes: { pop: { kind: 'flower', title: 'Pop', tags: [], effect } },
  },
]
/**
 * The first cue is also the sample of the class, so at least one must be given.
 */
const packOf = (...cues: Cue[]): ReadonlyMap<string, PackCues> =>
  new Map([[PACK, { hash: '', version: 'v1', cues, samples: new Map([['pop', cues[0]!]]), template: '' }]])

// Words are found inside others: "colored" holds "red". 蓝绿 is caught by the teal rule, which
// stands before the blue one. Where no rule matches, the position picks from four colours, so
// style 8 gets the first again (8 % 4 = 0).
test.each([
  ['Red title with gold edge', '', 0, '#FFE14D'], // the order of the colours decides, not that of the words
  ['Title', 'colored', 0, '#FF4D4D'],
  ['蓝绿花字', '', 0, '#2FD6D6'],
  ['Title', 'rounded corners', 1, '#FF5FA2'],
  ['Title', '', 8, '#FFE14D'],
])('%s %s, as style %i, is drawn in %s', (title, note, index, color) =>
  expect(flowerLook(title, note, index).color).toBe(color),
)

// A kind other than `regular` is drawn as `flower`. A look read from the video keeps its values,
// but its kind gives way to that of the style. Nine styles share eight dots, so index 8 wraps to
// 0.
test('looks follow the kind of the style, and the ninth style has the colour of the first', () => {
  expect(lookOfStyle(style('S1', { kind: 'other' }), 0)).toMatchObject({ kind: 'flower', stroke: '#000000' })
  const read = { kind: 'flower', color: '#123456', y: 0.7, size: 0.05 }
  expect(lookOfStyle(style('S1', { kind: 'regular', look: read }), 0)).toEqual({ ...read, kind: 'regular' })
  const { styles } = buildModel(
    result(
      Array.from({ length: 9 }, (_, index) => style(`S${index}`)),
      [],
      {},
    ),
  )
  expect(new Set(styles.map(({ dot }) => dot)).size).toBe(8)
  expect(styles[8]!.dot).toBe(styles[0]!.dot)
})

// In the first case `text` and `words` together give four words whose halves are equal, so they
// are said once. The second skips a blank counter and a line without text; the third has an odd
// number of words and cannot be a double.
test.each([
  [
    {
      text: 'Hello world',
      words: [
        ['Hello', 0.1],
        ['world', 0.2],
      ],
    },
    'Hello world',
  ],
  [{ lines: ['One', { text: 'two ' }, { x: 1 }], counter: ' ' }, 'One two'],
  [{ title: 'a b c' }, 'a b c'],
])('%j says "%s"', (fields, text) => expect(cueText(cue('c', 0, 1, fields))).toBe(text))

// An empty map gives back the same object, hence `toBe`. A null entry already takes away the lines
// of S1, though it has no cues to offer yet. The cue that starts at 3 is sorted between L2 at 2
// and L3 at 4, and L3, which had no style, comes out with null.
test('cues take the place of the lines of their style, none until they are read', () => {
  const lines = [line('L1', 0, 1), line('L2', 2, 3), line('L3', 4, 5)]
  const found = result([style('S1'), style('S2')], lines, { L1: 'S1', L2: 'S2' })
  expect(withOwnCues(found, new Map())).toBe(found)
  expect(withOwnCues(found, new Map([['S1', null]])).lines).toEqual(lines.slice(1))
  const made = withOwnCues(found, new Map([['S1', [cue('c', 3, 4, { text: 'Hi' })]]]))
  expect(made.lines.map(({ id, text }) => `${id} ${text}`)).toEqual(['L2 L2', 'cue:S1:c Hi', 'L3 L3'])
  expect(made.lineStyles).toEqual({ L2: 'S2', 'cue:S1:c': 'S1', L3: null })
})

test('a made video covers the lines that lie at least half in it', () => {
  // The reversed, the incomplete and the null entry fall out; 0–2 and 2–3 touch and become one
  // stretch.
  const spans = spansOf([
    { start: 2, end: 3 },
    { start: 0, end: 2 },
    { start: 5, end: 4 },
    { start: 1 },
    null,
  ])
  const made = { video: '', spans }
  expect(spans).toEqual([{ start: 0, end: 3 }])
  expect([madeAt(made, 0), madeAt(made, 3)]).toEqual([true, false])
  const covers = ([start, end]: [number, number]) => madeCovers(made, { start, end })
  expect(
    (
      [
        [2.5, 3.5],
        [2.6, 3.6],
        [3, 3],
        [2, 2],
      ] as [number, number][]
    ).map(covers),
  ).toEqual([true, false, false, true])
})

// `since` and `left` add up to one second in each row. A row without a scale leaves it unchecked,
// and a regular caption must stay still at all four moments.
test.each([
  { since: 0, left: 1, opacity: 0, scale: 0.7 },
  { since: 0.045, left: 0.955, opacity: 0.5 },
  { since: 0.16, left: 0.84, opacity: 1, scale: 1 },
  { since: 0.95, left: 0.05, opacity: 0.556, scale: 1 },
])('a styled caption after $since s', ({ since, left, opacity, scale }) => {
  const pose = captionPose({ kind: 'flower' }, since, left)
  expect(pose.opacity).toBeCloseTo(opacity, 3)
  if (scale) expect(pose.scale).toBeCloseTo(scale)
  expect(captionPose({ kind: 'regular' }, since, left)).toEqual({ opacity: 1, scale: 1 })
})

// Ends are exclusive: at 2 the selected L2 is over and L1 takes its place, and at 4 there is no
// line left.
test('the selected one of two overlapping lines is drawn while it lasts', () => {
  const [first, second] = [line('L1', 0, 4), line('L2', 1, 2)]
  const at = (time: number, selected: ResultLine | null) => lineAt([first, second], selected, time)?.id
  expect([at(1.5, second), at(2, second), at(1.5, null), at(4, null)]).toEqual(['L2', 'L1', 'L1', undefined])
})

// The cue at 20 is dropped because the style's one line ends at 8. That is why nothing follows the
// cue that begins at 7.
test('each style shows one of its own cues, the selected before the first', () => {
  const cues = [cue('a', 0, 5), cue('b', 1, 2), cue('c', 7, 8), cue('far', 20, 21)]
  const found = result([style('S1', { effect: LINK })], [line('L1', 0, 8)], { L1: 'S1' })
  const drawings = ownDrawings(buildModel(found, library), packOf(...cues))
  // The times of the selected line do not matter here, as `ownAt` compares its id alone.
  const at = (time: number, selected: string | null = null) =>
    ownAt(drawings, selected === null ? null : line(selected, 0, 0), time).map(({ cue }) => cue.id)
  expect([at(1.5), at(1.5, 'cue:S1:b'), at(2, 'cue:S1:b'), at(5)]).toEqual([['a'], ['b'], ['a'], []])
  // A cue that begins exactly at the asked time is not the next one: at 1, `b` is passed over for
  // `c`.
  expect([ownAfter(drawings, 1)?.cue.id, ownAfter(drawings, 7)]).toEqual(['c', null])
})

// The same absent pack reads as loading until a failure is noted for it, then as missing. A style
// without a link gives null whatever the packs hold. The key joins line, effect and version, so a
// change in one of them starts a new overlay.
test('a linked style is drawn once its effect is here', () => {
  const { styles } = buildModel(result([style('S1', { effect: LINK }), style('S2')], [], {}), library)
  const drawn = (index: number, packs = packOf(cue('a', 0, 2, { text: 'Hi' })), failed = false) =>
    drawingOf(styles[index], line('L1', 4, 6, 'New'), packs, new Map(failed ? [[PACK, 'offline']] : []))
  expect([drawn(0, new Map()), drawn(0, new Map(), true), drawn(1)]).toEqual(['loading', 'missing', null])
  expect(drawn(0)).toMatchObject({ key: `L1:${LINK}:v1`, ratio: 720 / 1280, cue: { text: 'New' } })
})

// A picked line outranks a running style. Once cues have replaced L1, its id is gone from the
// result, and the style kept in the pick leads to the cue that stands there now. A line without a
// style is current with no view.
test('what is current when nothing is picked, and after a picked line has become a cue', () => {
  const styles = [style('S1', { kind: 'regular' }), style('S2'), style('S3')]
  const found = result(styles, [line('L1', 0, 1), line('L2', 2, 3)], { L1: 'S1', L2: 'S2' })
  const current = (shown: GetHubResult, picked: Parameters<typeof currentOf>[2], running = '') => {
    const { view, line } = currentOf(shown, buildModel(shown), picked, ({ style }) => style.id === running)
    return `${view?.style.id} ${line?.id}`
  }
  expect(current(found, null)).toBe('S2 L2') // a styled caption before the first line
  expect(current(found, null, 'S3')).toBe('S3 undefined')
  const picked = { kind: 'line', id: 'L1', style: 'S1' } as const
  expect(current(found, picked, 'S3')).toBe('S1 L1')
  const made = withOwnCues(found, new Map([['S1', [cue('c', 0, 1)]]]))
  expect(current(made, picked)).toBe('S1 cue:S1:c')
  expect(current(result(styles, [line('L1', 0, 1)], {}), null)).toBe('undefined L1')
  expect(current(result(styles, [], {}), null)).toBe('undefined undefined')
})

// The line gives 1–2 and the segment 0–9, so the answer shows which source was used. Without a
// segment for the style, its lines serve even when the flag is false.
test('a style shows where it was found until its lines know better', () => {
  const [view] = buildModel(result([style('S1')], [line('L1', 1, 2)], { L1: 'S1' })).styles
  const segments = [{ id: 's1', kind: 'flower' as const, title: 'S1', spans: [{ from: 0, to: 9 }] }]
  expect(styleSpans(view!, segments, false)).toEqual([{ from: 0, to: 9 }])
  expect(styleSpans(view!, segments, true)).toEqual([{ from: 1, to: 2 }])
  expect(styleSpans(view!, [], false)).toEqual([{ from: 1, to: 2 }])
})

const shown = (rows: { property: string; shown: { value: string } }[]) =>
  rows.map(({ property, shown }) => `${property} ${shown.value}`)

// Shares of the picture are shown as percentages: 0.8 becomes 80% and 0.034 becomes 3.4%. A box
// without a colour of its own still gets a row, with "none".
test('rows of looks, lines and effects', () => {
  expect(shown(lookRows(REGULAR_LOOK, t.fx))).toEqual([
    'color #FFFFFF',
    'box yes',
    'boxColor none',
    'y 80%',
    'size 3.4%',
  ])
  expect(shown(lookRows(flowerLook('', '', 0), t.fx)).slice(1, 3)).toEqual(['stroke #000000', 'box no'])
  expect(shown(lineRows(line('Hi', 1.2, 3.4), true))).toEqual(['text Hi', 'time 0:01.2 – 0:03.4 · 2.20s'])

  // The effect's canvas sets just the height, so 720 × 1280 becomes 720 × 720 while width and
  // frame rate come from the template. `font-words` is named in the cues alone and still gets a
  // row; `unused` is named nowhere and gets none.
  const template = JSON.stringify({
    canvas: { width: 720, height: 1280, fps: 30 },
    effects: [{ class: 'pop', name: 'Pop', canvas: { height: 720 } }],
    tokens: {
      ink: { name: 'Letters', value: '#ff0000' },
      unused: { value: '#00ff00' },
      'font-words': { value: 'Arial' },
      speed: { value: 'fast' },
    },
    parts: {
      title: { styles: { color: '$ink', speed: '$speed' } },
      picture: { styles: { file: 'cut.png', x: 1, y: 2, width: 3, height: 4 } },
    },
  })
  expect(shown(effectRows(template, 'pop', '[{"font":"$font-words"}]'))).toEqual([
    'ink #ff0000',
    'font-words Arial',
    'position 1, 2',
    'size 3 × 4',
    'canvas 720 × 720 · 30 fps',
  ])
  expect(cutPictureOf(template)).toBe('public/cut.png')
  // A template that cannot be parsed gives no rows and no picture instead of throwing.
  expect([effectRows('{', 'pop', ''), cutPictureOf('{')]).toEqual([[], null])
})

// S1 and S2 both have the regular white look. Their titles must differ, because `colorsOf` counts
// users by title and two equal ones would count as one.
test('the panel tells the chat where each value stands, and which colours are shared', () => {
  const styles = [
    style('S1', { title: 'White', kind: 'regular' }),
    style('S2', { title: 'Snow', kind: 'regular' }),
  ]
  const found = result([...styles, style('S3', { effect: LINK })], [line('L1', 0, 2, 'Hello')], { L1: 'S1' })
  const model = buildModel(found, library)
  const rowsOf = (index: number | null, more: Partial<Parameters<typeof panelRows>[0]> = {}) =>
    panelRows(
      {
        model,
        view: index === null ? null : model.styles[index]!,
        line: null,
        canvas: { width: 720, height: 1280 },
        rows: [],
        folder: null,
        isDrawn: index === 0,
        element: null,
        cutPicture: null,
        ...more,
      },
      t,
    )
  expect(
    rowsOf(0)
      .filter(({ shared }) => shared)
      .map(({ key }) => key),
  ).toEqual(['style:color'])
  // Without a style, the rows of a found line carry the chip of the line itself. The canvas row
  // appears because there are no effect rows, and it has no chip.
  expect(rowsOf(null, { line: found.lines[0]! }).map(({ key, chip }) => `${key} ${chip?.label}`)).toEqual([
    'line:text 0:00.0 Hello',
    'line:time 0:00.0 Hello',
    'video:canvas undefined',
  ])
  const ink = { property: 'ink', name: 'Letters', shown: { kind: 'color', value: '#ff0000' } } as const
  // The style at index 2 is not marked as drawn, so no look rows come before the effect's row. The
  // given folder stands in the path in place of the set's title.
  const [row] = rowsOf(2, { rows: [ink], folder: 'Titles/Pop' })
  expect(row!.chip).toEqual({
    kind: 'location',
    id: `effect:${LINK}:ink`,
    label: 'Letters',
    text: `Effects/Titles/Pop/template.json → tokens → ink = #ff0000 (${LINK})`,
  })
})

// The same task is given to both styles, so a difference comes from the link alone: a stopped task
// that can be retried counts for the plain S1 but not for the linked S2.
test('a make counts while something can still come of it', () => {
  const task = (state: ExportTask['state'], retry = false) => ({ state, retry }) as ExportTask
  const views = buildModel(result([style('S1'), style('S2', { effect: LINK })], [], {}), library).styles
  const counts = (of: ExportTask) => {
    const makes = makesOf(
      'a',
      new Map([
        ['S1', of],
        ['S2', of],
      ]),
      [],
    )
    return views.map(view => makes.of(view).task !== null)
  }
  expect(counts(task('queued'))).toEqual([true, true])
  expect(counts(task('stopped', true))).toEqual([true, false])
  expect(counts(task('failed'))).toEqual([false, false]) // nothing is left to run again
  const run = { kind: 'make', state: 'running', projectId: 'a', title: 'S1' } as const
  expect(views.map(view => makesOf('a', new Map(), [run]).of(view).inChat)).toEqual([true, false])
})

// The background is asked for first. Once it is there or refused, the whole is next, which needs
// more than one style; that is why the result has two.
test('a picture gets a background and then the whole, and the whole alone where there can be no background', () => {
  const two = result([style('S1'), style('S2')], [], {})
  const found = (...elements: object[]) => ({ elements }) as never
  expect(missingElement(two, found({}), [])).toBe('background')
  expect(missingElement(two, found({}), ['background'])).toBe('whole')
  expect(missingElement(two, found({}, { background: true }), [])).toBe('whole')
  expect(missingElement(two, found({ whole: true }), ['background'])).toBeNull()
})
