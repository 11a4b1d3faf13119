// Draws effects one after another over the length of a video, as the layer that lies on it.

import { type Cue, EFFECT_ID, isCue } from '../../../../shared/effectFormat'
import { isNumber, isRecord } from '../../../../shared/narrow'
import { throwIfCancelled } from '../../base/cancelling'
import type { DrawEffectTrack, TrackEffect } from '../../projects/projectExport'
import type { BusyMarks } from '../library/busyMarks'
import type { Effect } from '../library/scanEffects'
import { drawFrames } from './drawFrames'
import { playerAddress, shut } from './effectStage'
import { type Ink, NO_INK } from './ink'
import type { OpenStage, PlayerInfo, Stage } from './stage'

export const isTrackEffect = (value: unknown): value is TrackEffect =>
  isRecord(value) &&
  typeof value.pack === 'string' &&
  EFFECT_ID.test(value.pack) &&
  isCue(value.cue) &&
  isNumber(value.at) &&
  value.at >= 0

/**
 * Cue times are its own, not the video's, so just their difference counts on the track.
 */
const cueSeconds = (cue: Cue) => cue.end - cue.start

/** The effect to be seen at a moment: where several overlap, the one that started last. */
export const shownAt = (effects: readonly TrackEffect[], seconds: number) =>
  effects.findLast(({ at, cue }) => at <= seconds && seconds < at + cueSeconds(cue))

/**
 * The returned function checks the packs, opens the first page and leaves order and pace to
 * `drawFrames`, which opens further pages through the same `openAnother`.
 */
export function createTrackDrawing(deps: {
  find: (id: string) => Effect | null
  whyNoPlayer: (effect: Effect) => Promise<string | null>
  openStage: OpenStage
  busy: Pick<BusyMarks, 'downloads' | 'markTrack'>
}): DrawEffectTrack {
  return async function drawEffectTrack(given, { width, height, fps, duration }, write, onProgress, signal) {
    const packs = [...new Set(given.map(effect => effect.pack))]
    const installed = new Map(packs.map(pack => [pack, deps.find(pack)]))
    if (packs.some(pack => !installed.get(pack) || deps.busy.downloads.has(pack))) {
      throw new Error('effect-missing')
    }
    // Marks the packs for as long as the drawing lasts. The `finally` below takes the mark back,
    // also after an error or a cancel.
    const unmark = deps.busy.markTrack(packs)
    let first: TrackPage | null = null
    try {
      for (const effect of installed.values()) {
        const problem = await deps.whyNoPlayer(effect!)
        if (problem) throw new Error(problem)
      }
      // Worked out once, so that pages which join later load the same addresses as the first.
      const addresses = new Map(packs.map(pack => [pack, playerAddress(installed.get(pack)!)]))
      const openAnother = async () => trackPage(await deps.openStage(width, height), addresses)
      first = await openAnother()
      const effects = [...given].sort((a, b) => a.at - b.at)
      // A part of a frame at the end still gets a whole one: 2.01 s at 30 fps is 60.3, so 61
      // frames.
      const frames = Math.max(1, Math.ceil(duration * fps))
      // The `await` matters: without it the `finally` would unmark the packs and close the first
      // page while frames are still being drawn.
      return await drawFrames(
        { width, height, frames },
        { first, openAnother },
        async (frame, onPage) => {
          // Thrown inside the frame's promise, so a cancel reaches the caller when that frame's
          // turn comes.
          throwIfCancelled(signal)
          const effect = shownAt(effects, frame / fps)
          // A gap between effects takes up no page.
          return effect ? onPage(page => page.draw(effect, frame / fps)) : NO_INK
        },
        write,
        frame => shownAt(effects, frame / fps) && onProgress((frame + 1) / frames),
      )
    } finally {
      unmark()
      // `drawFrames` closes only the pages it opened itself, so the first is closed here. It is
      // null if opening failed.
      await shut(first)
    }
  }
}

type TrackPage = ReturnType<typeof trackPage>

/** A stage that goes from effect to effect. Frames may be asked for while others are being drawn. */
function trackPage(stage: Stage, addresses: ReadonlyMap<string, string>) {
  let loaded = ''
  let shown: { effect: TrackEffect; player: PlayerInfo } | null = null
  // The tail of a queue. Each call of `draw` starts after the one before has shown its effect and
  // asked for its frame, so no two calls change `loaded` and `shown` at once.
  let ready: Promise<unknown> = Promise.resolve()

  async function show(effect: TrackEffect): Promise<PlayerInfo> {
    // Compared by identity: two entries with equal cues are still shown anew.
    if (shown?.effect === effect) return shown.player
    if (effect.pack !== loaded) {
      await stage.load(addresses.get(effect.pack)!)
      loaded = effect.pack
    }
    shown = { effect, player: await stage.show(effect.cue) }
    return shown.player
  }
  return {
    async draw(effect: TrackEffect, seconds: number): Promise<Ink> {
      const asked = ready.then(async () => {
        const { fps, frames } = await show(effect)
        const frame = Math.min(frames - 1, Math.max(0, Math.round((seconds - effect.at) * fps)))
        // The promise is wrapped in an object on purpose. Returned bare, it would be awaited by
        // the chain, and the next frame could not be asked for until these pixels had arrived.
        return { ink: stage.drawInk(frame) } // on its way: the next may be asked for
      })
      // A failure goes to whoever asked for that frame, through `asked`. The queue itself goes on.
      ready = asked.catch(() => {})
      return (await asked).ink
    },
    missingFonts: stage.missingFonts,
    close: () => stage.close(),
  }
}
