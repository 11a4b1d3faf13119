// @vitest-environment happy-dom
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { control, isShown, press, pressKey, show } from '../../desktop/renderer/src/state/testPage'
import { en } from '../../desktop/renderer/src/words/guides'
import markdown from './everyLink.guide.md?raw'
import { GuideDock } from './GuideDock'
import {
  closeGuidePanel,
  guideStore,
  loadGuideProgress,
  registerGuideDoc,
  resetMarks,
  saveGuide,
} from './guideStore'
import { HelpHostProvider, registerGuideAction, setHelpMenu, setHelpPages } from './helpHost'

const words = en.guide
const tell = vi.fn()
const openPage = vi.fn()
/**
 * `isKeyboardUsed` answers false unless a test overrides it for a single call, so a keyboard press
 * has to be announced right before the press it is meant for.
 */
const host = { words, tell, isKeyboardUsed: vi.fn(() => false) }

beforeEach(async () => {
  // Forgets recorded calls but keeps implementations, so the default answer of `isKeyboardUsed`
  // survives from test to test.
  vi.clearAllMocks()
  // happy-dom does no layout and would measure elements as 0 by 0; a size of 9 by 9 lets a check
  // by size find them visible.
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 9, 9))
  // Loading comes before resetting: it names the storage key under which `resetMarks` then writes,
  // and it takes back the key `kept` that the last test sets.
  loadGuideProgress('progress')
  resetMarks('paint')
  closeGuidePanel()
  setHelpPages(openPage)
  registerGuideDoc({ id: 'paint', path: 'Paint.md', markdown, group: 'basics' })
  registerGuideDoc({ id: 'here', path: 'Here.md', markdown: '# Here', group: 'page', groupLabel: 'Mine' })
  // `unknown` has no registered guide, so the dock must cope with an id that leads to none.
  await show(
    <HelpHostProvider value={host}>
      <GuideDock ids={['paint', 'here', 'unknown']} floating />
    </HelpHostProvider>,
  )
  await press('open-help')
  await choose('guide-select', '[data-ai-instance="paint"]')
})

/**
 * The `!` quiets only the type checker: where nothing matches this still gives null, and the
 * checks for an absent ring rely on that.
 */
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
const pressWord = (key: string) =>
  act(async () => find(`[data-ui-id="guide-step-link"][data-ai-instance="paint:${key}"]`).click())

async function choose(menu: string, item: string) {
  // The menu is opened by key, and its item is then sought in the whole document. `^=` also
  // matches roles such as `menuitemradio`.
  await pressKey(control(menu), 'Enter')
  await act(async () => find(`[role^=menuitem]${item}`).click())
}

function place(attributes: Record<string, string>) {
  const element = document.body.appendChild(document.createElement('button'))
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value)
  return element
}
/** For what the guide does by itself. The page follows once it has come true. */
const until = (isTrue: () => void) => act(() => vi.waitFor(isTrue))

/** Waits until the guide points, and does what it says. */
async function pressPointed(element: HTMLElement) {
  // The ring comes some time after the press that asked for it, so it has to be awaited. The
  // pointerdown bubbles so that a listener above the element can hear it, and no click is needed
  // for the ring to go.
  await until(() => expect(find('.guide-ring')).not.toBeNull())
  await act(async () => element.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true })))
  expect(find('.guide-ring')).toBeNull()
}
/**
 * Reads the storage and not the store, which also proves that each mark was written at once.
 */
const done = () => JSON.parse(localStorage.getItem('progress')!).done.paint

test('one press leads on from word to word, past what not everybody has', async () => {
  const brush = place({ 'data-ui-id': 'brush' })
  // The pot comes into being only when its page is opened, so the guide has to open `pots` before
  // it can point there.
  openPage.mockImplementation(page => {
    if (page === 'pots') place({ 'data-ui-id': 'pot', 'data-ai-instance': 'Blue' })
  })
  await pressWord('16:1')
  expect(openPage).toHaveBeenLastCalledWith('paint box')
  await pressPointed(brush)
  expect(done()).toEqual(['16:1', '16:3'])

  await pressWord('17:1') // there is no lamp
  await until(() => expect(tell).toHaveBeenCalledWith(words.soft('the red pot')))
  expect(openPage).toHaveBeenLastCalledWith('pots')
  // Stands ready before the pot is pressed, because that press leads the guide straight on to the
  // corner.
  const corner = place({ 'data-ai-location': 'corner' })
  await pressPointed(control('pot'))
  await pressPointed(corner)
  expect(done()).toEqual(['16:1', '16:3', '17:1', '17:3', '18:1'])
  expect(control('guide-progress').textContent).toBe('✓')

  await choose('guide-doc-more', '[data-ui-id="help-menu-restart"]')
  expect(control('guide-progress').textContent).toBe('0/3')
  // `resetMarks` drops the guide's entry altogether, so nothing is left here, not even an empty
  // list.
  expect(done()).toBeUndefined()
})

