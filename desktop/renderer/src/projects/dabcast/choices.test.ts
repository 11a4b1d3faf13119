// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { Choices } from '../../../../../shared/server/projects'

test('choices that the server has not heard of outlive the page', async () => {
  vi.useFakeTimers() // the page that ends tries no more
  const choices = { regular: 'fx:a#b', lines: { L01: null } }
  let kept: Choices | null = null
  /** What the project's choices are for a page that was just loaded. */
  async function page(status: number, work = async (_: typeof import('./choices')) => {}) {
    vi.resetModules()
    localStorage.clear() // the computer stopped before the browser had written it
    const { fakeBridge } = await import('../../state/testPage')
    fakeBridge({
      api: async () => ({ status, json: {} }),
      unsentChoices: async () => kept,
      async keepUnsentChoices(_id, choices) {
        kept = choices
      },
    })
    const module = await import('./choices')
    const newer = await module.choicesSince('p')
    await work(module)
    await vi.advanceTimersByTimeAsync(0)
    return newer()
  }
  await page(0, async ({ saveChoices }) => saveChoices('p', choices))
  expect(await page(0)).toEqual(choices)
  expect(await page(200)).toEqual(choices)
  expect(await page(200)).toBeUndefined()
  vi.useRealTimers()
})
