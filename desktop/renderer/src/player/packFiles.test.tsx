// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { fakeBridge, show } from '../state/testPage'
import { usePackFiles } from './packFiles'

/**
 * Gets one entry per render, so the order shows which render already had the files.
 */
const names: (string | undefined)[] = []
function Effect({ hash }: { hash: string }) {
  names.push(usePackFiles('a1b2c3d4e5', hash).files?.template?.name)
  return null
}

test('whoever comes back finds the files at once, unless they have changed', async () => {
  const template = JSON.stringify({ name: 'Title', effects: [] })
  const answer = { template, content: '', version: '1', problems: [], build: { state: 'ok', errors: [] } }
  fakeBridge({ galleryRead: async () => answer as never })
  const render = await show(<Effect hash="1" />)
  await render(null)
  await render(<Effect hash="1" />)
  await render(null)
  await render(<Effect hash="2" />)
  // The first mount renders empty, then read. The second starts from the kept reading and renders
  // again when its own arrives. Hash 2 makes another key, so the kept reading does not count until
  // a new one is in.
  expect(names).toEqual([undefined, 'Title', 'Title', 'Title', undefined, 'Title'])
})
