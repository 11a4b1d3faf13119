/*
 * Draws chosen frames of one cue into picture files. The effect is built first, then its cue and
 * canvas size are read from its folder, and a stage of that size shows the cue and draws the
 * frames in turn. The answer pairs each frame number with its file.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isCue } from '../../../../shared/effectFormat'
import { asList } from '../../../../shared/narrow'
import { readRecord } from '../../../../shared/node/readEffectFile'
import type { Effects } from '../../effects/createEffects'
import { onStage, showFitted } from '../../effects/drawing/effectStage'
import { CONTENT, TEMPLATE } from '../../effects/library/effectFiles'
import { drawnSize } from '../../effects/library/effectTexts'
import type { KitServices } from '../protocol'

export type DrawsEffects = Pick<Effects, 'ensureBuilt' | 'effectAtDir' | 'openStage'>

/** Writes frames of a cue as pictures, as the effect's own player draws them. */
export const createEffectStills =
  (effects: DrawsEffects): KitServices['stills'] =>
  async ({ dir, index, frames, target }) => {
    const { ok, errors } = await effects.ensureBuilt(dir)
    const effect = effects.effectAtDir(dir)
    if (!ok || !effect) throw new Error(`the build failed:\n${errors.join('\n')}`)
    const cue = asList(readRecord(dir, CONTENT)?.cues)[index]
    // A place beyond the end of the list gives undefined and stops here too, before the target
    // folder is made.
    if (!isCue(cue)) throw new Error(`content.json has no cue at place ${index}`)
    await mkdir(target, { recursive: true })
    const size = drawnSize(readRecord(dir, TEMPLATE)?.canvas)
    return onStage(effects.openStage, { id: effect.id, dir }, size, async stage => {
      const { frames: length } = await showFitted(stage, cue)
      const written: [number, string][] = []
      // Frames outside the cue are left out without an error: of −1, 0 and 40 in a cue 40 frames
      // long, only 0 is drawn.
      for (const frame of frames.filter(one => one >= 0 && one < length)) {
        const file = join(target, `.still-${frame}.png`)
        await writeFile(file, await stage.draw(frame))
        written.push([frame, file])
      }
      return written
    })
  }
