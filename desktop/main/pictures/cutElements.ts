/*
 * Makes sure that a project's elements have cut-out pictures, and puts a background element into a
 * list. Cutting goes in steps that leave files in the project's element folder, so a later call
 * repeats just what is missing. The cuts themselves are read back from the store, not from the
 * kit's answer.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { firstFree } from '../../../shared/firstFree'
import type { PictureElement } from '../../../shared/server/finder'
import type { NamesLanguage } from '../../bridge/account'
import { BACKGROUND, type ElementCuts } from '../kit/pictures/elementFolder'
import { STILL_MAX_EDGE } from '../media/stills'
import { NAMES } from './finderNames'
import type { ElementStore } from './keptElements'
import type { PictureKit } from './pictureKit'

export type CutDeps = {
  kit: PictureKit
  store: ElementStore
  projects: { videoPathOf: (id: string) => string | null }
}

/** The project's cuts, made when one of the elements has none. Null when the picture is gone. Call it in a turn. */
export async function ensureCuts(
  { kit, store, projects }: CutDeps,
  id: string,
  elements: readonly PictureElement[],
): Promise<ElementCuts | null> {
  const known = store.cutsOf(id)
  // One missing id has everything cut again: with cuts for E1 and E2, asking for E3 renews those
  // as well.
  if (known && elements.every(element => Object.hasOwn(known.cuts, element.id))) return known
  const dir = store.dirOf(id)
  // A picture read earlier is enough, even if the video has gone since.
  if (!existsSync(join(dir, 'picture.png'))) {
    const file = projects.videoPathOf(id)
    if (!file) return null
    await kit('readPicture', { file, dir, longest: STILL_MAX_EDGE })
  }
  if (!existsSync(join(dir, 'around.json'))) await kit('readAround', { dir, elements })
  await kit('cutPicture', { dir, elements, pieces: store.read(id)?.pieces ?? {} })
  return store.cutsOf(id)
}

/** The elements with one for the background at the back of them. */
export function withBackground(elements: readonly PictureElement[], names: NamesLanguage): PictureElement[] {
  // A second call adds nothing, but still answers a new array that the caller may change.
  if (elements.some(({ background }) => background)) return [...elements]
  const background: PictureElement = {
    id: BACKGROUND,
    kind: 'other',
    title: firstFree(NAMES[names].background, name => elements.some(({ title }) => title === name)),
    text: null,
    solid: true,
    box: { x: 0, y: 0, width: 1, height: 1 },
    outline: [
      [0, 0],
      [1, 0],
      [1, 1],
      [0, 1],
    ],
    background: true,
  }
  // First in the list means furthest back.
  return [background, ...elements]
}
