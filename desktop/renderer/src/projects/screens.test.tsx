// @vitest-environment happy-dom
import { EditorView } from '@codemirror/view'
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import type { Project } from '../../../../shared/server/projects'
import { getState, setState } from '../state/appState'
import { control, fakeBridge, isShown, pressKey, show } from '../state/testPage'
import { DropAnywhere } from './DropAnywhere'
import { DocView } from './folder/DocView'
import { ProjectName } from './ProjectHeader'
import { RunPage } from './RunPage'
import { SetupPanel } from './setup/SetupPanel'
import type { SetupView } from './setup/useSetupView'

/**
 * Renders single project screens against a fake bridge and checks what a member sees and what
 * reaches the bridge. The same rhythm runs through the tests: set the bridge and app state, show a
 * component, act on it inside `act` so that React settles, then read the page, the state or the
 * recorded calls. App state is shared between the tests, so the renaming tests set
 * `renamingProject` themselves before they render. The document tests also have to wait for the
 * editor, which is imported on demand.
 */
const project = { id: 'a', name: 'Trip' } as Project

function type(field: HTMLElement, text: string) {
  const element = field as HTMLInputElement | HTMLTextAreaElement
  // React keeps its own record of a field's value through a setter on the element itself.
  // Assigning `element.value` would update that record too, and the input event would then look
  // like no change. The prototype's setter goes around it, so the handler runs.
  const setter = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(element), 'value')!.set!
  return act(async () => {
    setter.call(element, text)
    element.dispatchEvent(new Event('input', { bubbles: true }))
  })
}

// The name goes out as typed, spaces included, but it is compared without them: ' Trip ' equals
// the present name 'Trip' and sends nothing, just as a blank one does.
test.each([
  { typed: ' New ', key: 'Enter', sent: [['a', ' New ']] },
  { typed: ' Trip ', key: 'Enter', sent: [] },
  { typed: '  ', key: 'Enter', sent: [] },
  { typed: 'New', key: 'Escape', sent: [] },
])('a name "$typed" ended with $key', async ({ typed, key, sent }) => {
  // Even the answer 'taken' must end the renaming, as the last line expects.
  const renameProject = vi.fn(async () => 'taken' as const)
  fakeBridge({ renameProject })
  setState({ renamingProject: 'a' })
  await show(<ProjectName project={project} />)
  const field = control('project-title-input')
  await type(field, typed)
  await pressKey(field, key)
  // Leaving the field follows the key, as it does when the field goes away. It must neither send
  // the name a second time nor save what Escape gave up.
  await act(async () => field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })))
  expect(renameProject.mock.calls).toEqual(sent)
  expect(getState().renamingProject).toBeNull()
})

test('a page that takes the field away ends the renaming', async () => {
  setState({ renamingProject: 'a' })
  const render = await show(<ProjectName project={project} />)
  expect(getState().renamingProject).toBe('a')
  await render(null)
  expect(getState().renamingProject).toBeNull()
})

/** The editor comes with the first document. */
const editorIsThere = () => act(() => vi.dynamicImportSettled())
/**
 * Call it only once `editorIsThere` has settled; before that there is no editor to find.
 */
const written = () => EditorView.findFromDOM(control('project-doc-text'))!
const write = (text: string) =>
  act(async () => {
    // The change spans the whole document, so the text replaces what was there instead of being
    // added to it.
    const { state, dispatch } = written()
    dispatch({ changes: { from: 0, to: state.doc.length, insert: text } })
  })

const doc = { dir: 'a', path: 'a.md', instance: 'a/a.md', video: null, elsewhere: 'Not here' }

test('a text that cannot be read offers no page to write on, until it can', async () => {
  let file: string | null = null
  fakeBridge({ projectFileText: async () => file })
  const render = await show(<DocView {...doc} modifiedAt={1} onSave={async () => {}} />)
  expect(document.body.textContent).toBe('Not here')
  // The file alone is not watched here: the new `modifiedAt` in the next render is what makes the
  // view read it again.
  file = 'Back'
  await render(<DocView {...doc} modifiedAt={2} onSave={async () => {}} />)
  await editorIsThere()
  expect(written().state.doc.toString()).toBe('Back')
})

