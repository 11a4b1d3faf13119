/*
 * Checks how the texts of a template and its cues are narrowed, and the helpers that derive
 * ratios, types, addresses and repainted cues from the result. Most inputs go in as JSON text, so
 * a case shows what is dropped and what survives. The template parsed at module level is shared by
 * the canvas cases and those of kindsOf.
 */
import { expect, test } from 'vitest'
import type { Cue } from '../../../../shared/effectFormat'
import { canvasRatio, cueForAsset, dyedCue, galleryUrl, kindsOf, parseCues, parseTemplate } from './pack'

test.each(['', undefined, '[]', '{"effects":{}}', '{"effects":['])('%j is no template', text =>
  expect(parseTemplate(text)).toBeNull(),
)

test('a template keeps what has the right shape', () => {
  const template = parseTemplate(
    JSON.stringify({
      still: 'true',
      effects: [
        { class: 'a' },
        { class: 'b', name: 'B', module: { notes: ['x'] } },
        { class: 'c', name: 'C', module: { name: 'M', assets: ['p.png', 4], overlays: { p: 'q', r: 1 } } },
      ],
    }),
  )!
  expect(template).toMatchObject({ name: '', still: false, canvas: {} })
  // The type without a name is gone. A module without one only turns null and its type stays,
  // while wrong list items and overlay values drop out singly.
  expect(template.effects.map(type => [type.class, type.module])).toEqual([
    ['b', null],
    ['c', { name: 'M', notes: [], assets: ['p.png'], link: null, overlays: { p: 'q' } }],
  ])
})

test('cues without a length or a place in time are left out; the others stay whole', () => {
  const good = { id: 'a', class: 'x', start: 0, end: 1, own: [1] }
  const cues = [good, { ...good, end: 0 }, { ...good, start: '0' }, { id: 'b', class: 'x', start: 1 }, null]
  expect(parseCues(JSON.stringify({ cues }))).toEqual([good])
})

/**
 * The type's canvas is laid over the template's field by field: "half" gets 1920 / 1920 = 1, and
 * the zero width of "none" ends at the portrait fallback.
 */
const template = parseTemplate(
  JSON.stringify({
    canvas: { width: 1080, height: 1920 },
    effects: [
      { class: 'wide', name: 'Wide', canvas: { width: 1920, height: 1080 } },
      { class: 'tall', name: 'Tall' },
      { class: 'half', name: 'Half', canvas: { width: 1920 } },
      { class: 'none', name: 'None', canvas: { width: 0 } },
    ],
  }),
)!
test.each([
  ['wide', 16 / 9],
  ['tall', 9 / 16],
  ['half', 1],
  ['none', 9 / 16],
  [undefined, 9 / 16],
])('the canvas of %s', (cls, ratio) => expect(canvasRatio(template, cls)).toBe(ratio))

test('the server’s previews win over the local types', () => {
  // "a" has a picture here too, yet its clip suppresses it. That clip is number 0, so a clip must
  // be compared with null and not tested for truth.
  const stills = new Map([
    ['a', 'a.png'],
    ['b', 'b.png'],
    ['tall', 'tall.png'],
  ])
  const preview = { class: 'a', name: 'A', count: 2, width: 1920, height: 1080, clip: true }
  const kinds = kindsOf([preview, { ...preview, class: 'b', clip: false }], template, [], stills)
  expect(kinds.map(({ cls, clip, still }) => [cls, clip, still])).toEqual([
    ['a', 0, null],
    ['b', null, 'b.png'],
  ])
  const cues = [{ id: '1', class: 'tall', start: 0, end: 1 }]
  expect(kindsOf([], template, cues, stills)[1]).toMatchObject({ count: 1, clip: null, still: 'tall.png' })
  expect(kindsOf([], null, cues)).toEqual([])
})

test('a picture belongs to the cue whose id ends like its name', () => {
  // "y_lo" comes first and "lo" is in "starlogo.png", but a tail needs more than two characters.
  // "main" has no underscore and counts whole.
  const cues = ['y_lo', 'x_logo', 'main'].map(id => ({ id, class: 'c', start: 0, end: 1 }))
  expect(cueForAsset('public/StarLogo.png', cues)?.id).toBe('x_logo')
  expect(cueForAsset('images/Title_Main.PNG', cues)?.id).toBe('main')
  expect(cueForAsset('logo/other.png', cues)).toBeUndefined()
})

test('addresses are encoded by segment', () =>
  expect(galleryUrl('a1b2c3d4e5', 'public/my font.ttf')).toBe('ry://gallery/a1b2c3d4e5/public/my%20font.ttf'))

test('a repainted cue is a copy, and paths that lead nowhere are skipped', () => {
  const cue: Cue = { id: 'a', class: 'c', start: 0, end: 1, lines: [{ color: 'red' }] }
  // Without dyes there is no copy, and the caller falls back to its own cue.
  expect(dyedCue(cue, [])).toBeNull()
  const dyed = dyedCue(cue, [
    { cue: ['lines', 0, 'color'], value: 'blue' },
    { cue: ['lines', 5, 'color'], value: 'blue' },
  ])
  expect(dyed?.lines).toEqual([{ color: 'blue' }])
  expect(cue.lines).toEqual([{ color: 'red' }])
})
