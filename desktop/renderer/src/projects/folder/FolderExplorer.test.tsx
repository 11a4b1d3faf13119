// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import type { FolderEntry } from '../../../../../kits/folder/entries'
import type { Reorder } from '../../../../../kits/folder/itemDrag'
import { control, isShown, press, pressKey, show } from '../../state/testPage'
import { FolderExplorer, type FolderExplorerProps } from './FolderExplorer'

const entryOf = (name: string): FolderEntry => ({ name, path: name, isDirectory: false })
const nothing = () => {}

/**
 * The names are out of alphabetical order on purpose, so the owner's order can be told from one
 * sorted by name. `more` comes last and wins over the defaults.
 */
const explorer = (reorder?: Reorder, more?: Partial<FolderExplorerProps>) => (
  <FolderExplorer
    name="Trip"
    entries={['c.png', 'a.png', 'b.png'].map(entryOf)}
    current=""
    location="files"
    root={null}
    onOpen={nothing}
    onAddFiles={nothing}
    onReveal={nothing}
    actionsOf={() => ({})}
    reorder={reorder}
    {...more}
  />
)

const items = () => [...document.querySelectorAll<HTMLElement>('[data-ui-id=folder-explorer-item]')]
const names = () => items().map(item => item.dataset.aiInstance)
const item = (name: string) => items().find(({ dataset }) => dataset.aiInstance === name)!

/** Each entry is 100 px wide. Answers whether the entry took the event. */
async function drag(type: string, name: string, clientX = 0) {
  // A plain event lacks the fields of a drag, so they are put on it by hand, and so is the entry's
  // box, as no layout is done here.
  const event = new Event(type, { bubbles: true, cancelable: true })
  const dataTransfer = { types: ['text/plain'], items: [], setData: nothing }
  Object.assign(event, { dataTransfer, clientX, clientY: 0, relatedTarget: null })
  item(name).getBoundingClientRect = () => new DOMRect(0, 0, 100, 100)
  await act(async () => void item(name).dispatchEvent(event))
  // For `dragover`, true means the entry would take the drop; for `dragstart`, true means the drag
  // was refused.
  return event.defaultPrevented
}
const line = (name: string) => item(name).dataset.dropLine

test('entries are dragged where the owner of the folder keeps their order, and only then', async () => {
  const move = vi.fn()
  // Allows every target but b.png.
  await show(explorer({ canMove: (_moving, { name }) => name !== 'b.png', move }))
  expect(names()).toEqual(['c.png', 'a.png', 'b.png'])
  expect(await drag('dragstart', 'c.png')).toBe(false)
  // Neither the dragged entry itself nor a target that `canMove` refuses takes the drop.
  expect([await drag('dragover', 'c.png'), await drag('dragover', 'b.png')]).toEqual([false, false])
  // The middle still counts as the first half: at 50 of 100 px the line stands before the entry,
  // at 51 after it.
  expect([await drag('dragover', 'a.png', 50), line('a.png')]).toEqual([true, 'before'])
  expect([await drag('dragover', 'a.png', 51), line('a.png')]).toEqual([true, 'after'])
  await drag('drop', 'a.png', 51)
  // The last argument says that the entry goes after the target, as the line showed.
  expect(move.mock.calls).toEqual([[entryOf('c.png'), entryOf('a.png'), true]])
  // The drop ends the drag: the line is gone, and a further `dragover` finds nothing being
  // dragged.
  expect([line('a.png'), await drag('dragover', 'a.png')]).toEqual([undefined, false])

  // Sorted by the member, they lie in another order than the owner's.
  await press('folder-explorer-view-list')
  await press('folder-explorer-sort-name')
  expect(names()).toEqual(['a.png', 'b.png', 'c.png'])
  // The entry is still there to be grabbed, but the start of the drag is now prevented.
  expect(await drag('dragstart', 'c.png')).toBe(true)
})

test('without an order of their own entries stay where they are', async () => {
  await show(explorer())
  expect(items().some(({ draggable }) => draggable)).toBe(false)
})

async function search(text: string) {
  await press('folder-explorer-search-open')
  const field = control('folder-explorer-search') as HTMLInputElement
  await act(async () => {
    // React notes values set on the field itself and would then ignore the event as no change. The
    // setter of the prototype goes past that.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })
}

test('a search in a list that was scrolled down shows what it finds first', async () => {
  await show(explorer())
  const list = control('folder-explorer-icons')
  // Stands for a member who has scrolled down; the search has to bring this back to 0.
  list.scrollTop = 500
  await search('png')
  expect([names().length, list.scrollTop]).toEqual([3, 0])
})

test('Escape closes a menu first, then the search, then the explorer, if its owner lets it be closed', async () => {
  const onClose = vi.fn()
  const render = await show(explorer())
  expect(isShown('folder-explorer-close')).toBe(false)
  // With nothing to close, the key is left unhandled for the page around.
  expect((await pressKey(item('a.png'), 'Escape')).defaultPrevented).toBe(false)

  // Renders the same explorer again, now with an owner that lets it be closed and an entry that
  // has a menu.
  await render(explorer(undefined, { onClose, actionsOf: () => ({ reveal: nothing }) }))
  await search('a.')
  await act(async () => void item('a.png').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true })))
  await pressKey(control('more-menu-reveal'), 'Escape')
  // The first Escape took just the menu: the search still narrows the list to one entry.
  expect([isShown('more-menu-reveal'), names()]).toEqual([false, ['a.png']])
  const field = () => control('folder-explorer-search')
  await act(async () => field().focus())
  await pressKey(field(), 'Escape')
  // The second one ended the search, so all three entries are back and the owner has not been
  // called.
  expect([names().length, onClose.mock.calls.length]).toEqual([3, 0])

  // With no menu and no search left, each way closes: Escape in the field, Escape on an entry and
  // the button, three calls in all.
  await pressKey(field(), 'Escape')
  await pressKey(item('a.png'), 'Escape')
  await press('folder-explorer-close')
  expect(onClose).toHaveBeenCalledTimes(3)
})
