// @vitest-environment happy-dom
import { act, type MouseEvent } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { DropdownMenuItem } from '../components/ui/dropdownMenu'
import { PointerMenu } from '../components/ui/pointerMenu'
import { control, fakeBridge, press, pressKey, show } from '../state/testPage'
import { cardsIn, useCardPicking } from './useCardPicking'
import { useTabStop } from './useTabStop'
import { withUndo } from './withUndo'

const items = ['a', 'b', 'c', 'd'].map(id => ({ id }))
const onEscape = vi.fn()
const onOpen = vi.fn()
/**
 * Written at each render of the pane: the ids of the picked cards, sorted and joined, so that a
 * test can compare them as one text.
 */
let picked: string

/**
 * Puts picking and the tab stop on one area, as both work on the same cards. A click opens a card
 * only if `clickCard` did not take it for picking.
 */
function Pane({ shown = items, held }: { shown?: typeof items; held?: boolean }) {
  const picking = useCardPicking(shown, undefined, onEscape, held)
  picked = [...picking.picked].sort().join('')
  const ids = shown.map(({ id }) => id)
  const { stop, onFocus } = useTabStop(picking.area, ids, null)
  return (
    <div ref={picking.area} onClickCapture={picking.onClickCapture} data-ui-id="pane">
      {shown.map(({ id }) => (
        <button
          key={id}
          type="button"
          data-card={id}
          tabIndex={id === stop ? 0 : -1}
          onFocus={onFocus}
          data-ui-id={id}
          onClick={(event: MouseEvent) => picking.clickCard(event, id) || onOpen(id)}
        />
      ))}
    </div>
  )
}
/**
 * The event has to bubble, because React listens at the root and not on the button. `held` carries
 * the modifier keys.
 */
const click = (id: string, held: MouseEventInit) =>
  act(async () => {
    control(id).dispatchEvent(new globalThis.MouseEvent('click', { bubbles: true, ...held }))
  })

beforeEach(() => {
  // A fresh bridge and empty call lists, since the mocks are shared by all tests here.
  fakeBridge({})
  vi.clearAllMocks()
})

test('picks as a file manager does', async () => {
  const render = await show(<Pane />)
  await click('b', { shiftKey: true })
  expect(picked).toBe('b')
  // The range runs from the card clicked before, 'b', to 'd' and takes in 'c' between them.
  await click('d', { shiftKey: true })
  expect(picked).toBe('bcd')
  await click('c', { metaKey: true })
  expect(picked).toBe('bd')
  // 'c', just dropped, is picked again and 'd' stays. A range that still began at 'b' would have
  // left 'c' out.
  await click('a', { shiftKey: true })
  expect(picked).toBe('abcd')
  // A plain press opens the card and leaves the pick as it was.
  await press('c')
  expect([picked, onOpen.mock.calls]).toEqual(['abcd', [['c']]])
  // Cards that are no longer shown leave the pick: of 'abcd' only 'a' and 'b' remain.
  await render(<Pane shown={items.slice(0, 2)} />)
  expect(picked).toBe('ab')
  await press('pane')
  expect(picked).toBe('')
})

test('what is being exported stays picked', async () => {
  await show(<Pane held />)
  // With `held` neither Escape nor a press on the empty pane lets go of the pick, though both
  // would clear it otherwise.
  await click('b', { shiftKey: true })
  await pressKey(document.body, 'Escape')
  await press('pane')
  expect(picked).toBe('b')
})

