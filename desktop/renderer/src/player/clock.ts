// The one time of a player. Videos side by side and live effect pages over them all show this moment. The lead
// video's time is the clock's time; without a video the clock runs by the wall clock.
import { useEffect, useState, useSyncExternalStore } from 'react'
import { isNumber, isRecord } from '../../../../shared/narrow'
import { readKept, writeKept } from '../state/kept'

/** A playing follower further away than this from the lead is moved to it. */
export const DRIFT = 0.12
/** A video this close to the time being sought has arrived. */
export const SAME = 0.001
/** Playing from this close to the end starts over. */
export const NEAR_END = 0.05
export const FILM_RATE_MIN = 0.25
export const FILM_RATE_MAX = 3
export const SOUND_KEY = 'lumaquill.film.sound'

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

export const filmRate = (rate: number) => Math.round(clamp(rate, FILM_RATE_MIN, FILM_RATE_MAX) * 100) / 100
/** The middle of the frame, where no rounding of any decoder shows its neighbour. */
export const frameTime = (frame: number, fps: number) => (frame + 0.5) / fps

export function readSound(): { volume: number; muted: boolean } | null {
  const kept = readKept(SOUND_KEY)
  if (!isRecord(kept) || !isNumber(kept.volume) || typeof kept.muted !== 'boolean') return null
  return { volume: clamp(kept.volume, 0, 1), muted: kept.muted }
}
export const saveSound = (volume: number, muted: boolean) => writeKept(SOUND_KEY, { volume, muted })

type Video = HTMLVideoElement
type Range = readonly [from: number, to: number]

/** Playing an ended video would send it back to its beginning. */
const atEnd = (video: Video) => video.ended || video.currentTime >= video.duration

/** Clips that are served without byte ranges can only stand on their first frame or play on. */
const isSeekable = ({ readyState, seekable }: Video) =>
  readyState === 0 || (seekable.length > 0 && seekable.end(seekable.length - 1) > 0)

export class FilmClock {
  time = 0
  /** 0 while it is not known. */
  duration = 0
  playing = false
  /** Nobody has played or sought since the clock was made or stopped. */
  stopped = true
  muted: boolean
  volume: number
  rate = 1
  loop: Range | undefined
  /** At the end, go on from 0. Owners set it before they play. */
  repeat = false
  lead: Video | undefined
  readonly followers = new Set<Video>()

  /** The time being sought, until every video stands on it. */
  private wanted: number | undefined
  /** Where each video was sent for `wanted`: a seek that ends elsewhere is not tried again. */
  private readonly sentTo = new Map<Video, number>()
  private resume = false
  private stopAt: number | undefined
  private held = false
  private frame = 0
  private lastMs: number | undefined
  private version = 0
  private readonly timeListeners = new Set<(seconds: number) => void>()
  private readonly stateListeners = new Set<() => void>()

  constructor(public fps: number) {
    const { volume, muted } = readSound() ?? { volume: 1, muted: false }
    this.volume = volume
    this.muted = muted
  }

  /** Answers the way to detach the video again. */
  attach(video: Video, lead: boolean): () => void {
    if (lead) {
      this.lead = video
      video.volume = this.volume
      if (this.wanted === undefined) this.want(this.time)
      if (this.playing) {
        this.haltAll()
        this.resume = true
      }
    } else {
      this.followers.add(video)
    }
    video.playbackRate = this.rate

    const onChange = () => {
      if (this.lead === video && Number.isFinite(video.duration) && video.duration !== this.duration) {
        this.duration = video.duration
        this.notify()
      }
      this.wake()
    }
    const events = ['loadedmetadata', 'durationchange', 'seeked', 'ended']
    for (const event of events) video.addEventListener(event, onChange)
    onChange()
    return () => {
      for (const event of events) video.removeEventListener(event, onChange)
      if (this.lead === video) this.lead = undefined
      this.followers.delete(video)
      this.sentTo.delete(video)
      this.wake()
    }
  }

