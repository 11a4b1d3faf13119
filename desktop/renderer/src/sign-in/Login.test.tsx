// @vitest-environment happy-dom
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ServerAnswer } from '../../../bridge/account'
import type { Bridge } from '../../../bridge/contract'
import { getState, setState } from '../state/appState'
import { control, fakeBridge, isShown, press, show } from '../state/testPage'

vi.mock('../updates/UpdateEntry', () => ({ UpdateEntry: () => null }))
const { Login } = await import('./Login')

const ok: ServerAnswer = { status: 200, json: {} }
/**
 * The listener that the page registered last; calling it plays the browser's return.
 */
let comeBack: (answer: ServerAnswer) => void
/**
 * A test's own answers are spread last and so replace these defaults.
 */
const open = async (answers: Partial<Bridge>) => {
  fakeBridge({
    webSignIn: async () => ok,
    webSignInCancel: async () => {},
    onWebSignedIn: listener => {
      comeBack = listener
      return () => {}
    },
    ...answers,
  })
  await show(<Login />)
}
const errorShown = () => document.querySelector('[data-ui-id="login-error"]')?.textContent

async function typeCode(code: string) {
  await press('login-web')
  await press('login-web-paste')
  const field = control('login-web-code') as HTMLInputElement
  await act(async () => {
    // React remembers the value set through the element itself and would ignore an input event
    // that brings no change. The prototype's setter goes round that memory, so the event counts as
    // typing.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, code)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })
}

// The store outlives each test, so a member signed in by one would still be there in the next.
beforeEach(() => setState({ member: null, notice: null, offline: false, lang: 'en' }))

// `waits` says whether the waiting view stays after the answer. It does only for status 0, where
// no server was reached; the others end the attempt. The 500 row shows that the server's own error
// text is not passed on.
test.each([
  {
    answer: { status: 0, json: {} },
    words: "Can't reach the Lumaquill server. Check your network.",
    waits: true,
  },
  {
    answer: { status: 400, json: { code: 'signin-expired' } },
    words: 'This sign-in has expired. Try again.',
    waits: false,
  },
  { answer: { status: 403, json: {} }, words: 'This account is disabled. Ask your admin.', waits: false },
  { answer: { status: 500, json: { error: '坏了' } }, words: 'Sign-in failed (500).', waits: false },
])('a code answered with $answer.status: "$words"', async ({ answer, words, waits }) => {
  await open({ webSignInCode: async () => answer })
  await typeCode(' a-code ')
  await press('login-web-code-submit')
  expect([errorShown(), isShown('login-waiting')]).toEqual([words, waits])
  // An error already on screen has to change with the language, so it cannot be kept as finished
  // words.
  await act(async () => setState({ lang: 'zh' }))
  expect(errorShown()).not.toBe(words)
  await act(async () => setState({ lang: 'en' }))
  // The field comes back with what was typed: only Cancel empties it.
  if (!waits) await press('login-web')
  const field = control('login-web-code') as HTMLInputElement
  // The typed code is 8 characters with its two blanks, and all 8 are selected when the field
  // comes back. Where the page still waits, both sides are simply true and the selection is not
  // compared.
  expect([field.value, waits || field.selectionEnd! - field.selectionStart!]).toEqual([
    ' a-code ',
    waits || 8,
  ])
  await press('login-web-cancel')
  await press('login-web')
  expect([isShown('login-web-code'), errorShown()]).toEqual([false, undefined])
})

test('blanks are no code', async () => {
  await open({})
  await typeCode('   ')
  expect((control('login-web-code-submit') as HTMLButtonElement).disabled).toBe(true)
})

test('the browser that comes back signs in, and its refusal ends the waiting', async () => {
  await open({})
  await press('login-web')
  await act(async () => comeBack({ status: 403, json: {} }))
  expect([isShown('login-waiting'), isShown('login-web')]).toEqual([false, true])
  // No press comes between the two answers: the listener still takes a sign-in after a refusal.
  await act(async () => comeBack({ status: 200, json: { member: { id: 'ann', name: 'Ann' } } }))
  expect(getState().member?.id).toBe('ann')
})

test('a code that is answered after Cancel changes nothing', async () => {
  let answer = (_answer: ServerAnswer) => {}
  await open({ webSignInCode: () => new Promise(resolve => (answer = resolve)) })
  await typeCode('a-code')
  await press('login-web-code-submit')
  await press('login-web-cancel')
  // The code's answer is still pending here, yet Cancel has already freed the button.
  expect(control('login-web').ariaDisabled).not.toBe('true')
  // Even a late answer that brings a member must not sign anyone in.
  await act(async () => answer({ status: 200, json: { member: { id: 'ann', name: 'Ann' } } }))
  expect([getState().member, isShown('login-web')]).toEqual([null, true])
})

test('the last seat of a race: a browser that opens after Cancel does not wait again', async () => {
  // Holds one resolver for each call of `webSignIn`: the first from the sign-in button, the second
  // from `login-web-again`. The second is resolved only after Cancel, so its success comes too
  // late to bring the waiting back.
  const opened: ((answer: ServerAnswer) => void)[] = []
  await open({ webSignIn: () => new Promise(resolve => opened.push(resolve)) })
  await press('login-web')
  await act(async () => opened[0]!(ok))
  await press('login-web-again')
  await press('login-web-cancel')
  await act(async () => opened[1]!(ok))
  expect(isShown('login-waiting')).toBe(false)
})
