import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { wholeFile } from '../../../shared/node/wholeFile'
import type { ElementStore } from './keptElements'

/** A picture as large as the whole one, in which only that element shows. Made when it is first asked for. */
export function createElementPicture(store: ElementStore) {
  const underWay = new Map<string, Promise<string>>()

  return async function elementPicture(id: string, element: string): Promise<string | null> {
    const cuts = store.cutsOf(id)
    const cut = cuts?.cuts[element]
    if (!cuts || !cut) return null
    const source = join(store.dirOf(id), `cut-${element}.png`)
    const { canvas } = cuts
    if (cut.width === canvas.width && cut.height === canvas.height) return source
    const file = join(store.dirOf(id), `shown-${element}.png`)
    const [from, made] = await Promise.all([stat(source), stat(file).catch(() => null)])
    if (made && made.mtimeMs >= from.mtimeMs) return file
    const place = {
      left: cut.x,
      top: cut.y,
      right: Math.max(0, canvas.width - cut.x - cut.width),
      bottom: Math.max(0, canvas.height - cut.y - cut.height),
    }
    const drawing =
      underWay.get(file) ??
      wholeFile(file, part =>
        sharp(source)
          .extend({ ...place, background: { r: 0, g: 0, b: 0, alpha: 0 } })
          .png({ compressionLevel: 1 }) // shown at once and only here
          .toFile(part),
      ).finally(() => underWay.delete(file))
    underWay.set(file, drawing)
    return drawing
  }
}
