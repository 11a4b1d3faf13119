// @vitest-environment happy-dom
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { lightOven, ovenLit } from '../state/projectMarks'
import { control, isShown, press, pressKey, show } from '../state/testPage'
import { extractCourse, FIND, findCourse, findPictureCourse, makeCourse } from './courses'
import { JobDone } from './JobDone'
import { coverLeft, extractGrid, grownCell, searchCell, searchGrid, searchMoment, sweepAt } from './mosaic'
import { Recipe, Whisper } from './Recipe'
import { useJobDone } from './useJobDone'

// The whispers and the cheer run on timers, which the tests advance by hand.
beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

// The long side gets its count first and the other follows from the proportions. At 400 by 225
// with p 0 that is 24 columns and 24 * 225 / 400 = 13.5, rounded to 14 rows. With p 1 the
// extraction would want 112 columns, but cells of at least four pixels allow 100.
test.each([
  [extractGrid(400, 225, 0), { columns: 24, rows: 14 }],
  [extractGrid(400, 225, 1), { columns: 100, rows: 56 }],
  [extractGrid(200, 400, 0), { columns: 12, rows: 24 }],
  [searchGrid(640, 360, 0), { columns: 34, rows: 19 }],
  [searchGrid(640, 360, 1), { columns: 56, rows: 32 }],
  [searchGrid(90, 160, 1), { columns: 9, rows: 16 }], // never finer than ten pixels
])('a grid of $columns by $rows cells', (grid, expected) => expect(grid).toEqual(expected))

// A cycle holds a still for 1900 ms and turns for 1500 ms. At 1900 the turn is at 0, so no cell
// has changed; at 3399, a millisecond before the next cycle, all 200 have.
test('a turn goes through the stills cell by cell and ends on the next one', () => {
  const grid = { columns: 20, rows: 10 }
  const turnedAt = (ms: number) => {
    const moment = searchMoment(200, 100, ms, false)
    const cells = Array.from({ length: 200 }, (_, cell) => [cell % 20, Math.floor(cell / 20)] as const)
    return cells.filter(([column, row]) => searchCell(moment, grid, column, row, 0.8).turned).length
  }
  expect([turnedAt(1900), turnedAt(3399)]).toEqual([0, 200])
  // Halfway through the turn the cells are mixed. The bounds are loose because each cell's start
  // depends on noise as well as on its place.
  expect(turnedAt(2650)).toBeGreaterThan(20)
  expect(turnedAt(2650)).toBeLessThan(180)
  // With motion 50 seconds would be cycle 14; without it the time is ignored.
  expect(searchMoment(200, 100, 50_000, true)).toMatchObject({ cycle: 0, into: 0 })
})

test('without motion the extraction stands finished, and a cover is gone', () => {
  const sweep = sweepAt(400, 200, 1000, true)
  expect(sweep).toMatchObject({ index: 0, done: 1 })
  // Only 5 pixels behind the front a moving cell would still be growing. Without motion it counts
  // as fully grown, so lift is 0 and alpha is 0.25 + 0.67.
  const cell = (active: boolean) => grownCell(5, 400, { active, still: true }, 3, 4, 0)
  expect(cell(true)).toEqual({ lift: 0, size: 0.84, alpha: 0.92 })
  expect(cell(false).alpha).toBe(0.28)
  const grid = { columns: 14, rows: 8 }
  // A negative time is one before the delay has passed, when the cover is whole. No cell starts to
  // dissolve later than 0.6 and each takes 0.4, so at 1 even the last corner is gone.
  expect([coverLeft(-0.3, grid, 0, 0), coverLeft(1, grid, 13, 7)]).toEqual([1, 0])
})

