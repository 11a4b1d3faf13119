// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { HOWTO } from '../../../../shared/projectIds'
import type { Project } from '../../../../shared/server/projects'
import { setState } from '../state/appState'
import { isShown, show } from '../state/testPage'

/**
 * The factories of vi.mock run before the rest of the module, so what they use has to be hoisted
 * as well. The test fills page in place, because useProjects hands out this very object.
 */
const rowsDrawn = vi.hoisted(() => vi.fn())
const page = vi.hoisted(() => ({ projects: [] as unknown[], local: {}, unseen: {} }))
vi.mock('../projects/list/ProjectMenu', () => ({ ProjectMenu: () => null }))
vi.mock('../tasks/useWork', () => ({ useWork: () => new Map() }))
vi.mock('../state/projects', () => ({
  useProjects: () => page,
  isPicture: () => false,
  projectItem: () => {
    rowsDrawn()
    return {}
  },
}))
const { ProjectList } = await import('./Sidebar')

const project = (id: string, folder: string) => ({ id, name: id, folder }) as Project

// A and C have no folder and come first, then the heading F with B and D; the tutorial is left
// out. The two images are B's warning and D's unseen mark.
test('projects stand by folder, and none is drawn again while the member types', async () => {
  const listed = [
    project('A', ''),
    project(HOWTO, ''),
    project('B', 'F'),
    project('C', ''),
    project('D', 'F'),
  ]
  Object.assign(page, { projects: listed, local: { B: { here: false } }, unseen: { D: true } })
  await show(<ProjectList />)
  expect(document.body.textContent).toBe('ACFBD')
  expect(isShown('project-unseen')).toBe(true)
  expect(document.querySelectorAll('[role=img]').length).toBe(2)

  // Opening C changes the active prop of that row alone, hence a single draw.
  rowsDrawn.mockClear()
  await act(async () => setState({ draft: 'Make it glow' }))
  expect(rowsDrawn).not.toHaveBeenCalled()
  await act(async () => setState({ tab: 'project', project: 'C' }))
  expect(rowsDrawn).toHaveBeenCalledTimes(1)
})
