// @vitest-environment happy-dom

import { act } from 'react'
import { expect, test, vi } from 'vitest'
import type { MoveRootAnswer } from '../../../bridge/projects'
import { control, fakeBridge, press, show } from '../state/testPage'
import { SettingsPage } from './SettingsPage'

test('the projects move once, however often the button is pressed until they have', async () => {
  // The move stays pending until the test calls `finish`, so the second press lands while the
  // first move is still under way.
  let finish = (_answer: MoveRootAnswer) => {}
  const moveProjectsRoot = vi.fn(() => new Promise<MoveRootAnswer>(resolve => (finish = resolve)))
  // A `localAi` of null keeps the admin group off the page, so only the folder matters here.
  fakeBridge({ moveProjectsRoot, projectsRoot: async () => '/old', localAi: async () => null })
  await show(<SettingsPage />)
  await press('projects-folder-move')
  await press('projects-folder-move')
  await act(async () => finish({ ok: true, path: '/new' }))
  expect(control('settings-folder-path').textContent).toContain('/new')
  expect(moveProjectsRoot).toHaveBeenCalledOnce()
})
