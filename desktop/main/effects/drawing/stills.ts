// The still pictures that stand for effects in the library, and the other single pictures of them.

import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import sharp from 'sharp'
import { stillFile, stillFrame } from '../../../../shared/effectFormat'
import { asString } from '../../../../shared/narrow'
import { makeInside } from '../../../../shared/node/realPlace'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import type { EffectStill } from '../../../bridge/effects'
import type { RgbaImage } from '../../../shell/shell'
import { fileMemo } from '../../base/fileMemo'
import { writeJson } from '../../base/jsonFiles'
import { orReport, report } from '../../base/report'
import { statsOf } from '../../base/statsOf'
import { soughtSlots } from '../../base/turns'
import { visibleBox } from '../../media/visibleBox'
import type { BusyMarks } from '../library/busyMarks'
import { type Box, PLAYER_PAGE, readStills, STILLS } from '../library/effectFiles'
import {
  canvasOf,
  cuesOf,
  drawnSize,
  type EffectTexts,
  mainCue,
  type Size,
  templateOf,
  typesOf,
} from '../library/effectTexts'
import { type FolderLook, lookAt, markOf } from '../library/folderLook'
import type { Effect } from '../library/scanEffects'
import { PAGES } from './drawFrames'
import { onStage, showFitted } from './effectStage'
import type { OpenStage, PlayerInfo, Stage } from './stage'

const STILL_EDGE = 720
const VISIBLE_ALPHA = 12
const MOMENTS = 13
const STILLS_AT_ONCE = Math.min(2, PAGES)

const keyOf = ({ player, template, content }: FolderLook) => [player, template, content].map(markOf).join('|')