test('keys on a card pick and never reach the player beside it', async () => {
  const player = vi.fn()
  // On the window, where a bubbling key arrives last, so a call here means that nothing stopped
  // the key on its way.
  addEventListener('keydown', player)
  await show(<Pane />)
  await act(async () => control('b').focus())
  await pressKey(control('b'), ' ', { code: 'Space' })
  expect(picked).toBe('b')
  await pressKey(control('b'), 'a', { metaKey: true })
  expect(picked).toBe('abcd')
  // The first Escape only empties the pick. The second finds nothing picked and goes to
  // `onEscape`. Neither gets through to the player.
  await pressKey(document.body, 'Escape')
  expect([picked, onEscape.mock.calls.length]).toEqual(['', 0])
  await pressKey(document.body, 'Escape')
  expect([onEscape.mock.calls.length, player.mock.calls.length]).toEqual([1, 0])
  // A key that picking has no use for does arrive, which also proves that the listener was working
  // all along.
  await pressKey(document.body, 'ArrowLeft')
  expect(player).toHaveBeenCalledTimes(1)
  // The window outlasts the test, so the listener has to be taken off by hand.
  removeEventListener('keydown', player)
})

test('Tab stops at one card, and a card that goes leaves the keyboard to its neighbour', async () => {
  const render = await show(<Pane />)
  const stops = () => items.filter(({ id }) => control(id)?.tabIndex === 0).map(({ id }) => id)
  // Before any card had the focus, the first one is the stop.
  expect(stops()).toEqual(['a'])
  await act(async () => control('b').focus())
  await pressKey(control('b'), 'Delete')
  expect(stops()).toEqual(['b'])
  // The focus was on 'b' when it went, so it passes to 'c', the next card, and does not fall back
  // to the page.
  await render(<Pane shown={items.filter(({ id }) => id !== 'b')} />)
  expect((document.activeElement as HTMLElement).dataset.card).toBe('c')
})

test('the button that opened a menu chooses nothing where it is let go, and an entry it was drawn to', async () => {
  const choose = vi.fn()
  await show(
    <PointerMenu at={{ x: 100, y: 100 }} onClose={() => {}}>
      <DropdownMenuItem data-ui-id="trash" onSelect={choose} />
    </PointerMenu>,
  )
  const letGo = (clientY: number) =>
    act(async () => {
      control('trash').dispatchEvent(new PointerEvent('pointerup', { clientX: 101, clientY, bubbles: true }))
    })
  // The menu opened at 100, 100. Letting go at 101, 106 is about 6 pixels away and still belongs
  // to the press that opened it; 130 is some 30 pixels down and counts as a choice.
  await letGo(106)
  expect(choose).not.toHaveBeenCalled()
  await letGo(130)
  expect(choose).toHaveBeenCalledTimes(1)
})

test('a frame picks what it touches by more than an edge', () => {
  const cards = [0, 10, 20].map(left => ({ id: String(left), left, top: 0, right: left + 10, bottom: 10 }))
  // Drawn from the lower right to the upper left, the frame covers 5 to 20 across and 8 to 12
  // down. It overlaps the first two cards, but meets the third only at its edge, 20.
  expect(cardsIn(cards, { x0: 20, y0: 12, x1: 5, y1: 8 })).toEqual(['0', '10'])
})

test('work waits for its undo, and starts at once when the page goes', () => {
  vi.useFakeTimers()
  const start = () => {
    const action = { message: 'Gone', undo: 'Undo', hide: vi.fn(), unhide: vi.fn(), go: vi.fn() }
    withUndo(action)
    return action
  }
  const timed = start()
  expect(timed.hide).toHaveBeenCalled()
  // The wait is 10,000 ms: nothing has started one millisecond before, and the next one starts it.
  vi.advanceTimersByTime(9999)
  expect(timed.go).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(timed.go).toHaveBeenCalledTimes(1)

  const both = [start(), start()]
  // Leaving the page starts all waiting work, not just the latest.
  dispatchEvent(new Event('pagehide'))
  expect(both.map(({ go }) => go.mock.calls.length)).toEqual([1, 1])
  // Running out the timers must not start the same work a second time.
  vi.runAllTimers()
  expect(both.map(({ go }) => go.mock.calls.length)).toEqual([1, 1])
  vi.useRealTimers()
})