  videos = (): Video[] => [...(this.lead ? [this.lead] : []), ...this.followers]

  /** For a clock that no video leads, or one that does not know its own length, as browsers record them. */
  setDuration(seconds: number) {
    if (Number.isFinite(this.lead?.duration) || !(seconds > 0) || seconds === this.duration) return
    this.duration = seconds
    this.notify()
  }

  play() {
    if (!this.playing) {
      this.playing = true
      this.stopped = false
      if (this.duration > 0 && this.time >= this.duration - NEAR_END) {
        this.time = 0
        this.want(0)
      }
      if (this.wanted === undefined) this.startAll()
      else this.resume = true
      this.notify()
    }
    this.wake()
  }

  pause() {
    this.playing = false
    this.resume = false
    this.stopAt = undefined
    this.haltAll()
    this.notify()
    this.wake()
  }

  toggle() {
    if (this.playing) this.pause()
    else this.play()
  }

  /** Goes on playing from there when it played before. */
  seek(seconds: number, keepEnd = false) {
    const target = clamp(seconds, 0, this.duration > 0 ? this.duration : Number.POSITIVE_INFINITY)
    if (!keepEnd) this.stopAt = undefined
    this.time = target
    this.want(target)
    if (this.playing) {
      this.haltAll()
      this.resume = true
    }
    if (this.stopped) {
      this.stopped = false
      this.notify()
    }
    this.emit()
    this.wake()
  }

  step(frames: number) {
    if (this.playing) this.pause()
    // A frame's time is often a hair below its multiple of the frame length.
    const frameNow = Math.floor(this.time * this.fps + 1e-6)
    this.seek(frameTime(frameNow + frames, this.fps))
  }

  stop() {
    this.stopAt = undefined
    this.loop = undefined
    this.stopped = true
    this.rewind(0, false)
  }

  playRange(from: number, to: number) {
    this.stopAt = to
    this.stopped = false
    this.rewind(from, true)
  }

  private rewind(start: number, playing: boolean) {
    this.haltAll()
    this.time = start
    this.want(start)
    this.playing = playing
    this.resume = playing
    this.notify()
    this.emit()
    this.wake()
  }

  setFps(fps: number) {
    this.fps = fps
  }

  setRate(rate: number) {
    this.rate = filmRate(rate)
    for (const video of this.videos()) video.playbackRate = this.rate
    this.notify()
  }

  setMuted(muted: boolean) {
    this.muted = muted
    saveSound(this.volume, muted)
    this.notify()
  }

  setVolume(volume: number) {
    this.volume = clamp(volume, 0, 1)
    this.muted = this.volume === 0
    if (this.lead) this.lead.volume = this.volume
    saveSound(this.volume, this.muted)
    this.notify()
  }

  setLoop(loop: Range | undefined) {
    this.loop = loop
    this.notify()
  }

  suspend(videos: Iterable<Video>) {
    this.held = this.playing
    this.playing = false
    this.resume = false
    for (const video of videos) video.pause()
    this.notify()
  }

  restore() {
    if (!this.held) return
    this.held = false
    this.play()
  }

  /** Called with the time on every animation frame while it moves, so it must be cheap. */
  onTime(listener: (seconds: number) => void): () => void {
    this.timeListeners.add(listener)
    listener(this.time)
    return () => void this.timeListeners.delete(listener)
  }

  subscribe = (listener: () => void): (() => void) => {
    this.stateListeners.add(listener)
    return () => void this.stateListeners.delete(listener)
  }
  snapshot = () => this.version

  /** Stops all frames. A clock that is used again after this wakes with its next operation. */
  dispose() {
    cancelAnimationFrame(this.frame)
    this.frame = 0
    this.lastMs = undefined
  }

  wake() {
    if (this.frame === 0) this.frame = requestAnimationFrame(() => this.tick())
  }

  private notify() {
    this.version++
    for (const listener of [...this.stateListeners]) listener()
  }

  private emit() {
    for (const listener of [...this.timeListeners]) listener(this.time)
  }