test('a text that is refused, or changed by somebody else meanwhile, is never lost', async () => {
  vi.useFakeTimers()
  let file = 'Old'
  let accepts = false
  const onSave = async (_path: string, text: string) => {
    if (!accepts) throw new Error('Refused')
    file = text
  }
  fakeBridge({ projectFileText: async () => file })
  const editor = (modifiedAt: number) => <DocView {...doc} modifiedAt={modifiedAt} onSave={onSave} />
  const shown = () => written().state.doc.toString()
  // Long enough for the delayed save to be tried. The async form also lets the promises between
  // the timers settle.
  const later = () => act(async () => vi.advanceTimersByTimeAsync(600))
  const render = await show(editor(1))
  await editorIsThere()
  await write('Mine')
  await later()
  expect([shown(), file]).toEqual(['Mine', 'Old'])
  // Taking the view away and bringing it back shows that the refused text outlives the component,
  // though the file still says 'Old'.
  await render(null)
  await render(editor(1))
  await editorIsThere()
  expect(shown()).toBe('Mine')

  // Saving works from here on, so only the newer file can hold the text back. 'Theirs' stays until
  // the member presses the button in the alert.
  accepts = true
  file = 'Theirs'
  await render(editor(2))
  await write('Mine too')
  await later()
  expect([shown(), file]).toEqual(['Mine too', 'Theirs'])
  await act(async () => document.querySelector<HTMLElement>('[role=alert] button')!.click())
  expect(file).toBe('Mine too')
  expect(document.querySelector('[role=alert]')).toBeNull()
  vi.useRealTimers()
})

const dragOver = (target: EventTarget, ...types: (string | null)[]) =>
  act(async () => {
    // A null type makes an item that is no file, such as dragged text; an empty one makes a file
    // whose type is not known.
    const items = types.map(type => ({ kind: type === null ? 'string' : 'file', type: type ?? 'text/plain' }))
    target.dispatchEvent(Object.assign(new Event('dragover', { bubbles: true }), { dataTransfer: { items } }))
  })
/**
 * The result follows the order of this list, not that of the page.
 */
const targets = () => ['get', 'pic', 'add'].filter(id => isShown(`drop-${id}`))

test('what a drag over the window offers, and that it goes with the drag', async () => {
  fakeBridge({})
  await show(
    <>
      <DropAnywhere />
      <div data-ui-id="get-start">
        <p id="inner" />
      </div>
    </>,
  )
  await dragOver(document.body, null)
  expect(targets()).toEqual([])
  await dragOver(document.body, 'image/png', 'image/jpeg')
  expect(targets()).toEqual(['pic'])
  // One file of unknown type is enough to take the offer from 'pic' to 'get' and 'add'.
  await dragOver(document.body, 'image/png', '')
  expect(targets()).toEqual(['get', 'add'])
  // `#inner` lies within `get-start`, and over that area no target is offered.
  await dragOver(document.querySelector('#inner')!, 'video/mp4')
  expect(targets()).toEqual([])
  for (const [event, relatedTarget, isOver] of [
    ['dragleave', document.body, false], // from one element to the next
    ['dragleave', null, true],
    ['mousemove', null, true], // the drag was cancelled
  ] as const) {
    // Each round needs a new drag, because the round before may have ended it.
    await dragOver(document.body, 'video/mp4')
    await act(async () => void dispatchEvent(Object.assign(new Event(event), { relatedTarget })))
    expect(isShown('drop-anywhere')).toBe(!isOver)
  }
})

// A browser drops nothing on what did not accept the pointer's way onto it, and a drop may follow at once.
test('the start page takes a drop as soon as the pointer is on any part of it', async () => {
  fakeBridge({})
  await show(<RunPage tool="pic" />)
  // `defaultPrevented` can only turn true on a cancelable event.
  const enter = new Event('dragenter', { bubbles: true, cancelable: true })
  Object.assign(enter, { dataTransfer: { types: ['Files'] } })
  await act(async () => control('project-add').dispatchEvent(enter))
  expect(enter.defaultPrevented).toBe(true)
})

test('a video whose effects another computer has found shows how they are extracted', async () => {
  fakeBridge({})
  // With no step in `local` there is no note, and with no `current` the details draw nothing, so
  // the text must come from the recipe.
  const view = { stage: 'extracting', picture: false, local: {}, part: { from: 0, to: 3 }, current: null }
  await show(<SetupPanel view={view as SetupView} />)
  expect(document.body.textContent).toContain('Warming up the oven')
})
