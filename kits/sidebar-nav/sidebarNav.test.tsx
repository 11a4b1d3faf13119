// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { control, isShown, press, show } from '../../desktop/renderer/src/state/testPage'
import { storeOf, useSidebarFold } from './foldStore'
import { SidebarGroup, SidebarGroupTitle } from './SidebarGroup'
import { SidebarNav } from './SidebarNav'
import { SidebarRow } from './SidebarRow'

// Each case needs a key of its own: storeOf reads the storage once for a key and then answers from
// memory. Text that does not parse and JSON that is no list both give an empty list, while a list
// loses just the entries that are not strings.
test.each([
  ['broken', '["a"', []],
  ['not a list', '{"a":1}', []],
  ['mixed', '["a",1]', ['a']],
])('stored folds that are %s', (key, text, list) => {
  localStorage.setItem(key, text)
  expect(storeOf(key).list).toEqual(list)
})

/**
 * Every copy uses the same storage key and group id, so all share one fold; `uiId` merely tells
 * the copies apart.
 */
function Group({ uiId }: { uiId: string }) {
  const [folded, onToggle] = useSidebarFold('folds', 'projects')
  return (
    <SidebarGroup title="Projects" uiId={uiId} fold={{ folded, onToggle, label: folded ? 'Show' : 'Hide' }}>
      <SidebarRow label="Trip" uiId={`${uiId}-row`} actions={<button type="button">More</button>} />
    </SidebarGroup>
  )
}

test('a fold in one place folds everywhere and is kept; the rail shows the rows all the same', async () => {
  const render = await show([<Group key="1" uiId="one" />, <Group key="2" uiId="two" />])
  await press('one-title-toggle')
  expect([isShown('one-row'), isShown('two-row')]).toEqual([false, false])
  expect(control('two-title-toggle').getAttribute('aria-expanded')).toBe('false')
  expect(localStorage.getItem('folds')).toBe('["projects"]')

  // The fold is still stored as folded here, so the row can appear only because the rail overrides
  // it.
  await render(
    <SidebarNav rail>
      <Group uiId="rail" />
    </SidebarNav>,
  )
  expect(isShown('rail-title')).toBe(false)
  expect(control('rail-row').textContent).toBe('')
  expect(control('rail-row').querySelector('button')?.getAttribute('aria-label')).toBe('Trip')
})

test('a title opens by a middle click only when it opens at all', async () => {
  const onOpen = vi.fn()
  const render = await show(<SidebarGroupTitle title="Folder" openUiId="open" onOpen={onOpen} />)
  // Sends `auxclick` itself, as that is the event the title listens to for the middle button.
  const middle = () => control('open').dispatchEvent(new MouseEvent('auxclick', { button: 1, bubbles: true }))
  middle()
  expect(onOpen).toHaveBeenCalledTimes(1)
  await render(<SidebarGroupTitle title="Folder" openUiId="open" />)
  expect((control('open') as HTMLButtonElement).disabled).toBe(true)
})
