// What the finder knows of a picture: the server's answer and what was measured since, in `elements.json` of the
// project's work folder. The pictures that go with it lie beside it in the folder `elements`.

import { existsSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isNumber, isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import type { Box, PictureElement } from '../../../shared/server/finder'
import type { FoundElements } from '../../bridge/found'
import { readJson } from '../base/jsonFiles'
import { slots } from '../base/turns'
import type { ElementCuts, Outline, Pieces, Wear, Words } from '../kit/pictures/elementFolder'

/** An element's words as they can be typed anew. The font lies in the element folder. */
export type LetterFit = {
  words: Words
  font: { family: string; file: string }
  color: string
  colorBottom: string
  wear?: Wear
}
export type KeptElements = {
  /** Of the picture that all was cut from, in pixels. */
  width: number
  height: number
  /** Back to front. */
  elements: PictureElement[]
  at: number
  /** Absent until it is known what lies hidden behind others. */
  pieces?: Pieces
  /** Absent until the letters were measured. */
  letters?: Record<string, LetterFit>
  /** The elements cover the picture: there is no background to make. */
  noBackground?: true
}

/** A picture plays as a still of so many seconds. */
export const ELEMENT_SECONDS = 3

export function createKeptElements(workDir: (id: string) => string) {
  const store = createStore(workDir, 'elements', finishTaking)
  /** For a search whose elements are to take the place of known ones once it ends well. */
  const aside = createStore(workDir, 'new-elements')

  /** A new list is alone only where its taking was cut short, or where a picture was open and could not be moved. */
  function finishTaking(id: string) {
    if (existsSync(store.fileOf(id)) || !existsSync(aside.fileOf(id))) return
    if (existsSync(aside.dirOf(id))) {
      remove(store.dirOf(id))
      renameSync(aside.dirOf(id), store.dirOf(id))
    }
    renameSync(aside.fileOf(id), store.fileOf(id))
  }

  return {
    ...store,
    aside,
    /** From its first step on there is no way back: should it fail, the next look at the elements finishes it. */
    takeAside(id: string) {
      remove(store.fileOf(id))
      finishTaking(id)
    },
  }
}

const remove = (path: string) => rmSync(path, { recursive: true, force: true, maxRetries: 5 })

export type ElementStores = ReturnType<typeof createKeptElements>

function createStore(workDir: (id: string) => string, name: string, beforeRead = (_id: string) => {}) {
  const fileOf = (id: string) => join(workDir(id), `${name}.json`)
  const dirOf = (id: string) => join(workDir(id), name)
  const lines = new Map<string, ReturnType<typeof slots>>()

  function read(id: string): KeptElements | null {
    beforeRead(id)
    const kept = readJson(fileOf(id))
    return isRecord(kept) && Array.isArray(kept.elements) && isNumber(kept.width)
      ? (kept as KeptElements)
      : null
  }

  function cutsOf(id: string): ElementCuts | null {
    const cuts = readJson(join(dirOf(id), 'cuts.json'))
    return isRecord(cuts) && isRecord(cuts.cuts) && isRecord(cuts.canvas) ? (cuts as ElementCuts) : null
  }

  const saved = (id: string): FoundElements | null => {
    const kept = read(id)
    return kept && asFound(kept)
  }

  return {
    fileOf,
    dirOf,
    read,
    // The list first: without it the pictures count for nothing.
    clear(id: string) {
      remove(fileOf(id))
      remove(dirOf(id))
    },
    // The AI's answer in it was paid for.
    write: (id: string, kept: KeptElements) => writeAtomic(fileOf(id), JSON.stringify(kept), { flush: true }),
    cutsOf,
    writeCuts: (id: string, cuts: ElementCuts) =>
      writeAtomic(join(dirOf(id), 'cuts.json'), JSON.stringify(cuts)),

    /** One at a time works on a project's elements and their folder. Don't ask for a turn within one. */
    inTurn<T>(id: string, work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
      const line = lines.get(id) ?? slots(1)
      lines.set(id, line)
      return line(work, signal)
    },

    /** The letters whose font is still there: a picture that is read again leaves none. */
    lettersOf(id: string, kept: KeptElements): Record<string, LetterFit> | undefined {
      const fits = kept.letters && Object.entries(kept.letters)
      return fits && Object.fromEntries(fits.filter(([, { font }]) => existsSync(join(dirOf(id), font.file))))
    },

    saved,
    /** With the outlines that the elements were cut along. */
    shown(id: string): FoundElements | null {
      const found = saved(id)
      const cuts = found && cutsOf(id)?.cuts
      if (!found || !cuts) return found
      const elements = found.elements.map(element => {
        const outline = cuts[element.id]?.outline
        return outline && outline.length > 2 ? { ...element, outline, box: boxOf(outline) } : element
      })
      return { ...found, elements }
    },
  }
}
export type ElementStore = ReturnType<typeof createStore>

const KIND_ORDER = ['flower', 'regular', 'other']

/** As the page wants it: what a member most likely looks for comes first. */
export function asFound({ width, height, elements, at }: KeptElements): FoundElements {
  const area = ({ box }: PictureElement) => box.width * box.height
  const ordered = [...elements].sort(
    (a, b) =>
      Number(a.background === true) - Number(b.background === true) ||
      KIND_ORDER.indexOf(a.kind) - KIND_ORDER.indexOf(b.kind) ||
      area(b) - area(a),
  )
  const whole = { from: 0, to: ELEMENT_SECONDS }
  const segments = ordered.map(({ id, kind, title, ideas }) => ({
    id,
    kind,
    title,
    spans: [whole],
    ...(ideas && { ideas }),
  }))
  return { ...whole, every: ELEMENT_SECONDS, count: 0, segments, at, width, height, elements }
}

export function boxOf(outline: Outline): Box {
  const [xs, ys] = [outline.map(([x]) => x), outline.map(([, y]) => y)]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y }
}
