// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { control, isShown, press, pressKey, show } from '../../state/testPage'
import { Button } from './button'
import { CheckMark } from './checkMark'
import { ConfirmHost, confirmAsk } from './confirm'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from './dropdownMenu'
import { Segmented } from './segmented'

const options = ['a', 'b', 'c'].map(id => ({ id, label: id }))

// Arrows wrap around at both ends. With no option chosen the count starts from index -1: a step
// forward gives 0, 'a', and a step back gives (-1 - 1 + 3) % 3 = 1, 'b'. Other keys choose
// nothing.
test.each([
  { value: 'a', key: 'ArrowRight', chosen: 'b' },
  { value: 'c', key: 'ArrowDown', chosen: 'a' },
  { value: 'a', key: 'ArrowUp', chosen: 'c' },
  { value: 'none', key: 'ArrowRight', chosen: 'a' },
  { value: 'none', key: 'ArrowLeft', chosen: 'b' },
  { value: 'a', key: 'Enter', chosen: undefined },
])('segmented choice at $value: $key chooses $chosen', async ({ value, key, chosen }) => {
  const onChange = vi.fn()
  await show(<Segmented value={value} options={options} onChange={onChange} label="Letter" uiId="letter" />)
  const event = await pressKey(control('letter'), key)
  expect(onChange.mock.calls).toEqual(chosen ? [[chosen]] : [])
  // A key that chooses must not scroll the page as well, and one that does not must keep its usual
  // effect.
  expect(event.defaultPrevented).toBe(chosen !== undefined)
  if (chosen) expect(document.activeElement).toBe(control(`letter-${chosen}`))
  // Tab stops at the chosen option alone. With none chosen all stay reachable, or the keyboard
  // could not get in. The value is still the old one here, as the mock does not change it.
  expect(options.map(({ id }) => control(`letter-${id}`).tabIndex)).toEqual(
    value === 'none' ? [0, 0, 0] : options.map(({ id }) => (id === value ? 0 : -1)),
  )
})

test('a button around a link is the link, with the look of a button', async () => {
  await show(
    <Button asChild variant="brand" data-ui-id="site">
      <a href="https://lumaquill.example">Site</a>
    </Button>,
  )
  expect(control('site').tagName).toBe('A')
  expect(control('site').dataset.variant).toBe('brand')
  // No button may be left around the link, since one interactive element inside another is invalid
  // HTML.
  expect(document.querySelectorAll('button').length).toBe(0)
})

test('a check mark counts as checked unless told otherwise', async () => {
  await show(
    <>
      <CheckMark />
      <CheckMark checked={false} />
    </>,
  )
  // The icons are svg elements that can be hidden as well, so they are left out and only the boxes
  // are counted.
  expect([...document.querySelectorAll('[aria-hidden]:not(svg)')].map(mark => mark.children.length)).toEqual([
    1, 0,
  ])
})

test('questions: none without a host, the latest wins, each is answered once', async () => {
  // With no host mounted the question is answered false at once instead of waiting forever.
  expect(await confirmAsk({ title: 'Gone?', body: '', ok: 'Yes' })).toBe(false)

  const render = await show(<ConfirmHost />)
  const answers: boolean[] = []
  // All questions are asked within one `act`, so the second replaces the first before the page is
  // drawn.
  const ask = (...uiIds: (string | undefined)[]) =>
    act(async () => {
      for (const uiId of uiIds) {
        void confirmAsk({ title: 'Delete?', body: 'For good.', ok: 'Delete', uiId }).then(yes =>
          answers.push(yes),
        )
      }
    })

  // The first question falls back to the id 'confirm'; the second brings its own, which tells the
  // two dialogs apart.
  await ask(undefined, 'second')
  expect(answers).toEqual([false])
  expect(isShown('confirm')).toBe(false)
  // The focus starts on cancel, so that a stray Enter deletes nothing.
  expect(document.activeElement).toBe(control('second-cancel'))
  await press('second-ok')
  expect(answers).toEqual([false, true])

  // The host still holds the question answered before and answers it false again now. A promise
  // settles only once, so no extra entry appears.
  await ask(undefined)
  await pressKey(control('confirm'), 'Escape')
  expect(answers).toEqual([false, true, false])

  await ask(undefined)
  // Taking the host away answers the open question, so its asker does not hang.
  await render(null)
  expect(answers).toEqual([false, true, false, false])
})

test('a closed question gives the keyboard back, for the entry of a menu to the button of the menu', async () => {
  const ask = () => void confirmAsk({ title: 'Delete?', body: '', ok: 'Delete' })
  await show(
    <>
      <ConfirmHost />
      <Button data-ui-id="plain" onClick={ask} />
      <DropdownMenu>
        <DropdownMenuTrigger data-ui-id="more" />
        <DropdownMenuContent>
          <DropdownMenuItem data-ui-id="delete" onSelect={ask} />
        </DropdownMenuContent>
      </DropdownMenu>
    </>,
  )
  // The dialog remembers the focused element when it first renders, so the focus has to be here
  // before the press.
  control('plain').focus()
  await press('plain')
  await pressKey(control('confirm'), 'Escape')
  // The focus may come back only some time after the key press, hence the waiting.
  await vi.waitFor(() => expect(document.activeElement).toBe(control('plain')))

  control('more').focus()
  await pressKey(control('more'), 'Enter')
  // With the focus on the entry, the dialog finds itself opened from inside a menu and must look
  // up the menu's button instead.
  await act(async () => control('delete').focus())
  await press('delete')
  await pressKey(control('confirm'), 'Escape')
  await vi.waitFor(() => expect(document.activeElement).toBe(control('more')))
})

test('a menu that is gone only after a while leaves the keyboard where the member went meanwhile', async () => {
  await show(
    <>
      <Button data-ui-id="next" />
      <DropdownMenu>
        <DropdownMenuTrigger data-ui-id="more" />
        <DropdownMenuContent>
          <DropdownMenuItem data-ui-id="entry" />
        </DropdownMenuContent>
      </DropdownMenu>
    </>,
  )
  control('more').focus()
  await pressKey(control('more'), 'Enter')
  // Only `setTimeout` is faked, and only once the menu is open, so that what closing puts off is
  // held back until `runAllTimers`.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  await press('entry')
  // The member moves on while the menu is still closing; the late steps must not pull the focus
  // back.
  control('next').focus()
  vi.runAllTimers()
  vi.useRealTimers()
  expect(document.activeElement).toBe(control('next'))
})
