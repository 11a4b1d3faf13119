// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { type AppState, getState, setState } from '../state/appState'
import { control, pressKey, show } from '../state/testPage'
import { useShortcuts } from './useShortcuts'

/**
 * The fake dialog carries just the role and data-state that onKeyDown looks for.
 */
function Page({ dialogOpen = false }) {
  useShortcuts()
  return (
    <>
      <input data-ui-id="field" />
      {dialogOpen && <div role="dialog" data-state="open" />}
    </>
  )
}

/**
 * Chosen so that each expected change differs from it. The hub starts as 'add', so the case for 4
 * also proves that 'pic' leaves it alone.
 */
const before: Partial<AppState> = { tab: 'tasks', hub: 'add', sidebarOpen: true, chatOpen: false }
beforeEach(() => setState(before))

const meta = { metaKey: true }
// A case without changes expects the state untouched and the key left to the browser. 6 and 0
// point to the indexes 5 and -1, where PLACE_KEYS has nothing.
test.each<{ key: string; held?: KeyboardEventInit; dialogOpen?: boolean; changes?: Partial<AppState> }>([
  { key: '1', changes: { tab: 'explore' } },
  { key: '3', changes: { tab: 'get', hub: 'get' } },
  { key: '4', changes: { tab: 'pic' } },
  { key: ',', changes: { tab: 'settings' } },
  { key: 'B', changes: { sidebarOpen: false } },
  { key: 'j', changes: { chatOpen: true } },
  { key: '6' },
  { key: '0' },
  { key: 'f' }, // no search field on this page
  { key: 'b', held: { ...meta, shiftKey: true } },
  { key: 'b', held: { ...meta, altKey: true } },
  { key: 'b', held: { ctrlKey: true } },
  { key: 'j', held: { ...meta, isComposing: true } },
  { key: 'b', dialogOpen: true },
])('$key with $held, dialog open: $dialogOpen', async ({ key, held = meta, dialogOpen, changes }) => {
  await show(<Page dialogOpen={dialogOpen} />)
  const event = await pressKey(control('field'), key, held)
  expect(getState()).toMatchObject({ ...before, ...changes })
  expect(event.defaultPrevented).toBe(changes !== undefined)
})

/**
 * The changing key replaces the whole element, so the focused input leaves the document.
 */
function Screen({ name }: { name: string }) {
  useShortcuts()
  return (
    <div key={name} data-shift="page">
      <input data-ui-id={name} />
    </div>
  )
}

test('Tab leads into the new screen when the old one took the keyboard with it', async () => {
  const render = await show(<Screen name="old" />)
  control('old').focus()
  await render(<Screen name="new" />)
  expect(document.activeElement).toBe(document.body)
  // The event is checked and not the active element, because onTab takes the tabindex away again
  // right after focusing the page.
  const focused = vi.fn()
  addEventListener('focusin', ({ target }) => focused(target), { once: true })
  await pressKey(document.body, 'Tab')
  expect(focused).toHaveBeenCalledWith(control('new').parentElement)
})
