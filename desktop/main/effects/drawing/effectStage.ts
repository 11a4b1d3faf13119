import type { Cue } from '../../../../shared/effectFormat'
import type { Size } from '../library/effectTexts'
import { versionOf } from '../library/folderLook'
import type { Effect } from '../library/scanEffects'
import type { OpenStage, PlayerInfo, Stage } from './stage'

export const playerAddress = ({ id, dir }: Pick<Effect, 'id' | 'dir'>) =>
  `ry://gallery/${id}/live/index.html?export&v=${versionOf(dir)}`

/** Shows the cue on a stage that has the size of its player. */
export async function showFitted(stage: Stage, cue: Cue): Promise<PlayerInfo> {
  const player = await stage.show(cue)
  await stage.fit(player.width, player.height)
  return player
}

/** Its browser may be gone already. */
export const shut = async (stage: { close(): Promise<void> } | null) => stage?.close().catch(() => {})

/** A stage that is ready for its work. Whoever asks for it closes it. */
export async function readyStage(
  openStage: OpenStage,
  { width, height }: Size,
  prepare: (stage: Stage) => Promise<unknown>,
): Promise<Stage> {
  const stage = await openStage(width, height)
  try {
    await prepare(stage)
    return stage
  } catch (error) {
    await shut(stage)
    throw error
  }
}

/** Works with a stage that shows the effect's page, and closes it however the work ends. */
export async function onStage<T>(
  openStage: OpenStage,
  effect: Pick<Effect, 'id' | 'dir'>,
  size: Size,
  work: (stage: Stage) => Promise<T>,
): Promise<T> {
  const stage = await readyStage(openStage, size, page => page.load(playerAddress(effect)))
  try {
    return await work(stage)
  } finally {
    await shut(stage)
  }
}
