// @vitest-environment happy-dom
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { show } from '../state/testPage'
import { Collapse, motionMs, RollingNumber, useLeaving } from './motion'

/**
 * The `matchMedia` stub reads this at each call, so a test can switch it between two renders and
 * the next `motionMs` call sees the change.
 */
let reduced = false
let animations: { finish: () => void; cancel: ReturnType<typeof vi.fn> }[] = []
beforeEach(() => {
  reduced = false
  animations = []
  vi.stubGlobal('matchMedia', () => ({ matches: reduced }))
  vi.spyOn(HTMLElement.prototype, 'animate').mockImplementation(() => {
    const animation = {
      onfinish: null as null | (() => void),
      // Looks up `onfinish` at the time of the call, because `Collapse` sets it after `animate`
      // has returned.
      finish: () => animation.onfinish?.(),
      cancel: vi.fn(),
    }
    animations.push(animation)
    return animation as unknown as Animation
  })
  // Answers with the newest animation, whichever element is asked. That is enough for one
  // `Collapse`, which cancels what it finds here before it starts the next.
  vi.spyOn(HTMLElement.prototype, 'getAnimations').mockImplementation(
    () => animations.slice(-1) as unknown as Animation[],
  )
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.useRealTimers()
  // A scale of 2 left on the root would stretch the out time to 280 ms, and the later wait of 140
  // ms would fall short.
  document.documentElement.removeAttribute('style')
})

const Column = ({ open }: { open: boolean }) => (useLeaving(open) ? 'here' : null)

test.each([
  ['2', 640],
  ['0', 320],
  ['', 320],
])('with --motion "%s" a move takes %i ms', (scale, ms) => {
  // "2" doubles the base of 320. "0" parses to a falsy zero and an empty value to NaN, so both
  // fall back to a scale of 1.
  document.documentElement.style.setProperty('--motion', scale)
  expect(motionMs('move')).toBe(ms)
})

test('a block that opens again while it closes keeps its content', async () => {
  const block = (open: boolean) => (
    <Collapse open={open}>
      <p>More</p>
    </Collapse>
  )
  const render = await show(block(true))
  expect(animations.length).toBe(0)
  await render(block(false))
  await render(block(true))
  // The first animation is the closing one. Cancelling it does not call `onfinish`, which would
  // have unmounted the paragraph.
  expect(animations[0]!.cancel).toHaveBeenCalled()
  expect(document.querySelector('p')).not.toBeNull()
  await render(block(false))
  await act(async () => animations.at(-1)!.finish())
  expect(document.querySelector('p')).toBeNull()
})

test('what leaves stays for the out time, and not at all under reduced motion', async () => {
  vi.useFakeTimers()
  const render = await show(<Column open />)
  await render(<Column open={false} />)
  expect(document.body.textContent).toBe('here')
  // Exactly the unscaled out time, so the timer of `useLeaving` is just due.
  await act(async () => vi.advanceTimersByTime(140))
  expect(document.body.textContent).toBe('')

  await render(<Column open />)
  // Set before the closing render, so the layout effect gets 0 ms and drops the content without a
  // timer.
  reduced = true
  await render(<Column open={false} />)
  expect(document.body.textContent).toBe('')
})

test('a number rolls in at every change after the first showing', async () => {
  const rolls = () => document.querySelector('.motion-roll')?.textContent
  const render = await show(<RollingNumber value={5} />)
  expect(rolls()).toBeUndefined()
  await render(<RollingNumber value={6} />)
  expect(rolls()).toBe('6')
  // Back to the very first value on purpose: once a change has been seen, `RollingNumber` keeps
  // rolling.
  await render(<RollingNumber value={5} />)
  expect(rolls()).toBe('5')
})
