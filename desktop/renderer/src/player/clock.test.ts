// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { readKept, writeKept } from '../state/kept'
import { FilmClock, filmRate, frameTime, SOUND_KEY } from './clock'

// A video that does what it is told at once, but for seeks, which land when the test says so.
function fakeVideo({ duration = 10, seekable = true, refuses = false } = {}) {
  const events = new EventTarget()
  let position = 0
  // During a seek currentTime already reads the target, while the position stays where it was
  // until land().
  let target = 0
  const video = {
    duration,
    readyState: 4,
    paused: true,
    seeking: false,
    volume: 1,
    playbackRate: 1,
    seekable: { length: 1, end: () => (seekable ? duration : 0) },
    get ended() {
      // Not ended during a seek, or a clock leaving the end would still find its video ended.
      return !this.seeking && position >= duration
    },
    get currentTime() {
      return this.seeking ? target : position
    },
    set currentTime(time: number) {
      target = time
      this.seeking = true
    },
    land() {
      // A video that cannot seek lands on 0, whatever time was asked for.
      position = seekable ? target : 0
      this.seeking = false
      events.dispatchEvent(new Event('seeked'))
    },
    learnDuration(seconds: number) {
      this.duration = seconds
      events.dispatchEvent(new Event('durationchange'))
    },
    moveTo(time: number) {
      // Moves without a seek or an event, as plain playback does. moveTo(10) on a video of 10 s
      // makes it ended.
      position = Math.min(time, duration)
    },
    async play() {
      this.paused = false
      // Being async, this rejects the promise instead of throwing at the caller, and paused is
      // false by then.
      if (refuses) throw new DOMException('', 'NotAllowedError')
    },
    pause() {
      this.paused = true
    },
    addEventListener: events.addEventListener.bind(events),
    removeEventListener: events.removeEventListener.bind(events),
  }
  return video
}
type Fake = ReturnType<typeof fakeVideo>
const attach = (clock: FilmClock, video: Fake, lead = false) =>
  clock.attach(video as unknown as HTMLVideoElement, lead)

let frames: (() => void)[] = []
let nowMs = 0
beforeEach(() => {
  localStorage.clear()
  frames = []
  nowMs = 0
  // push answers the new length, so a handle is at least 1. FilmClock takes 0 to mean that no
  // frame is pending.
  vi.stubGlobal('requestAnimationFrame', (callback: () => void) => frames.push(callback))
  vi.stubGlobal('cancelAnimationFrame', () => {
    frames = []
  })
  vi.spyOn(performance, 'now').mockImplementation(() => nowMs)
})
/** Runs one animation frame this long after the last. */
function frame(afterMs = 0) {
  nowMs += afterMs
  // Two pending frames would mean that wake() asked again before its tick had run.
  expect(frames.length).toBeLessThan(2)
  // The list is emptied before the callbacks run, so a frame asked for by a tick waits for the
  // next call.
  for (const callback of frames.splice(0)) callback()
}

/**
 * The first video leads. The frame before play() settles the time 0 that attaching the lead asks
 * for, so play() starts the videos directly and not through a pending seek.
 */
function playing(...videos: Fake[]) {
  const clock = new FilmClock(30)
  for (const [index, video] of videos.entries()) attach(clock, video, index === 0)
  frame()
  clock.play()
  frame()
  return clock
}

test('all videos start together, once each stands on the sought time', () => {
  const [lead, short] = [fakeVideo(), fakeVideo({ duration: 3 })]
  const clock = playing(lead, short)
  clock.seek(5)
  frame()
  // Each goal is capped at the video's own length: min(5, 3) = 3 for the short one.
  expect([lead.paused, short.paused, short.currentTime]).toEqual([true, true, 3])
  lead.land()
  frame()
  expect([lead.paused, clock.time]).toEqual([true, 5])
  short.land()
  frame()
  expect(lead.paused).toBe(false)
  expect(short.paused).toBe(true) // it has ended; playing would send it back to its beginning

  clock.seek(1)
  frame()
  lead.land()
  short.land()
  frame()
  expect([short.paused, short.currentTime]).toEqual([false, 1])
})

// After landing on 0 the clip is still 5 s off, but it was already sent to 5 for this seek. The
// clock counts it as arrived and plays on from 0.
test('a video that cannot seek is not asked for ever', () => {
  const clip = fakeVideo({ seekable: false })
  const clock = playing(clip)
  clock.seek(5)
  frame()
  clip.land()
  frame()
  expect([clip.paused, clip.seeking, clock.time]).toEqual([false, false, 0])
})

// The two cases lie on either side of DRIFT, 0.12: with the lead at 2, a follower at 1.9 stays and
// one at 1.87 is moved.
test.each([
  { drift: 0.1, moved: false },
  { drift: 0.13, moved: true },
])('a follower that is $drift s late is moved: $moved', ({ drift, moved }) => {
  const [lead, follower] = [fakeVideo(), fakeVideo()]
  playing(lead, follower)
  lead.moveTo(2)
  follower.moveTo(2 - drift)
  frame()
  expect(follower.seeking).toBe(moved)
})

