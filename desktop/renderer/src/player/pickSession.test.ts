/*
 * Plays both sides of the talk between a pick session and the picker's page. A plain clock and a
 * changeable cue feed the session, its messages collect in a list, and the helpers hand back the
 * page's replies. Plan and selection live in the module state of picks, so they are set anew
 * before each test, and fake timers control the wait before a measurement.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Cue } from '../../../../shared/effectFormat'
import { createPickSession } from './pickSession'
import { pickedNow, setPicked, setPickPlan, thingsOf } from './picks'

const box = { x: 0, y: 0, w: 1, h: 1 }
const thing = (place: string) => ({ places: [place], boxes: [box] })
type Asked = { type: string; id: number; [field: string]: unknown }

function startSession() {
  const clock = {
    time: 2,
    playing: false,
    pause() {
      this.playing = false
    },
  }
  let cue: Cue = { id: 'a', class: 'c', start: 0, end: 3, lines: [{ text: 'saved', color: '#fff' }] }
  const posted: Asked[] = []
  const deps = { reload: vi.fn(), onAsking: vi.fn(), nothingHere: vi.fn() }
  const session = createPickSession({
    ...deps,
    clock,
    cue: () => cue,
    post: message => posted.push(message as Asked),
  })
  return {
    ...deps,
    ...session,
    clock,
    // The box is 100 by 100 pixels, so a share of 0.01 is one pixel against the limit of 6 for the
    // same point.
    click: (x: number, y = 0.5) => session.clicked(x, y, 100, 100),
    asks: () => posted.filter(({ type }) => type === 'lumaquill-pick'),
    ready: () => session.received({ type: 'sceneforge-ready' }),
    fail: (message: string) => session.received({ type: 'sceneforge-error', message }),
    answer(...places: string[]) {
      // The session takes only the answer that carries its latest question's id, so the last
      // message posted must be a question when this is called.
      const { id } = posted.at(-1)!
      session.received({ type: 'lumaquill-picked', id, picks: places.map(thing) })
    },
    type(text: string) {
      cue = { ...cue, lines: [{ text, color: '#fff' }] }
      session.cueChanged()
    },
  }
}

beforeEach(() => {
  vi.useFakeTimers()
  setPicked(null)
  setPickPlan({
    key: 'k',
    places: ['cue:lines[0]'],
    styles: [],
    cue: [{ cue: ['lines', 0, 'color'], value: '#FE00FD' }],
    names: new Map(),
  })
  return () => vi.useRealTimers()
})

test('further clicks on a point step through what lies there', () => {
  const session = startSession()
  session.clock.playing = true
  session.click(0.5)
  expect(session.asks()).toEqual([]) // until the page listens
  session.ready()
  expect(session.asks()).toMatchObject([{ now: 2, x: 0.5, cue: { lines: [{ color: '#FE00FD' }] } }])
  session.answer('top', 'below')
  expect(pickedNow()).toMatchObject({ key: 'k', time: 2, index: 0 })

  // 4 pixels away, so this steps down to "below" and measures both things again instead of asking
  // for a new point.
  session.click(0.54)
  expect(session.asks().at(-1)).toMatchObject({ keep: [['top'], ['below']], show: ['below'] })
  session.answer('top', 'below')
  expect(pickedNow()?.index).toBe(1)
  // The selection keeps the first click's 0.5, not 0.54: this one is 7 pixels off and asks anew.
  session.click(0.57)
  expect(session.asks().at(-1)).toMatchObject({ x: 0.57 })
  session.click(1.1)
  expect(pickedNow()).toBeNull()
})

test('a moved picture is measured again, once it rests and after a click that is still out', () => {
  const session = startSession()
  session.ready()
  session.click(0.5)
  session.answer('a')
  // The second rest comes after 50 ms and restarts the wait of 60 ms. At 100 ms nothing has been
  // asked yet, and 10 ms later one question goes out for 2.2.
  for (const time of [2.1, 2.2]) {
    session.clock.time = time
    session.rested(time)
    vi.advanceTimersByTime(50)
  }
  expect(session.asks().length).toBe(1)
  vi.advanceTimersByTime(10)
  expect(session.asks().length).toBe(2)
  session.answer('a')
  expect(pickedNow()?.time).toBe(2.2)

  session.click(0.9)
  // The click is still unanswered, so the measurement is only noted. It follows the answer, with
  // the things just found.
  session.type('other')
  expect(session.asks().length).toBe(3)
  session.answer('b')
  expect(session.asks().at(-1)).toMatchObject({ keep: [['b']] })
})

test('what was typed and not saved yet can be found', () => {
  const session = startSession()
  session.ready()
  session.type('typed')
  session.click(0.5)
  expect(session.asks()[0]!.texts).toEqual([{ places: ['text:line-0', 'cue:lines[0]'], text: 'typed' }])
})

test('a broken page is loaded three more times, a missing font or picture is none', () => {
  const session = startSession()
  session.ready()
  session.fail('font: fonts/a.ttf: gone')
  session.fail('http://x/star.png missing')
  session.click(0.5)
  session.answer('a')
  expect(session.reload).not.toHaveBeenCalled()
  session.click(0.9)
  // The first failure ends the open click and reports nothing found, once. Failures one to three
  // each reload; from the fourth on the session gives up, because being ready again does not reset
  // the count.
  for (let times = 0; times < 6; times++) {
    session.ready()
    session.fail('x is not defined')
  }
  expect(session.reload).toHaveBeenCalledTimes(3)
  expect(session.nothingHere).toHaveBeenCalledTimes(1)
  // After giving up, a click is turned down at once without a question. Only a replaced page makes
  // the session ask again.
  session.click(0.5)
  expect(session.nothingHere).toHaveBeenCalledTimes(2)
  session.replaced()
  session.click(0.5)
  session.ready()
  session.answer()
  expect(session.nothingHere).toHaveBeenCalledTimes(3)
})

// One wrong place discards the whole thing, since a part of its places would mislead; a wrong box
// is dropped alone.
test('answers come from foreign code', () =>
  expect(
    thingsOf([
      { places: [], boxes: [box] },
      { places: ['a'], boxes: [{ ...box, h: '1' }, box] },
      { places: ['b'] },
      { places: [1] },
      null,
    ]),
  ).toEqual([thing('a'), { places: ['b'], boxes: [] }]))
