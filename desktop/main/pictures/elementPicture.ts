import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { wholeFile } from '../../../shared/node/wholeFile'
import type { ElementCut } from '../kit/pictures/elementFolder'
import type { ElementStore } from './keptElements'

/** On the stage an element lies where it stood in the whole picture; on its card it fills the place. */
export type ElementView = 'stage' | 'card'

/** Windows are smaller than photos, and a page that decodes a dozen of these in full stands still meanwhile. */
const STAGE_EDGE = 2400
const CARD_EDGE = 400

/** One element alone. Made when it is first asked for. */
export function createElementPicture(store: ElementStore) {
  const underWay = new Map<string, Promise<string>>()

  return async function elementPicture(
    id: string,
    element: string,
    view: ElementView = 'stage',
  ): Promise<string | null> {
    const cuts = store.cutsOf(id)
    const cut = cuts?.cuts[element]
    if (!cuts || !cut) return null
    const source = join(store.dirOf(id), `cut-${element}.png`)
    const file = join(store.dirOf(id), `${view}-${element}.png`)
    const [from, made] = await Promise.all([stat(source), stat(file).catch(() => null)])
    if (made && made.mtimeMs >= from.mtimeMs) return file
    const drawing =
      underWay.get(file) ??
      wholeFile(file, async part => {
        const picture = view === 'card' ? onCard(source) : await onStage(source, cut, cuts.canvas)
        await picture.png({ compressionLevel: 1 }).toFile(part) // shown at once and only here
      }).finally(() => underWay.delete(file))
    underWay.set(file, drawing)
    return drawing
  }
}

const onCard = (source: string) =>
  sharp(source).resize(CARD_EDGE, CARD_EDGE, { fit: 'inside', withoutEnlargement: true })

async function onStage(source: string, cut: ElementCut, canvas: { width: number; height: number }) {
  // Whole pixels become one, so that it stays exactly at its place.
  const times = Math.ceil(Math.max(canvas.width, canvas.height) / STAGE_EDGE)
  const across = spanOf(cut.x, cut.width, canvas.width, times)
  const down = spanOf(cut.y, cut.height, canvas.height, times)
  const clear = { background: { r: 0, g: 0, b: 0, alpha: 0 } }
  const room = { left: across.room, right: across.roomAfter, top: down.room, bottom: down.roomAfter }
  const { data, info } = await sharp(source)
    .ensureAlpha()
    .extend({ ...room, ...clear })
    .raw()
    .toBuffer({ resolveWithObject: true })
  const { width, height, channels } = info
  return sharp(data, { raw: { width, height, channels } })
    .resize(across.length, down.length, { fit: 'fill' })
    .extend({ left: across.start, right: across.after, top: down.start, bottom: down.after, ...clear })
}

/** Where a stretch lies once so many pixels are one, and the room that it needs at both ends to become whole ones. */
function spanOf(from: number, length: number, all: number, times: number) {
  const start = Math.floor(from / times)
  const end = Math.ceil((from + length) / times)
  return {
    start,
    length: end - start,
    after: Math.ceil(all / times) - end,
    room: from - start * times,
    roomAfter: end * times - from - length,
  }
}
