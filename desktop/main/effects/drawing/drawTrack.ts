// Draws effects one after another over the length of a video, as the layer that lies on it.

import sharp from 'sharp'
import { type Cue, EFFECT_ID, isCue } from '../../../../shared/effectFormat'
import { isNumber, isRecord } from '../../../../shared/narrow'
import type { RgbaImage } from '../../../shell/shell'
import { throwIfCancelled } from '../../base/cancelling'
import type { DrawEffectTrack, TrackEffect } from '../../projects/projectExport'
import type { BusyMarks } from '../library/busyMarks'
import type { Effect } from '../library/scanEffects'
import { drawInOrder } from './drawInOrder'
import { playerAddress, shut } from './effectStage'
import { pngOf } from './pngOf'
import type { OpenStage, PlayerInfo, Stage } from './stage'

export const isTrackEffect = (value: unknown): value is TrackEffect =>
  isRecord(value) &&
  typeof value.pack === 'string' &&
  EFFECT_ID.test(value.pack) &&
  isCue(value.cue) &&
  isNumber(value.at) &&
  value.at >= 0

const cueSeconds = (cue: Cue) => cue.end - cue.start

/** The effect to be seen at a moment: where several overlap, the one that started last. */
export const shownAt = (effects: readonly TrackEffect[], seconds: number) =>
  effects.findLast(({ at, cue }) => at <= seconds && seconds < at + cueSeconds(cue))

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
    const unmark = deps.busy.markTrack(packs)
    let first: TrackPage | null = null
    try {
      for (const effect of installed.values()) {
        const problem = await deps.whyNoPlayer(effect!)
        if (problem) throw new Error(problem)
      }
      const addresses = new Map(packs.map(pack => [pack, playerAddress(installed.get(pack)!)]))
      const openAnother = async () => trackPage(await deps.openStage(width, height), addresses)
      first = await openAnother()
      const blank = await blankFrame(width, height)
      const effects = [...given].sort((a, b) => a.at - b.at)
      const frameCount = Math.max(1, Math.ceil(duration * fps))
      await drawInOrder(
        frameCount,
        { first, openAnother },
        async (frame, onPage) => {
          const seconds = frame / fps
          const effect = shownAt(effects, seconds)
          return effect ? pngOf(await onPage(page => page.draw(effect, seconds))) : blank
        },
        async (picture, frame) => {
          throwIfCancelled(signal)
          await write(picture)
          if (picture !== blank) onProgress((frame + 1) / frameCount)
        },
      )
    } finally {
      unmark()
      await shut(first)
    }
  }
}

type TrackPage = ReturnType<typeof trackPage>

/** A stage that goes from effect to effect, and loads or draws nothing twice in a row. */
function trackPage(stage: Stage, addresses: ReadonlyMap<string, string>) {
  let loaded = ''
  let shown: { effect: TrackEffect; player: PlayerInfo } | null = null
  let last: { frame: number; picture: RgbaImage } | null = null
  return {
    async draw(effect: TrackEffect, seconds: number): Promise<RgbaImage> {
      if (effect.pack !== loaded) {
        await stage.load(addresses.get(effect.pack)!)
        loaded = effect.pack
        shown = null
      }
      if (shown?.effect !== effect) {
        shown = { effect, player: await stage.show(effect.cue) }
        last = null
      }
      const { fps, frames } = shown.player
      const frame = Math.min(frames - 1, Math.max(0, Math.round((seconds - effect.at) * fps)))
      if (!last || (last.frame !== frame && !(await stage.same(last.frame, frame)))) {
        last = { frame, picture: await stage.drawRgba(frame) }
      }
      return last.picture
    },
    close: () => stage.close(),
  }
}

const blankFrame = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 4, background: { r: 0, g: 0, b: 0, alpha: 0 } } })
    .png()
    .toBuffer()