test('the keyboard goes to what is pointed at, but never out of a field that is written in', async () => {
  const corner = place({ 'data-ai-location': 'corner' })
  host.isKeyboardUsed.mockReturnValueOnce(true)
  await pressWord('18:1')
  expect(document.activeElement).toBe(corner)

  const field = document.body.appendChild(document.createElement('textarea'))
  field.focus()
  // Even with the keyboard in use, the ring appears while the focus stays in the textarea.
  host.isKeyboardUsed.mockReturnValueOnce(true)
  await pressWord('18:1')
  expect(find('.guide-ring')).not.toBeNull()
  expect(document.activeElement).toBe(field)
})

test('a control that comes late leaves the keyboard where the member went meanwhile', async () => {
  // `wait` is in milliseconds: with 1 the search would be over before the test could move the
  // focus. The replacement adds no lines, so `18:1` still names the same word.
  const patient = markdown.replace('corner&wait=1', 'corner&wait=60000')
  await act(async () => registerGuideDoc({ ...guideStore.get().docs.paint!, markdown: patient }))
  host.isKeyboardUsed.mockReturnValueOnce(true)
  await pressWord('18:1')
  const next = find('[data-ui-id="guide-step-link"][data-ai-instance="paint:16:1"]')
  next.focus()
  // Placed only after the focus has moved, so the guide finds the corner when the member is
  // already elsewhere.
  place({ 'data-ai-location': 'corner' })
  await until(() => expect(find('.guide-ring')).not.toBeNull())
  expect(document.activeElement).toBe(next)
})

test('what cannot be shown is told: not there yet, or not there any more', async () => {
  await pressWord('18:1')
  // Keys here are the guide's id, `#` and the mark's key. Comparing the whole record also shows
  // that no other mark is left over.
  await until(() => expect(guideStore.get().transient).toEqual({ 'paint#18:1': 'waiting' }))
  expect(find('[role=status]').textContent).toContain(words.waiting('the corner'))
  await press('guide-got-it')
  expect(isShown('guide-got-it')).toBe(false)

  // `16:1` is still undone, so it is followed first and its page opens; only then is the brush
  // looked for. Skipping afterwards counts `16:3` as done, which is why both marks are kept.
  await pressWord('16:3') // the page before it comes first
  expect(openPage).toHaveBeenLastCalledWith('paint box')
  await until(() => expect(guideStore.get().transient).toEqual({ 'paint#16:3': 'missing' }))
  expect(find('[role=status]').textContent).toContain(words.missing('the brush'))
  await press('guide-skip')
  expect(done()).toEqual(['16:1', '16:3'])
})

test('choices stand in the address, and buttons run what the page knows', async () => {
  const chosen = () =>
    [...document.querySelectorAll<HTMLElement>('[aria-pressed=true]')].map(one => one.dataset.aiInstance)
  // The address holds no `colour` yet, so `guidePick` falls back to the recommended value. The
  // space was percent-encoded in the guide, since a link's address there cannot contain one.
  expect(chosen()).toEqual(['colour=sky blue'])
  await act(async () => find('[data-ai-instance="colour=red"]').click())
  expect(chosen()).toEqual(['colour=red'])
  expect(location.search).toBe('?colour=red')

  const hang = vi.fn()
  // Actions are looked up when a button is pressed. `hang` is known by then; the other button's
  // action is not, and the member is told so with the button's label.
  registerGuideAction('hang', hang)
  await press('mock-hang')
  expect(hang).toHaveBeenCalledOnce()
  await press('mock-burn')
  expect(tell.mock.calls).toEqual([[words.actionMissing('burn it')]])
})

test('the panel lists the guides of its screen, and a guide has the menu of its page', async () => {
  const again = vi.fn()
  await act(async () => setHelpMenu('paint', [{ id: 'again', label: 'Again', onSelect: again }]))
  await choose('guide-doc-more', '[data-ui-id="help-menu-again"]')
  expect(again).toHaveBeenCalledOnce()
  await pressKey(control('guide-select'), 'Enter')
  const options = [...document.querySelectorAll('[data-ui-id="guide-option"]')].map(one => one.textContent)
  // The order follows `GROUP_ORDER`, page before basics, although `paint` comes first in the
  // dock's ids. `Here` has no steps and so no count, and its `groupLabel` replaces the group's
  // usual name.
  expect(options).toEqual(['Mine · Here', 'Lumaquill basics · Paint a picture0/3'])
})

test('a changed guide shows at once, and who changed it hears when it was not saved', async () => {
  const save = () => Promise.reject(new Error('The disk is full'))
  const doc = guideStore.get().docs.paint!
  await act(async () => registerGuideDoc({ ...doc, save }))
  // `saveGuide` registers the new text before it awaits `save`, so the new title stays although
  // the promise rejects.
  await act(() => expect(saveGuide('paint', '# Paint anew')).rejects.toThrow('The disk is full'))
  expect(control('guide-select').textContent).toContain('Paint anew')
})

// In the first row the number 1 is dropped from both lists, and `b` goes entirely because it is no
// list. The second row is broken JSON, which counts as no progress.
test.each([
  ['{"done":{"a":["7:1",1],"b":"7:1"},"greeted":[1,"x"]}', { done: { a: ['7:1'] }, greeted: ['x'] }],
  ['{"done":', { done: {}, greeted: [] }],
])('progress kept as %s', async (kept, progress) => {
  localStorage.setItem('kept', kept)
  await act(async () => loadGuideProgress('kept'))
  expect(guideStore.get().progress).toEqual(progress)
})
