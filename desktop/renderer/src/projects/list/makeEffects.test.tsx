// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import type { Project } from '../../../../../shared/server/projects'
import { KEPT, writeKept } from '../../state/kept'
import { forgetMember } from '../../state/member'
import { getProjects, patchLocal, setProjects } from '../../state/projects'
import { fakeBridge, isShown, press, show } from '../../state/testPage'
import { MakeAll } from '../result/MakeButtons'
import { dropAfterExport, makeAfterExport, resumeMakes } from './makeEffects'

/**
 * The `updatedAt` of 1 is the mark that a wait starts from, so a test announces a newer state by
 * passing a higher number.
 */
const project = (more: Partial<Project> = {}) =>
  ({ id: 'a', status: 'done', hasResult: true, updatedAt: 1, ...more }) as Project
/**
 * The titles carry markdown stars, and the expected titles do not: `**S1**` has to reach the core
 * as `S1`.
 */
const styles = ['S1', 'S2', 'S3'].map(id => ({ id, title: `**${id}**` }))
/**
 * Gives promise callbacks that are already queued a turn, so that a check for "nothing was asked"
 * cannot pass merely by coming too early.
 */
const later = () => new Promise(resolve => setTimeout(resolve))

beforeEach(() => {
  // The maps of waits and passes belong to the module and outlast a test.
  forgetMember(null)
  setProjects({ projects: [project()] })
})

/**
 * The returned array fills as effects are asked for. `more` is spread last, so a test that brings
 * its own `makeEffect` has to record the calls itself.
 */
function core(more: Parameters<typeof fakeBridge>[0] = {}) {
  const asked: string[] = []
  fakeBridge({
    api: async () => ({ status: 200, json: { result: { styles } } }),
    makeEffect: async (id, style, title) => {
      asked.push(`${id} ${style} ${title}`)
      return { ok: true, task: `t-${style}` }
    },
    ...more,
  })
  return asked
}

test('each style of a new result is asked for once, and only when all work on the project is over', async () => {
  const asked = core()
  makeAfterExport('a')
  patchLocal('a', { step: 'frames' })
  // The mark moved from 1 to 2, which looks like a new result, but the step `frames` still holds
  // the pass back.
  setProjects({ projects: [project({ updatedAt: 2 })] }) // renamed meanwhile
  setProjects({ projects: [project({ updatedAt: 3, status: 'running' })] })
  // The local step is over, yet the server still has the project as running, so the wait goes on.
  patchLocal('a', { step: undefined })
  await later()
  expect([asked.length, getProjects().queuing]).toEqual([0, { a: true }])
  setProjects({ projects: [project({ updatedAt: 4 })] })
  // The change before this one made the project due and took it off the waiting list. This one
  // must not start a second pass.
  setProjects({ projects: [project({ updatedAt: 5 })] })
  await vi.waitFor(() => expect(getProjects().queuing).toEqual({}))
  expect(asked).toEqual(['a S1 S1', 'a S2 S2', 'a S3 S3'])
})

test('a refused second step makes nothing of the earlier result', async () => {
  const asked = core()
  makeAfterExport('a')
  patchLocal('a', { step: 'frames' })
  setProjects({ projects: [project({ updatedAt: 2 })] })
  // The drop has to come before the step is cleared: with the mark at 2 instead of 1, clearing it
  // would start a pass on the earlier result.
  dropAfterExport('a')
  patchLocal('a', { step: undefined })
  await later()
  expect([asked, getProjects().queuing]).toEqual([[], {}])
})

test('a page that was loaded anew keeps what the one before promised, where a new result came', async () => {
  const listed = [project({ updatedAt: 2 }), project({ id: 'b' }), project({ id: 'c' })]
  const answer = { result: { styles }, projects: listed }
  const asked = core({
    localProjects: async () => Object.fromEntries(listed.map(({ id }) => [id, { folder: true }])) as never,
    api: async () => ({ status: 200, json: answer }),
  })
  // All three were promised at mark 1. Project a is now at 2 and is made, b is still at 1 without
  // a step and is dropped, and c is at 1 but has a step, so it waits.
  writeKept(KEPT.toMake, { a: 1, b: 1, c: 1 })
  patchLocal('c', { step: 'audio' })
  await resumeMakes()
  await vi.waitFor(() => expect(asked).toEqual(['a S1 S1', 'a S2 S2', 'a S3 S3']))
  await vi.waitFor(() => expect(getProjects().queuing).toEqual({ c: true }))
})

test('a stop while the styles are asked for takes back the one that was just queued', async () => {
  const exportCancel = vi.fn(async () => {})
  const asked = core({
    exportCancel,
    makeEffect: async (_id, style) => {
      asked.push(style)
      // The stop falls between the question and its answer, so the task `t-S1` exists only after
      // the pass was aborted and has to be cancelled by its id.
      dropAfterExport('a')
      return { ok: true, task: `t-${style}` }
    },
  })
  makeAfterExport('a')
  setProjects({ projects: [project({ updatedAt: 2 })] })
  await vi.waitFor(() => expect(exportCancel).toHaveBeenCalledExactlyOnceWith('t-S1'))
  // Leaves time for S2 to be asked for, should the loop go on after the abort.
  await later()
  expect(asked).toEqual(['S1'])
})

test('the button takes earlier makes up again and asks anew for what the core has let go of', async () => {
  // Only `t1` can be taken up again. For `gone` the retry answers false, and the third item has no
  // task, so both are asked for as new makes.
  const asked = core({ exportRetry: async task => task === 't1' })
  const items = [
    { styleId: 'S1', title: 'One', task: 't1' },
    { styleId: 'S2', title: 'Two', task: 'gone' },
    { styleId: 'S3', title: 'Three', task: null },
  ]
  const render = await show(<MakeAll project={project()} items={items} />)
  await press('make-all-start')
  expect(asked).toEqual(['a S2 Two', 'a S3 Three'])
  expect(document.querySelector('[role=status]')).toBeNull()

  core({ makeEffect: async () => ({ ok: false, error: 'no-video' }) })
  await press('make-all-start')
  expect(document.querySelector('[role=status]')?.textContent).toContain("wasn't made")
  await render(<MakeAll project={project()} items={[]} />)
  expect(isShown('make-all')).toBe(false)
})
