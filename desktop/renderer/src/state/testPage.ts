// For component tests: shows an element on the page, and stands in for the core.
import { act, type ReactNode } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { afterEach } from 'vitest'
import type { Bridge } from '../../../bridge/contract'

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })

const roots: Root[] = []
afterEach(async () => {
  for (const root of roots.splice(0)) await act(() => root.unmount())
  document.body.replaceChildren()
  localStorage.clear()
})

/** Renders into the body and answers the way to render again in the same place. */
export async function show(node: ReactNode) {
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  roots.push(root)
  const render = (next: ReactNode) => act(async () => root.render(next))
  await render(node)
  return render
}

/** The control with this `data-ui-id`; fails when it is not on the page. */
export function control(uiId: string): HTMLElement {
  const found = document.querySelector<HTMLElement>(`[data-ui-id="${uiId}"]`)
  if (!found) throw new Error(`There is no "${uiId}" on the page`)
  return found
}
export const isShown = (uiId: string) => document.querySelector(`[data-ui-id="${uiId}"]`) !== null

export const press = (uiId: string) => act(async () => control(uiId).click())

export async function pressKey(target: EventTarget, key: string, held: KeyboardEventInit = {}) {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...held })
  await act(async () => {
    target.dispatchEvent(event)
  })
  return event
}

/** Stands in for the core with the given answers. Subscriptions that a test does not care for do nothing. */
export function fakeBridge(answers: Partial<Bridge>) {
  window.lumaquill = new Proxy(answers, {
    get: (given, name: keyof Bridge) => {
      if (name in given) return given[name]
      if (name.startsWith('on')) return () => () => {}
      return () => Promise.reject(new Error(`The test gives no answer to ${name}`))
    },
  }) as Bridge
}
