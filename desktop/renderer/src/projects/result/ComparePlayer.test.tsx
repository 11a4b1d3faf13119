// @vitest-environment happy-dom
import { act, createRef, Profiler } from 'react'
import { expect, test } from 'vitest'
import type { ResultLine } from '../../../../../shared/server/finder'
import type { GetHubResult } from '../../../../bridge/videoResult'
import { fakeBridge, pressKey, show } from '../../state/testPage'
import { lastTime } from '../stage/lastTime'
import { ComparePlayer, type PlayerHandle } from './ComparePlayer'
import { buildModel } from './resultModel'

/**
 * Mounts the player with two lines and a made cue, then checks where its clock stands as the
 * selection changes, arrow keys step it and a line is jumped to. The clock is read through
 * lastTime, which the player fills under the project id, and a Profiler counts the renders. The
 * steps build on each other, as the player remembers what it opened at, so their order matters.
 */
const lines: ResultLine[] = [
  { id: 'L1', start: 1, end: 2, text: 'First words' },
  { id: 'L2', start: 2, end: 3, text: 'Second words' },
]
const style = {
  id: 'S1',
  kind: 'regular',
  title: 'Captions',
  note: '',
  tags: [],
  frame: null,
  frames: [],
} as const
const result = { styles: [style], lines, lineStyles: { L1: 'S1', L2: 'S1' } } as unknown as GetHubResult
const model = buildModel(result)
const cue: ResultLine = { id: 'cue:S1:c', start: 4, end: 8, text: 'Made' }

test('the player opens in the first line, jumps to lines, and draws anew only when something else is said', async () => {
  fakeBridge({ ryAddress: address => address })
  const handle = createRef<PlayerHandle>()
  let renders = 0
  const player = (selected: ResultLine, isPicked = true) => (
    <Profiler id="player" onRender={() => void renders++}>
      <ComparePlayer
        ref={handle}
        projectId="a"
        here={false}
        size={null}
        duration={20}
        lines={lines}
        marks={[]}
        part={null}
        model={model}
        selected={selected}
        isPicked={isPicked}
        made={null}
        drawingOf={() => null}
        solo={null}
        own={[]}
        drawn
        onSize={() => {}}
      />
    </Profiler>
  )
  const render = await show(player(lines[1]!, false))
  // Undoes the half frame that a seek adds to land mid-frame: 68.5 / 30 seconds reads as frame 68.
  const frameNow = () => Math.round(lastTime.get('a')! * 30 - 0.5)
  // L2 starts at 2 s; a quarter second in is 2.25 * 30 = 67.5, rounded to 68.
  expect(frameNow()).toBe(68)
  // Another line deserves the first look, now that more is known.
  await render(player(lines[0]!, false))
  expect(frameNow()).toBe(38)

  const steps = async (count: number) => {
    renders = 0
    for (let step = 0; step < count; step++) await pressKey(window, 'ArrowRight')
  }
  await steps(20)
  // Frame 58 is at 1.95 s, still inside L1, so twenty steps cause no render.
  expect([frameNow(), renders]).toEqual([58, 0])
  expect(document.body.textContent).toContain('First words')
  await steps(20)
  // The boundary at 2 s is crossed once.
  expect(renders).toBe(1)
  expect(document.body.textContent).toContain('Second words')
  // An effect that is made meanwhile tears nobody away.
  await render(player(cue, false))
  expect(frameNow()).toBe(78)

  await act(async () => handle.current!.jump({ ...lines[0]!, start: 10 }))
  expect(lastTime.get('a')).toBeCloseTo(10.283, 3)
  await render(player(lines[1]!))
  // Both selections are lines, so picking one leaves the clock at 300 + 8 = 308.
  expect(frameNow()).toBe(308)
  await render(player(cue))
  // A picked cue takes over from a line, at its middle: 6 s * 30.
  expect(frameNow()).toBe(180)
  await render(player(lines[0]!))
  expect(frameNow()).toBe(180)
})