export function createStills(deps: {
  openStage: OpenStage
  readTexts: (folder: string) => EffectTexts
  busy: Pick<BusyMarks, 'isDrawing'>
  onDrawn: (effect: Effect) => void
  /** How long stills keep out of the way of exports. */
  restMs?: number
}) {
  const { openStage, readTexts, busy, restMs = 2000 } = deps
  /** The last key that each folder's stills were drawn for, or tried. */
  const tried = new Map<string, string>()
  /** Folders whose stills were drawn since the start. */
  const drawn = new Set<string>()
  const line = soughtSlots(STILLS_AT_ONCE)
  let closed = false

  const stillsIn = fileMemo(file => readStills(dirname(dirname(file))))

  const isDrawn = ({ dir }: Effect, look: FolderLook) => stillsIn(join(dir, STILLS))?.key === keyOf(look)

  function scheduleStills(effect: Effect, look: FolderLook = lookAt(effect.dir)) {
    const { dir } = effect
    const key = keyOf(look)
    const isLost = drawn.has(dir) && !existsSync(join(dir, STILLS))
    // Files of another key are those of another computer that shares the folder: the two must not draw in turns.
    if ((tried.get(dir) === key && !isLost) || isDrawn(effect, look)) return
    if (!existsSync(join(dir, PLAYER_PAGE))) return
    tried.set(dir, key)
    drawn.delete(dir)
    line
      .inSlot(dir, () => drawStills(effect, key))
      .catch(error => {
        // An effect may be thrown away while it is drawn.
        if (!closed && existsSync(dir)) report('Drawing the stills of an effect', error)
      })
  }

  async function drawStills(effect: Effect, key: string) {
    const { dir } = effect
    while (busy.isDrawing() && !closed) await wait(restMs)
    if (closed) return
    const isCurrent = () => existsSync(dir) && keyOf(lookAt(dir)) === key
    // A newer look may be in the line already, or next to this one.
    const forget = () => tried.get(dir) === key && tried.delete(dir)
    if (!isCurrent()) {
      forget()
      return
    }
    const texts = readTexts(dir)
    if (!texts.template || !texts.content) return

    const files: Record<string, string> = {}
    const boxes: Record<string, Box> = {}
    let interrupted = false
    async function drawTypes(stage: Stage) {
      for (const type of typesOf(texts)) {
        interrupted = busy.isDrawing()
        if (interrupted || closed) return
        const cls = asString(type.class)
        const cue = cuesOf(texts).find(one => one.class === type.class)
        if (!cue) continue
        try {
          const { fps, frames } = await showFitted(stage, cue)
          const frame = stillFrame(frames, fps, templateOf(texts).still === true)
          const still = await scaledStill(await stage.draw(frame))
          if (!isCurrent()) return
          writeAtomic(join(makeInside(dir, 'preview'), stillFile(cls)), still.png)
          files[cls] = stillFile(cls)
          if (still.box) boxes[cls] = still.box
        } catch (error) {
          if (stage.isGone()) throw error
          report('Drawing the still of an effect type', error)
          // The other types still get their pictures.
        }
      }
    }
    // Without a page to draw on, nothing is known about the effect: the next start tries again.
    await onStage(openStage, effect, widestSize(texts), drawTypes)
    if (closed) return
    if (interrupted) {
      forget()
      setTimeout(() => !closed && scheduleStills(effect), restMs * 1.5).unref()
      return
    }
    if (!isCurrent()) {
      forget()
      return
    }
    makeInside(dir, 'preview')
    writeJson(join(dir, STILLS), { key, files, boxes })
    drawn.add(dir)
    deps.onDrawn(effect)
  }

  function stillsOf({ dir }: Effect): EffectStill[] {
    const stills = stillsIn(join(dir, STILLS))
    return Object.entries(stills?.files ?? {}).flatMap(([cls, name]) => {
      const file = `preview/${name}`
      const stats = statsOf(join(dir, file))
      const box = stills!.boxes[cls]
      return stats ? { cls, file, v: markOf(stats), ...(box && { box }) } : []
    })
  }

  /** Works with the effect's first type on a stage. Null when it has nothing to show. */
  async function withMainCue<T>(
    effect: Effect,
    work: (stage: Stage, player: PlayerInfo, isStill: boolean) => Promise<T>,
  ): Promise<T | null> {
    const texts = readTexts(effect.dir)
    const main = mainCue(texts)
    if (!main) return null
    return onStage(openStage, effect, drawnSize(canvasOf(texts, main.type)), async stage =>
      work(stage, await showFitted(stage, main.cue), templateOf(texts).still === true),
    )
  }

  return {
    scheduleStills,
    isDrawn,
    /** The member looks at the effect: of all that wait, its stills come first. */
    seekStills: ({ dir }: Effect) => line.seek(dir),
    stillsOf,

    /** Writes the effect's best frame, in full size. */
    async drawEffect(effect: Effect, target: string): Promise<boolean> {
      try {
        const picture = await withMainCue(effect, (stage, { frames, fps }, isStill) =>
          stage.draw(stillFrame(frames, fps, isStill)),
        )
        if (picture) writeAtomic(target, picture)
        return picture !== null
      } catch (error) {
        report('Drawing an effect', error)
        return false
      }
    },

    /** Whether the effect moves at all. Null when that could not be seen. */
    effectMoves: (effect: Effect): Promise<boolean | null> =>
      withMainCue(effect, async (stage, { frames }) => {
        const moments = Array.from({ length: MOMENTS }, (_, k) =>
          Math.round((k / (MOMENTS - 1)) * (frames - 1)),
        )
        const [first, ...others] = new Set(moments)
        const draw = async (frame: number) => ({ data: await pixelsOf(await stage.draw(frame)) })
        const reference = await draw(first!)
        for (const frame of others) if (looksOther(reference, await draw(frame))) return true
        return false
      }).catch(orReport('Telling whether an effect moves', null)),

    close() {
      closed = true
    },
  }
}

const pixelsOf = (png: Buffer) => sharp(png).ensureAlpha().raw().toBuffer()

/** A few bytes may differ by a little between two pictures of one and the same thing. */
export function looksOther(one: Pick<RgbaImage, 'data'>, other: Pick<RgbaImage, 'data'>): boolean {
  if (one.data.length !== other.data.length) return true
  let count = 0
  for (let index = 0; index < one.data.length; index++) {
    if (Math.abs(one.data[index]! - other.data[index]!) > 6 && ++count > 24) return true
  }
  return false
}

function widestSize(texts: EffectTexts): Size {
  const sizes = [undefined, ...typesOf(texts)].map(type => drawnSize(canvasOf(texts, type)))
  return {
    width: Math.max(...sizes.map(size => size.width)),
    height: Math.max(...sizes.map(size => size.height)),
  }
}

export async function scaledStill(picture: Buffer): Promise<{ png: Buffer; box: Box | null }> {
  const { data, info } = await sharp(picture)
    .resize(STILL_EDGE, STILL_EDGE, { fit: 'inside', withoutEnlargement: true, kernel: 'lanczos3' })
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true })
  const { width, height } = info
  const png = await sharp(data, { raw: { width, height, channels: 4 } })
    .png()
    .toBuffer()
  return { png, box: visiblePart(data, width, height) }
}

/** Where the picture is visible, as fractions of its size. */
function visiblePart(data: Uint8Array, width: number, height: number): Box | null {
  const box = visibleBox(data, width, height, VISIBLE_ALPHA)
  return box && { x: box.x / width, y: box.y / height, width: box.width / width, height: box.height / height }
}