// Covers the fallbacks too: a scan without any count yet is still `open`, an unknown picture step
// becomes `serve`, a step that extraction does not list becomes `table`, and null becomes `look`.
test.each([
  [findCourse({ scan: { count: 0, every: 1, from: 0 } }), 'open'],
  [findCourse({ step: 'scan', scan: { count: 1, every: 1, from: 0 } }), 'slice'],
  [findCourse({ step: 'upload' }), 'carry'],
  [findPictureCourse({}), 'picOpen'],
  [findPictureCourse({ step: 'unheard of' }), 'serve'],
  [extractCourse('transcribe'), 'speech'],
  [extractCourse('upload'), 'table'],
  [makeCourse(null), 'look'],
  [makeCourse('check'), 'check'],
])('course %s', (course, expected) => expect(course).toBe(expected))

test('whispers change with time and begin anew with each course', async () => {
  const words = () => control('kitchen-words').textContent
  const render = await show(<Whisper course="carry" />)
  expect(words()).toContain('Still warm')
  // Exactly one interval of the whispers, so the second line is up.
  await act(() => vi.advanceTimersByTimeAsync(4600))
  expect(words()).toContain('already smiling')
  // Had the count been carried over, this would show the second line of the new course.
  await render(<Whisper course="slice" />)
  expect(words()).toContain('Thin as petals')
  await render(<Whisper course="ai" />)
  // The exact match proves that no line follows the title.
  expect(words()).toBe('Baking your effects')
})

test('a recipe marks the course under way, and none while it waits', async () => {
  const current = () => document.querySelector('[aria-current=step]')?.textContent
  const render = await show(<Recipe courses={FIND} at="slice" note="3 / 20" />)
  // The mark holds no text, so the name and the note stand directly next to each other.
  expect(current()).toBe('Slicing it into moments3 / 20')
  await render(<Recipe courses={FIND} at={null} />)
  expect(current()).toBeUndefined()
  // Without a course the title is the queued text, while the lines are those of `table`.
  expect(control('kitchen-words').textContent).toContain('Next in line for the oven')
})

/**
 * Puts the hook's three results on the page: the cheer as a bare element, the notice as the real
 * dialog. `clear` closes the dialog and puts out the oven.
 */
function Greeting({ finished, inPlace }: { finished: boolean | null; inPlace?: boolean }) {
  const [shown, clear, cheer] = useJobDone('a', finished, inPlace)
  return (
    <>
      {cheer && <i data-ui-id="cheer" />}
      {shown && <JobDone count={11} cards={[]} onClose={clear} />}
    </>
  )
}

test('a finish that is watched gets a cheer, any other a notice until it is closed', async () => {
  const seen = () => [isShown('cheer'), isShown('job-done')]
  lightOven('a')
  const render = await show(<Greeting finished={null} />)
  // Seeing the work unfinished is what makes the later finish a watched one.
  await render(<Greeting finished={false} />)
  await render(<Greeting finished />)
  // The cheer puts out the oven at once, so this finish is not greeted a second time.
  expect([...seen(), ovenLit('a')]).toEqual([true, false, false])
  await act(() => vi.advanceTimersByTimeAsync(3000))
  expect(seen()).toEqual([false, false])

  lightOven('a')
  // Unmounting forgets that work was seen, so the finish gets a notice. Nobody closes it on the
  // first visit, the oven stays lit, and the second visit shows it again.
  for (const _visit of [1, 2]) {
    await render(null)
    await render(<Greeting finished={null} />)
    await render(<Greeting finished />)
    expect(seen()).toEqual([false, true])
  }
  expect(control('job-done-count').textContent).toContain('All 11 effects')
  expect(document.activeElement).toBe(control('job-done-see'))
  // Escape closes the notice, which puts out the oven as well.
  await pressKey(window, 'Escape')
  expect([...seen(), ovenLit('a')]).toEqual([false, false, false])

  lightOven('a')
  await render(null)
  // The work is watched here too, but with `inPlace` false the finish gets the notice rather than
  // the cheer.
  await render(<Greeting finished={false} inPlace={false} />)
  await render(<Greeting finished inPlace={false} />)
  await press('job-done-see')
  expect(ovenLit('a')).toBe(false)
  await render(null)
  await render(<Greeting finished />)
  // With the oven out, a finished project is not greeted on a new visit.
  expect(seen()).toEqual([false, false])
})
