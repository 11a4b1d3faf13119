// @vitest-environment happy-dom
import { Player, type PlayerRef, Thumbnail } from '@remotion/player'
import { createRef, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { Freeze, Loop, Sequence, Series, staticFile, useCurrentFrame, useVideoConfig } from 'remotion'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fitted } from './Screen'

/**
 * Draws players and stills into a throwaway element and compares the text that comes out with what
 * each frame should show. A fresh host and root are made before each test, and mounts, mocks,
 * stubs and fake timers are undone after it. The small components print the frame they see, so the
 * text of the host tells which frame was really drawn.
 */
let host: HTMLElement
let root: Root
beforeEach(() => {
  host = document.body.appendChild(document.createElement('div'))
  root = createRoot(host)
})
afterEach(() => {
  // Unmounting makes a running player cancel its pending animation frame, so it has to come while
  // the fake clock that issued the request is still in place.
  flushSync(() => root.unmount())
  host.remove()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})
/**
 * flushSync commits before it returns, so the host and the player's ref can be read in the next
 * statement. A second call updates the mounted player and keeps its playhead.
 */
const render = (node: ReactNode) => flushSync(() => root.render(node))
const size = { fps: 10, compositionWidth: 100, compositionHeight: 50 }

function Count({ word }: { word: string }) {
  return `${word} ${useCurrentFrame()}/${useVideoConfig().durationInFrames}`
}

function Fragile({ word }: { word: string }) {
  const frame = useCurrentFrame()
  if (frame > 2 && frame < 6) throw new Error(`no ${word}`)
  return `${word} ${frame}`
}

const Layers = () => (
  <>
    <Sequence from={5} durationInFrames={10}>
      <Count word="s" />
    </Sequence>
    <Series>
      <Series.Sequence durationInFrames={6}>
        <Count word="x" />
      </Series.Sequence>
      <Series.Sequence durationInFrames={6} offset={-1} layout="none">
        <Count word="y" />
      </Series.Sequence>
    </Series>
    <Loop durationInFrames={4} times={2}>
      <Count word="l" />
    </Loop>
    <Freeze frame={3}>
      <Count word="f" />
    </Freeze>
  </>
)

function Broken(): never {
  throw new Error('broken')
}

test('a seek is drawn when it returns', () => {
  const player = createRef<PlayerRef>()
  render(<Player ref={player} component={Count} inputProps={{ word: 'a' }} durationInFrames={20} {...size} />)
  player.current!.seekTo(7)
  expect([host.textContent, player.current!.getCurrentFrame()]).toEqual(['a 7/20', 7])
  // Frames count from 0, so 99 is held at 19, the last of 20.
  player.current!.seekTo(99)
  expect(host.textContent).toBe('a 19/20')
})

test('playing follows the clock, loops, and goes on with another cue', async () => {
  // The playhead reads only these three. With a real performance clock, advancing the timers would
  // not move the frame.
  vi.useFakeTimers({ toFake: ['performance', 'requestAnimationFrame', 'cancelAnimationFrame'] })
  const player = createRef<PlayerRef>()
  const cue = (word: string, frames: number, loop: boolean) =>
    render(
      <Player
        ref={player}
        component={Count}
        inputProps={{ word }}
        durationInFrames={frames}
        loop={loop}
        {...size}
      />,
    )
  cue('a', 20, true)
  player.current!.play()
  // 1550 ms at 10 fps make 15.5 frames, rounded down to 15.
  vi.advanceTimersByTime(1550)
  expect(host.textContent).toBe('a 15/20')
  // Frame 15 does not exist in a cue of 10 frames, so playing goes on from 9.
  cue('b', 10, true)
  expect([host.textContent, player.current!.getCurrentFrame()]).toEqual(['b 9/10', 9])
  // 350 ms add 3 whole frames to 9, and 12 % 10 is 2.
  vi.advanceTimersByTime(350)
  expect([host.textContent, player.current!.isPlaying()]).toEqual(['b 2/10', true])
  // Length and rate stay the same, so the clock is not restarted. The count already stands at 12,
  // and without a loop the next tick stops at frame 9.
  cue('c', 10, false)
  vi.advanceTimersByTime(2000)
  expect([host.textContent, player.current!.isPlaying()]).toEqual(['c 9/10', false])
  player.current!.play() // from the start, when there is nothing left
  expect(host.textContent).toBe('c 0/10')
})

test('an effect that throws is reported once and tried again', () => {
  const reported = vi.fn()
  vi.stubGlobal('reportError', reported)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const player = createRef<PlayerRef>()
  const cue = (word: string) =>
    render(<Player ref={player} component={Fragile} inputProps={{ word }} durationInFrames={20} {...size} />)
  cue('a')
  for (const frame of [3, 4, 5]) player.current!.seekTo(frame)
  expect([host.textContent, reported.mock.calls.length]).toEqual(['', 1])
  player.current!.seekTo(6)
  expect(host.textContent).toBe('a 6')
  // Frame 6 drew without an error, which cleared the memory of the last report, so the same text
  // counts as new here.
  player.current!.seekTo(3)
  cue('b')
  expect(reported.mock.calls.map(([error]) => String(error))).toEqual([
    'Error: no a',
    'Error: no a',
    'Error: no b',
  ])
})

test('layers count from their own start', () => {
  const shot = (frame: number) => {
    render(<Thumbnail component={Layers} frameToDisplay={frame} durationInFrames={12} {...size} noSuspense />)
    return host.textContent
  }
  // At frame 5 the sequence starts and is cut to 12 - 5 = 7 frames, x and y overlap by the offset
  // of -1, and the loop is 1 frame into its second round.
  expect(shot(5)).toBe('s 0/7x 5/6y 0/6l 1/4f 3/12')
  // x ended at 6 and the loop after 2 * 4 = 8 frames, so neither draws.
  expect(shot(8)).toBe('s 3/7y 3/6f 3/12')
})

test('errors of a still go to whoever draws it', () => {
  const onUncaughtError = vi.fn()
  // A thumbnail has no error boundary, so the error reaches the root, and only a root made here
  // can be given the handler.
  const own = createRoot(document.createElement('div'), { onUncaughtError })
  flushSync(() =>
    own.render(<Thumbnail component={Broken} frameToDisplay={0} durationInFrames={1} {...size} />),
  )
  expect(onUncaughtError).toHaveBeenCalledOnce()
})

test('the picture is whole and centred in any room', () => {
  expect(fitted(100, 200, 100, 392)).toEqual({ left: '0px', top: '96px', transform: 'none' })
  // The scale is min(300 / 100, 100 / 200) = 0.5, which leaves (300 - 50) / 2 = 125 on the left.
  expect(fitted(100, 200, 300, 100)).toEqual({ left: '125px', top: '0px', transform: 'scale(0.5)' })
})

test('public files are addressed under the base of the moment', () => {
  window.remotion_staticBase = '/0123456789/public'
  // Slashes stay, but # must be escaped, or the rest of the path would be read as a fragment.
  expect(staticFile('/fonts/a b#.ttf')).toBe('/0123456789/public/fonts/a%20b%23.ttf')
})
