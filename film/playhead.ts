/**
 * Keeps the current frame and moves it by the clock while playing. Each start notes the time and
 * the frame it began from, and every tick works out the frame from these two, so rounding never
 * adds up. New frames from ticks and seeks pass through show, which draws first and tells the
 * listeners afterwards. The owner calls load to set the real length and rate.
 */
export type Reel = { frames: number; fps: number; loop: boolean }

export type PlayerRef = {
  play(): void
  pause(): void
  toggle(): void
  /** The frame is drawn when this returns. */
  seekTo(frame: number): void
  isPlaying(): boolean
  getCurrentFrame(): number
}

export type Playhead = PlayerRef & {
  /** Takes another length or rate and goes on from the same frame. */
  load(reel: Reel): void
  /** Calls the listener after every new frame, play and pause. */
  onChange(listener: () => void): () => void
}

/** Follows the clock, not the number of frames drawn: a slow effect skips frames and never runs late. */
export function createPlayhead(startFrame: number, draw: (frame: number) => void): Playhead {
  // Stands in until load is called, just long enough to hold the first frame.
  let reel: Reel = { frames: startFrame + 1, fps: 30, loop: false }
  let frame = startFrame
  let playing: { sinceMs: number; fromFrame: number; request: number } | null = null
  const listeners = new Set<() => void>()
  const announce = () => {
    for (const listener of listeners) listener()
  }

  function show(next: number) {
    if (next === frame) return
    frame = next
    draw(frame)
    announce()
  }

  function tick(nowMs: number) {
    if (!playing) return
    // The time given to an animation frame can lie before the start noted by performance.now(),
    // hence the floor of 0.
    const passed = Math.max(0, Math.floor(((nowMs - playing.sinceMs) / 1000) * reel.fps))
    const next = playing.fromFrame + passed
    // Requested before anything is shown, so that a pause or seek made by a listener cancels this
    // request.
    playing.request = requestAnimationFrame(tick)
    if (next < reel.frames) show(next)
    else if (reel.loop) show(next % reel.frames)
    else {
      // Pausing first means that whoever hears of the last frame already finds the player stopped.
      playhead.pause()
      show(reel.frames - 1)
    }
  }

  function start() {
    if (playing) cancelAnimationFrame(playing.request)
    playing = { sinceMs: performance.now(), fromFrame: frame, request: requestAnimationFrame(tick) }
  }

  const playhead: Playhead = {
    play() {
      if (playing) return
      if (!reel.loop && frame >= reel.frames - 1) show(0)
      start()
      announce()
    },
    pause() {
      if (!playing) return
      cancelAnimationFrame(playing.request)
      playing = null
      announce()
    },
    toggle: () => (playing ? playhead.pause() : playhead.play()),
    seekTo(next) {
      // NaN becomes 0 here, and fractions are rounded down.
      show(Math.min(reel.frames - 1, Math.max(0, Math.floor(next) || 0)))
      // Without a new start the next tick would count from the old frame and undo the seek.
      if (playing) start()
    },
    isPlaying: () => playing !== null,
    getCurrentFrame: () => frame,
    load(next) {
      const same = next.frames === reel.frames && next.fps === reel.fps
      reel = next
      // Only the loop can differ now, so the running count is kept.
      if (same) return
      // Not drawn from here: the player brings its own frame into range when it renders.
      frame = Math.min(frame, reel.frames - 1)
      if (playing) start()
      announce()
    },
    onChange(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  return playhead
}
