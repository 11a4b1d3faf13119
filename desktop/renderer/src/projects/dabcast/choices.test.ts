// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'

test('choices that the server has not heard of outlive the page', async () => {
  vi.useFakeTimers() // the page that ends tries no more
  const choices = { regular: 'fx:a#b', lines: { L01: null } }
  /** What the project's choices are for a page that was just loaded. */
  async function page(status: number, work = async (_: typeof import('./choices')) => {}) {
    vi.resetModules()
    const { fakeBridge } = await import('../../state/testPage')
    fakeBridge({ api: async () => ({ status, json: {} }) })
    const module = await import('./choices')
    const newer = module.choicesSince('p')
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