  private want(seconds: number) {
    this.wanted = seconds
    this.sentTo.clear()
  }

  private haltAll() {
    for (const video of this.videos()) video.pause()
  }

  private startAll() {
    for (const video of this.videos()) {
      if (atEnd(video)) continue
      video.play().catch((error: unknown) => {
        const refused = error instanceof DOMException && error.name === 'NotAllowedError'
        if (!refused || video !== this.lead || !this.playing) return
        this.playing = false
        this.notify()
      })
    }
  }

  private tick() {
    this.frame = 0
    const { lead } = this
    if (!lead) return this.drawnTick()
    this.lastMs = undefined
    if (this.wanted === undefined) this.follow(lead)
    else this.settle(this.wanted)

    const time = this.wanted ?? lead.currentTime
    if (this.playing && this.wanted === undefined) {
      if (this.stopAt !== undefined && time >= this.stopAt) this.pause()
      else if (this.loop && time >= this.loop[1]) this.seek(this.loop[0], true)
      else if (lead.ended && this.repeat) this.seek(0, true)
      else if (lead.ended) {
        this.playing = false
        this.haltAll()
        this.notify()
      }
    }
    if (this.wanted === undefined) this.time = time
    this.emit()
    if (this.wanted !== undefined || this.playing || this.videos().some(({ seeking }) => seeking)) this.wake()
  }

  /** Brings every video to the target. They start again only when all of them stand there. */
  private settle(target: number) {
    let arrived = true
    for (const video of this.videos()) {
      const goal = Number.isFinite(video.duration) ? Math.min(target, video.duration) : target
      if (video.seeking) arrived = false
      else if (Math.abs(video.currentTime - goal) > SAME && this.sentTo.get(video) !== goal) {
        this.sentTo.set(video, goal)
        video.currentTime = goal
        arrived = false
      }
    }
    if (!arrived) return
    this.wanted = undefined
    if (!this.resume) return
    this.resume = false
    this.startAll()
  }

  private follow(lead: Video) {
    for (const video of this.followers) {
      const inside = !Number.isFinite(video.duration) || lead.currentTime < video.duration
      if (inside && !video.seeking) {
        const drifted = Math.abs(video.currentTime - lead.currentTime) > DRIFT
        if (drifted && isSeekable(video)) video.currentTime = lead.currentTime
        else if (this.playing && video.paused && !atEnd(video)) video.play().catch(() => {})
      }
      if (!this.playing && !video.paused) video.pause()
    }
  }

  private drawnTick() {
    const nowMs = performance.now()
    if (this.wanted !== undefined) {
      this.time = this.wanted
      this.wanted = undefined
      this.resume = false
    } else if (this.playing && this.lastMs !== undefined) {
      this.time = this.drawnTime(this.time + ((nowMs - this.lastMs) / 1000) * this.rate)
    }
    this.lastMs = this.playing ? nowMs : undefined
    this.emit()
    if (this.playing) this.wake()
  }

  private drawnTime(time: number): number {
    if (this.stopAt !== undefined && time >= this.stopAt) {
      const end = this.stopAt
      this.stopAt = undefined
      this.endDrawn()
      return end
    }
    if (this.loop && time >= this.loop[1]) return this.loop[0]
    if (this.duration > 0 && time >= this.duration) {
      if (this.repeat) return 0
      this.endDrawn()
      return this.duration
    }
    return time
  }

  private endDrawn() {
    this.playing = false
    this.notify()
  }
}

/** A clock of the component's own. */
export function useFilmClock(fps: number): FilmClock {
  const [clock] = useState(() => new FilmClock(fps))
  useEffect(() => clock.setFps(fps), [clock, fps])
  useEffect(() => {
    if (clock.playing) clock.wake()
    return () => clock.dispose()
  }, [clock])
  return clock
}

/** Draws the component again after every change of the clock's state, though not for the time alone. */
export function useFilmClockState(clock: FilmClock): FilmClock {
  useSyncExternalStore(clock.subscribe, clock.snapshot)
  return clock
}
