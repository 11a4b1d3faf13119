// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { getState, setState } from '../state/appState'
import { fakeBridge } from '../state/testPage'

/**
 * Vitest lifts `vi.mock` above the other code, so what the factories use has to be hoisted as
 * well. They read `page` at each call, which lets a test change it after the import.
 */
const page = vi.hoisted(() => ({ drafts: 0, tasks: [] as object[], local: {}, sure: false }))
const confirmAsk = vi.hoisted(() => vi.fn())
vi.mock('../chat/boxes', () => ({ unsentBoxes: () => page.drafts }))
vi.mock('../tasks/exports', () => ({
  exportsNow: () => page.tasks,
  isActive: ({ state }: { state: string }) => state === 'queued' || state === 'running',
}))
vi.mock('../state/projects', () => ({ getProjects: () => ({ local: page.local }) }))
vi.mock('../components/ui/confirm', () => ({ confirmAsk }))
const { signOut } = await import('./signOut')

const told = vi.fn(async () => {})
beforeEach(() => {
  told.mockClear()
  // Only the mocks start afresh here; `page` keeps what an earlier test assigned.
  confirmAsk.mockReset().mockImplementation(async () => page.sure)
  fakeBridge({ signOut: told })
  setState({ member: { id: 'ann', name: 'Ann' }, lang: 'en' })
})

// Neither task counts: the running one is of a kind that needs no server, and the upload is
// already done.
test('asks only when something would be lost', async () => {
  Object.assign(page, {
    tasks: [
      { kind: 'project-mp4', state: 'running' },
      { kind: 'effect-upload', state: 'done' },
    ],
  })
  await signOut()
  expect(confirmAsk).not.toHaveBeenCalled()
  expect([getState().member, told.mock.calls.length]).toEqual([null, 1])
})

// The two tasks are the queued upload and project `a` with its step; `b` has no step and is not
// counted. `sure` is still false, which stands for staying.
test('names what would be lost, and changes nothing when the member stays', async () => {
  Object.assign(page, {
    drafts: 1,
    tasks: [{ kind: 'effect-upload', state: 'queued' }],
    local: { a: { step: 'scan' }, b: {} },
  })
  await signOut()
  expect(confirmAsk.mock.calls[0]![0]).toMatchObject({
    uiId: 'sign-out-confirm',
    body: '1 unsent chat draft will be forgotten on this computer. 2 tasks that need the server will stop.',
  })
  expect([getState().member?.id, told.mock.calls.length]).toEqual(['ann', 0])
})
