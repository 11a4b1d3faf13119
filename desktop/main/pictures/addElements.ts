// Elements that the member adds to those that were found: several as one, all of them, or what lies behind them. Each
// comes with a style in the project's result and an effect of its own, or not at all.

import { copyFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { linkedEffect } from '../../../shared/effectFormat'
import { firstFree } from '../../../shared/firstFree'
import { isRecord } from '../../../shared/narrow'
import { readRecord } from '../../../shared/node/readEffectFile'
import type { PictureElement } from '../../../shared/server/finder'
import type { NamesLanguage } from '../../bridge/account'
import type { MadeElement } from '../../bridge/pictures'
import { writeJson } from '../base/jsonFiles'
import { report } from '../base/report'
import { TEMPLATE } from '../effects/library/effectFiles'
import { isChanged } from '../effects/library/sourceHash'
import { BACKGROUND, type ElementCut, type ElementCuts } from '../kit/pictures/elementFolder'
import { addStyle, dropStyles, type KnownStyle, readStyles } from '../projects/resultStyles'
import { ensureCuts, withBackground } from './cutElements'
import { type ElementParts, elementLink, hasWords, type Layer, placeOf } from './elementEffect'
import type { EffectDeps, ElementEffects } from './elementEffects'
import { NAMES } from './finderNames'
import { boxOf, type KeptElements } from './keptElements'

/**
 * The two are matched by title, which is why titles have to stay unique within a project.
 */
type Chosen = { element: PictureElement; style: KnownStyle }
type Opened = { folder: string; kept: KeptElements; styles: KnownStyle[] }

export function createAddElements(deps: EffectDeps, elementEffects: ElementEffects) {
  const { kit, store, projects, effects } = deps

  // Null when the project has no folder, no kept elements or no reachable root. Call it inside
  // `store.inTurn`: what it reads is later written back whole, and a change made in between would
  // be lost.
  function open(id: string): Opened | null {
    const folder = projects.folderOf(id)
    const kept = store.read(id)
    return folder && kept && projects.rootReady() ? { folder, kept, styles: readStyles(folder) } : null
  }

  const addElement = (id: string, styleIds: string[], names: NamesLanguage) =>
    store.inTurn(id, async () => {
      const opened = open(id)
      return opened && compose(id, opened, styleIds, names, false)
    })

  // Null as well when the picture already has a whole, or when fewer than two elements would go
  // into it.
  const addWhole = (id: string, names: NamesLanguage) =>
    store.inTurn(id, async () => {
      const opened = open(id)
      if (!opened || opened.kept.elements.some(({ whole }) => whole)) return null
      // Elements with `of` are themselves put together from others. Taking them in would draw the
      // same pieces twice.
      const single = new Set(opened.kept.elements.filter(({ of }) => !of).map(({ title }) => title))
      const styleIds = opened.styles.filter(({ title }) => single.has(title)).map(style => style.id)
      return styleIds.length > 1 ? compose(id, opened, styleIds, names, true) : null
    })

  // Runs in the caller's turn. It collects one picture file per chosen element, has them composed
  // into a new cut, stores cut and element, and then makes style and effect. A failure on the way
  // gives null and puts the old list of elements back.
  async function compose(
    id: string,
    { folder, kept, styles }: Opened,
    styleIds: string[],
    names: NamesLanguage,
    whole: boolean,
  ): Promise<MadeElement | null> {
    const cuts = await ensureCuts(deps, id, kept.elements)
    if (!cuts) return null
    // An element whose style is gone drops out here. The order is that of the kept elements, not
    // of `styleIds`, and it becomes the order of the layers: asking for the styles of E3 and E1
    // still puts E1 behind E3.
    const styled = kept.elements.flatMap((element): Chosen[] => {
      const style = styles.find(({ title }) => title === element.title)
      return style ? [{ element, style }] : []
    })
    const chosen = styled.filter(({ style }) => styleIds.includes(style.id))
    // One above the highest number in use: E1, E2 and E5 give E6, and an empty list gives E1. An
    // id without a number after its first letter counts as 0.
    const newId = `E${Math.max(0, ...kept.elements.map(element => Number(element.id.slice(1)) || 0)) + 1}`
    const dir = store.dirOf(id)
    const drawn: string[] = []
    try {
      const layers: Layer[] = []
      for (const one of chosen) {
        const file = join(dir, `drawn-${newId}-${one.element.id}.png`)
        // Noted before anything is drawn, so that a half-written file is removed too. Elements
        // that need no drawing leave a name without a file, which `force` tolerates.
        drawn.push(file)
        const layer = await layerOf(one, cuts, dir, file)
        if (layer) layers.push(layer)
      }
      // Nothing has been stored up to here, so there is nothing to take back.
      if (layers.length === 0) return null
      const target = join(dir, `cut-${newId}.png`)
      const places = layers.map(({ file, x, y }) => ({ file, x, y }))
      const cut = await kit('composePicture', { ...cuts.canvas, layers: places, target })
      if (!cut) return null

      const [single, ...others] = chosen
      // A single element whose effect has words becomes a copy of that effect's folder and keeps
      // its text. Several together are plain pictures, so their text is null.
      const copied = others.length === 0 && single ? wordsOf(single) : null
      const kinds = new Set(chosen.map(({ element }) => element.kind))
      // Styles count too, because a new title equal to that of some style would tie the element to
      // the wrong one.
      const titles = new Set([...kept.elements, ...styles].map(({ title }) => title))
      const isTaken = (title: string) => titles.has(title)
      const element: PictureElement = {
        id: newId,
        kind: kinds.size === 1 ? chosen[0]!.element.kind : 'other',
        title: whole ? firstFree(NAMES[names].whole, isTaken) : titleOf(chosen, styled, isTaken, names),
        text: copied ? single!.element.text : null,
        solid: false,
        box: boxOf(cut.outline),
        outline: cut.outline,
        of: chosen.map(one => one.element.id),
        ...(whole && { whole }),
      }
      // If the effect fails, just the list of elements is put back. The next attempt then arrives
      // at the same id and writes over this cut and its file.
      store.writeCuts(id, { ...cuts, cuts: { ...cuts.cuts, [newId]: cut } })
      store.write(id, { ...kept, elements: [...kept.elements, element] })
      // A single layer is not used as such: `writeElement` then takes the `cut-` file composed
      // above.
      const parts = { element, cut: { ...cut, canvas: cuts.canvas }, letters: null, layers, copied }
      const made = await addMade(id, folder, parts, names)
      if (!made) store.write(id, kept)
      return made
    } catch (error) {
      report('Putting elements of a picture together', error)
      store.write(id, kept)
      return null
    } finally {
      // Not earlier, since making the effect copies these files into its `public` folder.
      for (const file of drawn) await rm(file, { force: true })
    }
  }

  /** An effect that the member changed is taken as it looks now, another one as it was cut out. */
  async function layerOf(
    { element, style }: Chosen,
    { canvas, cuts }: ElementCuts,
    dir: string,
    drawnFile: string,
  ): Promise<Layer | null> {
    // A drawn effect fills the whole canvas, hence 0,0 and the canvas size; a cut has its own
    // smaller place. When drawing fails, the cut is used after all, and without a cut the element
    // is left out.
    const name = element.title
    const effect = effects.find(linkedEffect(style.effect))
    if (effect && isChanged(effect) && (await effects.drawEffect(effect.id, drawnFile)))
      return { file: drawnFile, name, x: 0, y: 0, ...canvas }
    const cut = cuts[element.id]
    return cut ? { file: join(dir, `cut-${element.id}.png`), name, ...placeOf(cut) } : null
  }

  /** The folder of its effect, when words can be typed into it. They can be typed into a copy, too. */
  function wordsOf({ style }: Chosen): string | null {
    const effect = effects.find(linkedEffect(style.effect))
    return effect && hasWords(effect.dir) ? effect.dir : null
  }

  /** The style and the effect of a new element, or neither. */
  async function addMade(
    id: string,
    folder: string,
    parts: ElementParts,
    names: NamesLanguage,
  ): Promise<MadeElement | null> {
    const { kind, title } = parts.element
    // The style comes first because its id goes into the effect's meta and the effect is linked to
    // it. `makeLinked` clears its own folder on failure, so only the style has to be dropped here.
    const style = addStyle(folder, { kind, title })
    if (!style) return null
    try {
      const { effect } = await elementEffects.makeLinked(id, folder, style, parts, names)
      return { id: style, kind, title, effect: elementLink(effect) }
    } catch (error) {
      report('Making the effect of an added element', error)
      dropStyles(folder, [style])
      return null
    }
  }

  const addBackground = (id: string, names: NamesLanguage) =>
    store.inTurn(id, async (): Promise<MadeElement | null> => {
      const opened = open(id)
      // Set once a try has found nothing behind the elements, so that the costly cutting is not
      // repeated.
      if (!opened || opened.kept.noBackground) return null
      const { folder, kept, styles } = opened
      if (kept.elements.some(({ background }) => background)) return null
      // Has the picture and its surroundings read if they are not there yet. The cutting below
      // runs even when all cuts are known, since it is what yields the background.
      if (!(await ensureCuts(deps, id, kept.elements))) return null
      const dir = store.dirOf(id)
      const { background } = await kit('cutPicture', {
        dir,
        elements: kept.elements,
        pieces: kept.pieces ?? {},
      })
      // Read again, because the cutting has just replaced what was stored.
      const cuts = store.cutsOf(id)
      const plate = cuts?.cuts[BACKGROUND]
      if (!background || !plate) {
        store.write(id, { ...kept, noBackground: true })
        return null
      }
      // With a background their rims were cut anew, so that both fit together.
      for (const element of kept.elements) {
        const style = styles.find(({ title }) => title === element.title)
        const cut = cuts.cuts[element.id]
        // Elements put together from others are passed over; they keep the picture they were
        // composed with.
        if (style && cut && !element.of) await renewPicture(style, join(dir, `cut-${element.id}.png`), cut)
      }
      const elements = withBackground(kept.elements, names)
      // The background is first in the list: `withBackground` puts it there, and the check above
      // made sure that there was none before.
      const parts = { element: elements[0]!, cut: { ...plate, canvas: cuts.canvas }, letters: null }
      const made = await addMade(id, folder, parts, names)
      // Stored after the effect exists. If that fails, the list stays as it was and the member can
      // try again.
      if (made) store.write(id, { ...kept, elements, at: Date.now() })
      return made
    })

  // Puts the new cut into an effect that is still unsaved and untouched; one that the member
  // changed or keeps stays as it is. Effects of layers have no part called `picture` and are
  // turned away, too.
  async function renewPicture(style: KnownStyle, file: string, cut: ElementCut) {
    const effect = elementEffects.untouchedEffect(style.effect)
    const template = effect?.unsaved ? readRecord(effect.dir, TEMPLATE) : null
    const parts = isRecord(template?.parts) ? template.parts : {}
    if (!effect || !isRecord(parts.picture) || !isRecord(parts.picture.styles)) return
    // Just the place is replaced. File name, opacity and the other parts stay, and found words get
    // the same new place so that they go on matching the picture.
    const styles = { ...parts.picture.styles, ...placeOf(cut) }
    const words = isRecord(template?.words) && { words: { ...template.words, place: placeOf(cut) } }
    copyFileSync(file, join(effect.dir, 'public', 'picture.png'))
    writeJson(join(effect.dir, TEMPLATE), {
      ...template,
      ...words,
      parts: { ...parts, picture: { ...parts.picture, styles } },
    })
    // Also records the new sources as the way the effect was made. Otherwise this change would
    // look like one by the member.
    await elementEffects.rebuilt(effect)
  }

  return { addElement, addWhole, addBackground }
}

/**
 * A single element passes on its own title. All single elements but one are named after the one
 * left out: sun and house out of sun, tree and house are "without tree". Anything else gets a
 * number.
 */
function titleOf(
  chosen: Chosen[],
  styled: Chosen[],
  isTaken: (title: string) => boolean,
  names: NamesLanguage,
): string {
  const words = NAMES[names]
  if (chosen.length === 1) return firstFree(chosen[0]!.element.title, isTaken)
  // Only elements that were found count as left out, not those put together from others.
  const leftOut = styled.filter(one => !one.element.of && !chosen.includes(one))
  if (leftOut.length === 1 && chosen.every(({ element }) => !element.of))
    return firstFree(words.without(leftOut[0]!.element.title), isTaken)
  // Ends because the taken titles are finite: with 1 and 2 in use, the third round returns 3.
  for (let count = 1; ; count++) {
    const title = `${words.group} ${count}`
    if (!isTaken(title)) return title
  }
}
