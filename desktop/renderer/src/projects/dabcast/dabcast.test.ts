/*
 * Tests two parts that work without a page: the sender that passes on only the newest value, and
 * the choice between effect and plain look for each line. The sender runs on fake timers with
 * answers given by hand, so each wait can be checked to the millisecond.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { AddHubResult } from '../../../../../shared/server/finder'
import type { LibraryEntry } from '../../../../../shared/server/styleLibrary'
import { drawnLines, exportCues } from './drawnLines'
import { latest, type Sent } from './latest'

beforeEach(() => {
  vi.useFakeTimers()
  // Vitest runs a function returned from beforeEach after the test, which puts the real clock
  // back.
  return () => vi.useRealTimers()
})

function sender() {
  const sent: string[] = []
  // Replaced with each send, so answered settles the latest one.
  let answer = (_how: Sent) => {}
  const it = latest<string>(
    value => {
      sent.push(value)
      return new Promise(resolve => {
        answer = resolve
      })
    },
    () => {},
  )
  const answered = async (how: Sent) => {
    answer(how)
    // Zero milliseconds still let the pending promises run, so the sender has dealt with the
    // answer before anything is checked.
    await vi.advanceTimersByTimeAsync(0)
  }
  return { it, sent, answered }
}

test('of many changes only the newest is sent after the one on its way', async () => {
  const { it, sent, answered } = sender()
  for (const value of ['a', 'b', 'c']) it.put(value)
  // This refuses "a" while "c" waits: an outdated value raises no failure, and "b" was replaced
  // before it could be sent.
  await answered('refused')
  expect([sent, it.hasFailed()]).toEqual([['a', 'c'], false])
  await answered('refused')
  expect([it.hasFailed(), it.isWaiting()]).toEqual([true, false])
  it.put('d')
  await answered('saved')
  expect(it.hasFailed()).toBe(false)
})

test('a lost change is sent again with growing waits, and at once when the server is back', async () => {
  const { it, sent, answered } = sender()
  it.put('a')
  // The last wait repeats, as the list of waits ends at 30 seconds.
  for (const waitMs of [1000, 3000, 10_000, 30_000, 30_000]) {
    await answered('lost')
    expect([it.hasFailed(), it.isWaiting()]).toEqual([true, true])
    const before = sent.length
    await vi.advanceTimersByTimeAsync(waitMs - 1)
    expect(sent).toHaveLength(before)
    await vi.advanceTimersByTimeAsync(1)
    expect(sent).toHaveLength(before + 1)
  }
  await answered('lost')
  // Seven sends in all: the first, five after waits, and this one, which skips its wait.
  it.flush()
  await answered('saved')
  expect([sent.length, it.hasFailed(), it.isWaiting()]).toEqual([7, false, false])
})

const line = (id: string, start: number) => ({ id, start, end: start + 1, text: `line ${id}` })
const effect = { pack: '0123456789', index: 0, clip: false, hash: '', width: 9, height: 16 }
const library: LibraryEntry[] = [
  {
    folder: 'fx:0123456789',
    title: 'Pop',
    classes: {
      pop: { kind: 'flower', title: 'Pop', tags: [], effect },
      plain: { kind: 'flower', title: 'Yellow words', tags: [] },
    },
  },
]
const result: AddHubResult = {
  lines: [line('1', 0), line('2', 1), line('3', 2)],
  flowers: { 1: { element: 'fx:0123456789#pop', needs: [] }, 2: { element: 'fx:0123456789#pop', needs: [] } },
  regular: null,
  videoTags: [],
  language: 'en',
}

test('a line is drawn by its effect, in the look of its style, or as a regular caption', () => {
  const drawn = drawnLines(result, { regular: null, lines: { 2: null, 3: 'fx:0123456789#plain' } }, library)
  const sample = { id: 'a', class: 'pop', start: 5, end: 7, lines: ['x'] }
  const packs = new Map([['0123456789', { version: 'v', samples: new Map([['pop', sample]]) }]])
  expect(drawn.usedPacks).toEqual(['0123456789'])
  expect(exportCues(result.lines, drawn, packs, text => text)).toMatchObject([
    { start: 0, effect: { pack: '0123456789', cue: { start: 5, end: 6 } } },
    { start: 1, look: { kind: 'regular', box: true } },
    { start: 2, look: { kind: 'flower', color: '#FFE14D' } },
  ])
})
