// @vitest-environment happy-dom
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import type { OnlineUpdateStatus, SelfBuildState } from '../../../bridge/updates'
import { setState } from '../state/appState'
import { control, fakeBridge, press, show } from '../state/testPage'
import { en } from '../words/layout'
import { sourceFace } from './sourceFace'
import { UpdateEntry } from './UpdateEntry'

/**
 * The state in which the source has nothing to say: its face is null. The other states are built
 * on it.
 */
const nothing: SelfBuildState = {
  notice: null,
  running: false,
  changes: [],
  server: null,
  step: null,
  error: null,
}
const changes = ['One', 'Two', 'Three']
const rebuild = { ...nothing, notice: 'rebuild' as const, changes }
const unknownServer = { changes: [], unknown: true }
const failed = { step: 'rebuild' as const, text: 'no space left' }
/**
 * An error in the merge step leaves the face as it was, while the one in the rebuild step above
 * replaces it.
 */
const leftOut = { step: 'merge' as const, text: 'conflict' }

// A single change is shown by its own words, several by their number. When the server and the app
// both wait, one face covers both, and while running it counts the deploy as the first of two
// steps.
test.each([
  { source: nothing, face: null },
  { source: rebuild, face: ['Rebuild & relaunch', '3 new changes'] },
  { source: { ...rebuild, changes: ['One'] }, face: ['Rebuild & relaunch', 'One'] },
  { source: { ...nothing, server: unknownServer }, face: ['Deploy server', 'Deployed version unknown'] },
  {
    source: { ...rebuild, server: unknownServer },
    face: ['Deploy & rebuild', 'Server version unknown · app 3 changes'],
  },
  {
    source: { ...rebuild, server: unknownServer, running: true },
    face: ['Deploying server (1/2)…', 'Then rebuilds and reopens'],
  },
  { source: { ...rebuild, error: leftOut }, face: ['Rebuild & relaunch', '3 new changes'] },
  { source: { ...rebuild, error: failed }, face: ["Rebuild didn't finish", 'Click to try again'] },
])('what waits in the source: $face', ({ source, face }) => {
  // Lets null through as it is, for the row that expects no face.
  const shown = sourceFace(source, en.update)
  expect(shown && [shown.title, shown.hint]).toEqual(face)
})

test('of nine changes eight are listed', () => {
  // Spreading the string gives nine changes of one character. Eight lines and the one that counts
  // the rest make nine again.
  const lines = sourceFace({ ...rebuild, changes: [...'123456789'] }, en.update)!.changes![0]!.lines
  expect([lines.length, lines.at(-1)]).toEqual([9, '1 more'])
})

test('the source speaks before a release, a release before the server, and short work ends the spinner', async () => {
  let source: SelfBuildState = rebuild
  let online: OnlineUpdateStatus = { kind: 'ready', version: '2.3.0' }
  const runSourceUpdate = vi.fn(async () => {
    source = nothing // a deploy that is over before anybody asked again
  })
  // Does nothing until the page subscribes and the fake bridge puts the real listener here.
  let tell = () => {}
  fakeBridge({
    sourceUpdateStatus: async () => source,
    runSourceUpdate,
    updateStatus: async () => online,
    onUpdateChanged: listener => {
      tell = listener
      return () => {}
    },
  })
  // The server's demand and the member are there from the start, so its entry is held back only by
  // the two that go before it.
  setState({ lang: 'en', update: '2.4.0', member: { id: 'm', name: 'Mei' } as never })
  await show(<UpdateEntry />)
  expect(control('update-entry').textContent).toContain('Rebuild & relaunch')
  await press('update-entry')
  expect(runSourceUpdate).toHaveBeenCalledOnce()
  // The whole text of the button: title and hint follow each other without a space, and no
  // progress is left. The release shows only because the source was asked again after the run.
  expect(control('update-entry').textContent).toBe('Restart to update2.3 is ready')
  // Has to change before tell, which carries no status itself: the page learns the new one by
  // asking.
  online = { kind: 'idle' }
  await act(async () => tell())
  expect(control('update-entry').textContent).toContain('AI needs 2.4 or newer')
  // The version is still demanded, but without a member the entry goes.
  await act(async () => setState({ member: null }))
  expect(document.querySelector('[data-ui-id="update-entry"]')).toBeNull()
})
