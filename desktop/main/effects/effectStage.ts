import type { Cue } from '../../../shared/effectFormat'
import type { Size } from './effectTexts'
import { versionOf } from './folderLook'
import type { Effect } from './scanEffects'
import type { OpenStage, PlayerInfo, Stage } from './stage'

export const playerAddress = ({ id, dir }: Pick<Effect, 'id' | 'dir'>) =>
  `ry://gallery/${id}/live/index.html?export&v=${versionOf(dir)}`

/** Shows the cue on a stage that has the size of its player. */
export async function showFitted(stage: Stage, cue: Cue): Promise<PlayerInfo> {
  const player = await stage.show(cue)
  await stage.fit(player.width, player.height)
  return player
}

/** Works with a stage that shows the effect's page, and closes it however the work ends. */
export async function onStage<T>(
  openStage: OpenStage,
  effect: Effect,
  { width, height }: Size,
  work: (stage: Stage) => Promise<T>,
): Promise<T> {
  const stage = await openStage(width, height)
  try {
    await stage.load(playerAddress(effect))
    return await work(stage)
  } finally {
    await stage.close().catch(() => {}) // its browser may be gone already
  }
}
