// Draws effects one after another over the length of a video, as the layer that lies on it.

import sharp from 'sharp'
import { type Cue, EFFECT_ID, isCue } from '../../../shared/effectFormat'
import { isNumber, isRecord } from '../../../shared/narrow'
import type { RgbaImage } from '../../shell/shell'
import type { WriteFrame } from '../media/ffmpeg'
import type { EffectTrack, TrackEffect } from '../media/projectExport'
import type { BusyMarks } from './busyMarks'
import { playerAddress } from './effectStage'
import { pngOf } from './pngOf'
import type { Effect } from './scanEffects'
import type { OpenStage, PlayerInfo } from './stage'

/**
 * Narrows unknown input before it is used: the id pattern is tested before `pack` serves to look
 * up an effect, and a negative or non-numeric start is refused.
 */
export const isTrackEffect = (value: unknown): value is TrackEffect =>
  isRecord(value) &&
  typeof value.pack === 'string' &&
  EFFECT_ID.test(value.pack) &&
  isCue(value.cue) &&
  isNumber(value.at) &&
  value.at >= 0

/**
 * Only the length of a cue counts on the track: a cue from 5 to 8 placed at 1 is seen from 1 up
 * to, but not at, 4.
 */
const cueSeconds = (cue: Cue) => cue.end - cue.start

/** The effect to be seen at a moment: where several overlap, the one that started last. */
export const shownAt = (effects: readonly TrackEffect[], seconds: number) =>
  effects.findLast(({ at, cue }) => at <= seconds && seconds < at + cueSeconds(cue))

/** Lets the next frame be drawn while the last one is being packed and written. */
export function writeBehind(write: WriteFrame) {
  let writing: Promise<void> = Promise.resolve()
  return {
    async write(frame: Uint8Array | Promise<Uint8Array>) {
      // Waits for the write before this one, so one at most is under way and the order holds. If
      // that write failed, its error is thrown here and stops the drawing.
      await writing
      writing = Promise.resolve(frame).then(write)
      writing.catch(() => {}) // whoever comes next hears of it
    },
    written: () => writing,
  }
}

export function createTrackDrawing(deps: {
  find: (id: string) => Effect | null
  buildIfNeeded: (effect: Effect) => Promise<unknown>
  openStage: OpenStage
  busy: Pick<BusyMarks, 'downloads' | 'markTrack'>
}) {
  return async function drawEffectTrack(
    given: readonly TrackEffect[],
    { width, height, fps, duration }: EffectTrack,
    write: WriteFrame,
    onProgress: (fraction: number) => void,
    signal: AbortSignal,
  ): Promise<void> {
    const packs = [...new Set(given.map(effect => effect.pack))]
    const installed = new Map(packs.map(pack => [pack, deps.find(pack)]))
    // Checked before anything is marked or opened. The non-null assertions on `installed` further
    // down rest on it.
    if (packs.some(pack => !installed.get(pack) || deps.busy.downloads.has(pack))) {
      throw new Error('effect-missing')
    }
    const unmark = deps.busy.markTrack(packs)
    const behind = writeBehind(write)
    let stage: Awaited<ReturnType<OpenStage>> | null = null
    try {
      for (const effect of installed.values()) await deps.buildIfNeeded(effect!)
      stage = await deps.openStage(width, height)
      const blank = await blankFrame(width, height)
      // `shownAt` takes the last match, so it needs ascending starts. Sorting a copy leaves the
      // caller's list as it was.
      const effects = [...given].sort((a, b) => a.at - b.at)
      const frameCount = Math.max(1, Math.ceil(duration * fps))
      let loaded = ''
      let shown: TrackEffect | undefined
      let player: PlayerInfo | undefined
      let last: { frame: number; picture: RgbaImage } | null = null

      for (let n = 0; n < frameCount; n++) {
        if (signal.aborted) throw new Error('cancelled')
        const seconds = n / fps
        const effect = shownAt(effects, seconds)
        if (!effect) {
          await behind.write(blank)
          continue
        }
        if (effect.pack !== loaded) {
          await stage.load(playerAddress(installed.get(effect.pack)!))
          loaded = effect.pack
          // A newly loaded page has not been given a cue yet, so forgetting `shown` forces the
          // `show` below.
          shown = undefined
        }
        if (effect !== shown || !player) {
          player = await stage.show(effect.cue)
          shown = effect
          // Frame numbers count within one cue, so the last picture must not be compared with
          // frames of the next.
          last = null
        }
        // The player may run at another rate than the track: track frame 45 at 30 fps is 1.5 s.
        // For an effect that starts at 1 s with a 60 fps player, that is player frame 30.
        const wanted = Math.round((seconds - effect.at) * player.fps)
        const frame = Math.min(player.frames - 1, Math.max(0, wanted))
        // Draws only where the picture changes. While frames look the same, `last` keeps the
        // number of the frame really drawn.
        if (!last || (last.frame !== frame && !(await stage.same(last.frame, frame)))) {
          last = { frame, picture: await stage.drawRgba(frame) }
        }
        await behind.write(pngOf(last.picture))
        onProgress((n + 1) / frameCount)
      }
      // The last write has no successor to hear of its failure, so it is awaited here.
      await behind.written()
    } finally {
      unmark()
      await stage?.close().catch(() => {}) // its browser may be gone already
    }
  }
}

const blankFrame = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 4, background: { r: 0, g: 0, b: 0, alpha: 0 } } })
    .png()
    .toBuffer()