test('at its end a film stops, starts over, or goes on from 0 when it repeats', () => {
  const lead = fakeVideo()
  const clock = playing(lead)
  lead.moveTo(10)
  frame()
  expect([clock.playing, clock.time]).toEqual([false, 10])
  // 10 is within NEAR_END of the end, so the time is 0 at once. The video itself is sent there by
  // the next frame, which must run before land().
  clock.play()
  expect(clock.time).toBe(0)
  frame()
  lead.land()
  frame()
  expect(lead.paused).toBe(false)

  clock.repeat = true
  lead.moveTo(10)
  // The first frame finds the lead ended and seeks to 0, the second sends the video there, and the
  // one after landing starts it.
  frame()
  frame()
  lead.land()
  frame()
  expect([clock.playing, clock.time, lead.paused]).toEqual([true, 0, false])
})

test('a new lead goes on where the clock is, and its length counts', () => {
  const clock = new FilmClock(30)
  clock.setDuration(4)
  clock.seek(2.4)
  // This frame clears the pending seek, so the lead is sent to the clock's own time, 2.4, when it
  // attaches.
  frame()
  const lead = fakeVideo()
  const detach = attach(clock, lead, true)
  frame()
  expect([lead.currentTime, clock.duration]).toEqual([2.4, 10])
  // Ignored while a lead knows a finite length; after detach() the same call counts.
  clock.setDuration(3)
  expect(clock.duration).toBe(10)
  detach()
  clock.setDuration(3)
  expect(clock.duration).toBe(3)
})

test('a recording that does not know its length gets the one that is known', () => {
  const clock = new FilmClock(30)
  // An infinite length is never copied to the clock, which leaves setDuration free to give one.
  const recording = fakeVideo({ duration: Number.POSITIVE_INFINITY })
  attach(clock, recording, true)
  clock.setDuration(5)
  expect(clock.duration).toBe(5)
  recording.learnDuration(5.02) // once it is loaded to its end
  expect(clock.duration).toBe(5.02)
})

test('a refused start shows as paused', async () => {
  const clock = playing(fakeVideo({ refuses: true }))
  // The refusal arrives as a microtask, so the test has to yield once before it looks.
  await Promise.resolve()
  expect(clock.playing).toBe(false)
})

test('without a video the clock runs by the wall clock', () => {
  const clock = new FilmClock(30)
  clock.setDuration(2)
  clock.repeat = true
  clock.play()
  // The first frame only notes the wall clock time; the time advances from the second on.
  frame()
  frame(1990)
  expect(clock.time).toBeCloseTo(1.99)
  // 1.99 + 0.02 passes the length of 2, and a repeat goes on from exactly 0, dropping the 0.01
  // left over.
  frame(20)
  expect(clock.time).toBe(0)
  clock.repeat = false
  frame(2500)
  expect([clock.time, clock.playing]).toEqual([2, false])
  expect(frames).toEqual([])

  clock.playRange(1, 1.5)
  frame()
  frame(600)
  expect([clock.time, clock.playing]).toEqual([1.5, false])
})

test('a paused clock asks for no frames, and works again after it was disposed', () => {
  const clock = playing(fakeVideo())
  clock.pause()
  frame()
  expect(frames).toEqual([])
  clock.play()
  clock.dispose()
  // dispose() has to reset the handle to 0, or wake() would take the cancelled frame for a pending
  // one and ask for none.
  clock.wake()
  expect(frames.length).toBe(1)
})

// Steps land on frame middles: from 1 s, frame 30 + 1 gives 31.5 / 30 = 1.05. Frame -1 would be at
// -0.5 / 30 and is clamped to 0.
test.each([
  { from: 1, frames: 1, time: 1.05 },
  { from: 0, frames: -1, time: 0 },
  { from: 0, frames: 10, time: 0.35 },
])('$frames frames from $from s', ({ from, frames: count, time }) => {
  const clock = new FilmClock(30)
  clock.seek(from)
  clock.step(count)
  expect(clock.time).toBeCloseTo(time)
})

test('seeks stay within the film; the first one is a change of state', () => {
  const clock = new FilmClock(30)
  clock.seek(99)
  // With a length of 0, meaning unknown, there is no upper limit. The later seeks leave the
  // version alone; setDuration brings it to 2.
  expect([clock.time, clock.snapshot()]).toEqual([99, 1])
  clock.setDuration(10)
  clock.seek(99)
  expect(clock.time).toBe(10)
  clock.seek(-1)
  expect([clock.time, clock.snapshot()]).toEqual([0, 2])
})

test('rates and frame middles', () => {
  expect([5, 0.1, 1.234].map(filmRate)).toEqual([3, 0.25, 1.23])
  expect(frameTime(0, 30)).toBe(1 / 60)
})

test('the sound setting holds for every later clock', () => {
  const clock = new FilmClock(30)
  clock.setVolume(0)
  expect(clock.muted).toBe(true)
  clock.setVolume(0.4)
  expect(readKept(SOUND_KEY)).toEqual({ volume: 0.4, muted: false })
  expect(new FilmClock(30)).toMatchObject({ volume: 0.4, muted: false })
  // A volume that is no number discards the whole setting, muted included, whereas 3 is clamped to
  // 1 and muted is kept.
  writeKept(SOUND_KEY, { volume: '0.5', muted: true })
  expect(new FilmClock(30)).toMatchObject({ volume: 1, muted: false })
  writeKept(SOUND_KEY, { volume: 3, muted: true })
  expect(new FilmClock(30)).toMatchObject({ volume: 1, muted: true })
})
