// @vitest-environment happy-dom
import { EditorView } from '@codemirror/view'
import { Star } from 'lucide-react'
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import type { FolderEntry } from '../../../../../kits/folder/entries'
import { control, fakeBridge, isShown, press, pressKey, show } from '../../state/testPage'
import { loadEditor } from './DocView'
import { FolderFiles, type FolderFilesProps } from './FolderFiles'

const file = (name: string): FolderEntry => ({ name, path: name, isDirectory: false })
const folder = (name: string): FolderEntry => ({ name, path: name, isDirectory: true, children: [] })
/**
 * All six lie at the top, so path and name are equal. The order is neither alphabetical nor
 * folders first, so a view that sorted them would differ from this array.
 */
const ENTRIES = [
  file('Trip.md'),
  file('notes.md'),
  file('a.txt'),
  file('project.json'),
  folder('Shots'),
  folder('Music'),
]
const nothing = () => {}

/**
 * The overrides are spread last and win over every default. There is no onSaveDoc among the
 * defaults, so a document can only be read unless a test passes one.
 */
const files = (more: Partial<FolderFilesProps>) => (
  <FolderFiles
    dir="p_1"
    name="Trip"
    entries={ENTRIES}
    current="Trip.md"
    ownFiles={['project.json']}
    location="files"
    root={null}
    video={null}
    onAddFiles={nothing}
    onDuplicateFile={nothing}
    onRenameFile={nothing}
    onDeleteFile={nothing}
    {...more}
  />
)

const items = () => [...document.querySelectorAll<HTMLElement>('[data-ui-id=folder-explorer-item]')]
/**
 * The event has to bubble, because React listens further up than the item. A dblclick comes here
 * without the clicks that precede it in a browser, so it selects nothing by itself. A constructed
 * click has a detail of 0, which the explorer takes for one made by keyboard, so the focus is not
 * moved to its region.
 */
const mouse = (type: string, path: string, held: MouseEventInit = {}) =>
  act(async () => {
    const item = items().find(({ dataset }) => dataset.aiInstance === path)!
    item.dispatchEvent(new MouseEvent(type, { bubbles: true, ...held }))
  })
/**
 * Both keys are held, so it does not matter which of them the platform uses for adding to a
 * selection.
 */
const SEVERAL = { ctrlKey: true, metaKey: true }
const menu = () =>
  [...document.querySelectorAll<HTMLElement>('[role=menuitem]')].map(({ dataset }) =>
    dataset.uiId!.replace('more-menu-', ''),
  )

test('the owner may open folders and its own files itself, and keep the order', async () => {
  const onOpenOwnDoc = vi.fn()
  const reorder = { canMove: () => true, move: nothing }
  await show(files({ onOpenOwnDoc, onOpenFolder: ({ name }) => name === 'Shots', reorder }))
  expect(items().map(({ dataset }) => dataset.aiInstance)).toEqual(ENTRIES.map(({ path }) => path))

  // Trip.md is the current document and project.json is in ownFiles, so both go to onOpenOwnDoc:
  // two calls. Shots is answered with true and not entered, which is why the title is still Trip.
  for (const path of ['Trip.md', 'project.json', 'Shots']) await mouse('dblclick', path)
  expect(onOpenOwnDoc).toHaveBeenCalledTimes(2)
  expect([isShown('folder-files-name'), control('folder-explorer-title').textContent]).toEqual([
    false,
    'Trip',
  ])

  // The opposite cases: a.txt is not the folder's own and opens in place, and Music is answered
  // with false, so the explorer enters it.
  await mouse('dblclick', 'a.txt')
  await press('folder-files-back')
  await mouse('dblclick', 'Music')
  expect(control('folder-explorer-title').textContent).toBe('Music')
})

test('the owner hears what is picked, adds to the menu of one entry and has its own for several', async () => {
  const [onSelectionChange, star, trash] = [vi.fn(), vi.fn(), vi.fn()]
  const given: Partial<FolderFilesProps> = {
    onSelectionChange,
    selectionMenu: picked => ({ delete: () => trash(picked) }),
    itemActions: ({ path }) => [
      { id: 'star', label: 'Star', icon: Star, onSelect: () => star(path) },
      { id: 'unstar', label: 'Unstar', icon: Star, onSelect: () => star(null), disabled: true },
    ],
  }
  const render = await show(files(given))
  await mouse('click', 'notes.md')
  await mouse('click', 'a.txt', SEVERAL)
  await mouse('contextmenu', 'a.txt')
  expect(menu()).toEqual(['delete'])
  await press('more-menu-delete')
  // The outer array holds the calls, the next one the arguments of a call, and the innermost the
  // picked entries in the order of picking.
  expect(trash.mock.calls).toEqual([[[file('notes.md'), file('a.txt')]]])

  // With notes.md gone only a.txt is still picked. One pick is too few for selectionMenu, so the
  // entry's own menu appears, with the added actions in the middle.
  await render(files({ ...given, entries: ENTRIES.filter(({ path }) => path !== 'notes.md') }))
  await mouse('contextmenu', 'a.txt')
  expect(menu()).toEqual(['rename', 'open-here', 'star', 'unstar', 'duplicate', 'open', 'reveal', 'delete'])
  // The disabled action is pressed first: had it run, the calls below would begin with null. The
  // menu also has to stay open for star to be pressed next.
  await press('more-menu-unstar')
  await press('more-menu-star')
  expect(star.mock.calls).toEqual([['a.txt']])

  const told = onSelectionChange.mock.calls.map(([picked]) => picked.map(({ path }: FolderEntry) => path))
  // The first list comes from current, before any click. Neither right-click adds one, since a.txt
  // was already picked, and the last list comes from the changed entries alone.
  expect(told).toEqual([['Trip.md'], ['notes.md'], ['notes.md', 'a.txt'], ['a.txt']])
})

test('a toolbar host holds the controls of the explorer, or the bar of an opened file', async () => {
  const toolbarHost = document.body.appendChild(document.createElement('div'))
  // Looks inside the host only: while a file is open, the hidden explorer still draws its own
  // controls in their usual place.
  const held = () =>
    ['folder-explorer-back', 'folder-files-back'].filter(id =>
      toolbarHost.querySelector(`[data-ui-id=${id}]`),
    )
  await show(files({ toolbarHost }))
  expect(held()).toEqual(['folder-explorer-back'])
  expect(toolbarHost.firstElementChild!.getAttribute('data-ai-location')).toBe('files-toolbar')
  await mouse('dblclick', 'a.txt')
  expect(held()).toEqual(['folder-files-back'])
  await press('folder-files-back')
  expect(held()).toEqual(['folder-explorer-back'])
})

test('without a way to save a document can only be read, and what is unsaved waits for one', async () => {
  fakeBridge({ projectFileText: async () => 'Pack' })
  await loadEditor()
  const field = () => control('project-doc-text')
  const text = () => EditorView.findFromDOM(field())!.state.doc.toString()
  // A save that is always refused leaves the typed line unsaved.
  const render = await show(files({ onSaveDoc: () => Promise.reject(new Error('The disk is full')) }))
  await mouse('dblclick', 'notes.md')
  await pressKey(field(), 'Enter')
  expect(text()).toBe('\nPack')

  // The key of the view changes from "write notes.md" to "read notes.md", so a new view starts
  // with the text from the bridge, and Enter does not change it.
  await render(files({}))
  await pressKey(field(), 'Enter')
  expect([text(), field().getAttribute('aria-readonly')]).toEqual(['Pack', 'true'])

  // The key changes back and a third view begins. Nothing is typed into it, so the text saved on
  // leaving must have outlived the first view.
  const onSaveDoc = vi.fn(async () => {})
  await render(files({ onSaveDoc }))
  await press('folder-files-back')
  expect(onSaveDoc.mock.calls).toEqual([['notes.md', '\nPack']])
})
