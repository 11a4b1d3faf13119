// The style library: the server's styles that a member can put on a video. Beside it the links from found styles to the
// effects made of them.

import { useEffect, useState } from 'react'
import type { ElementKind } from '../../../../shared/effectFormat'
import type { LibraryClass, LibraryEntry } from '../../../../shared/server/styleLibrary'
import { canonical } from '../../../../shared/vocabulary'
import { api } from '../state/api'
import { useStore } from '../state/appState'
import { KEPT, readKept, writeKept } from '../state/kept'

export type ClassMeta = LibraryClass & { folder: string; cls: string; setTitle: string }

let request: Promise<LibraryEntry[]> | null = null
/** What the latest request brought. */
let known: LibraryEntry[] | null = null
export const knownLibrary = () => known

/**
 * One request for the whole page; a failed one is asked again by the next caller. Until then the last answer serves:
 * without it, captions would lose their styles, in an exported film too.
 */
export function loadLibrary(fresh = false): Promise<LibraryEntry[]> {
  if (request && !fresh) return request
  const asked: Promise<LibraryEntry[]> = api('GET', '/api/library').then(
    ({ projects = [] }) => {
      writeKept(KEPT.library, projects)
      known = projects
      return projects
    },
    () => {
      if (request === asked) request = null
      const kept = readKept(KEPT.library)
      return Array.isArray(kept) ? kept : []
    },
  )
  request = asked
  return asked
}

/** Null until it has loaded. */
export function useLibrary(): LibraryEntry[] | null {
  const offline = useStore(state => state.offline)
  const [library, setLibrary] = useState(known)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a library that failed to load is asked for again
  useEffect(() => {
    let live = true
    void loadLibrary().then(loaded => live && setLibrary(loaded))
    return () => {
      live = false
    }
  }, [offline])
  return library
}

/** An element id names one class of one entry. */
export const elementId = (folder: string, cls: string) => `${folder}#${cls}`
export function splitElementId(id: string): { folder: string; cls: string } {
  const at = id.lastIndexOf('#')
  return { folder: id.slice(0, Math.max(0, at)), cls: id.slice(at + 1) }
}

export const offered = (library: LibraryEntry[]) => library.filter(({ folder }) => !folder.startsWith('web:'))
const setKey = ({ set, folder }: LibraryEntry) => (set ? `set:${set}` : folder)

type Place = { entry: LibraryEntry; cls: string }
const indexes = new WeakMap<LibraryEntry[], Map<string, Place>>()

// Screens look classes up for every line of a video, so each library is gone through once. Present ids win over
// former ones, and the first of equal ids wins.
function placesOf(library: LibraryEntry[]): Map<string, Place> {
  const known = indexes.get(library)
  if (known) return known
  const places = new Map<string, Place>()
  const add = (id: string, place: Place) => {
    if (!places.has(id)) places.set(id, place)
  }
  const all = library.flatMap(entry => Object.keys(entry.classes).map(cls => ({ entry, cls })))
  for (const place of all) add(elementId(place.entry.folder, place.cls), place)
  for (const place of all) for (const id of place.entry.classes[place.cls]!.formerly ?? []) add(id, place)
  indexes.set(library, places)
  return places
}

export function metaOf(library: LibraryEntry[], id: string): ClassMeta | null {
  const place = placesOf(library).get(id)
  if (!place) return null
  const { entry, cls } = place
  return { ...entry.classes[cls]!, folder: entry.folder, cls, setTitle: entry.set || entry.title }
}

export function setOf(library: LibraryEntry[], id: string | null | undefined): string | null {
  const place = id ? placesOf(library).get(id) : undefined
  return place ? setKey(place.entry) : null
}

/** A picture of the class on the server, for `ryAddress`. */
export function imageOf(library: LibraryEntry[], id: string): string | null {
  const image = metaOf(library, id)?.image
  return image ? `ry://server${image}` : null
}

export type StyleCandidate = {
  id: string
  folder: string
  cls: string
  meta: LibraryClass
  setTitle: string
  /** The class's words that were wanted. */
  hits: string[]
  sameSet: boolean
  score: number
}

/** Classes that an effect draws come first, then those that fit the needs best. */
export function rank(
  kind: ElementKind,
  needs: string[],
  library: LibraryEntry[],
  regularSet: string | null,
): StyleCandidate[] {
  const wanted = new Set(needs.map(canonical))
  const candidates = offered(library).flatMap((entry, entryIndex) =>
    Object.entries(entry.classes).flatMap(([cls, meta], classIndex) => {
      if (meta.kind !== kind) return []
      const hits = [...new Set(meta.tags.map(canonical))].filter(tag => wanted.has(tag))
      const sameSet = regularSet !== null && regularSet === setKey(entry)
      return {
        candidate: {
          id: elementId(entry.folder, cls),
          folder: entry.folder,
          cls,
          meta,
          setTitle: entry.set || entry.title,
          hits,
          sameSet,
          score: 10 * hits.length + (sameSet ? 3 : 0),
        },
        order: entryIndex * 100 + classIndex,
      }
    }),
  )
  return candidates
    .sort(
      (a, b) =>
        Number(b.candidate.meta.effect !== undefined) - Number(a.candidate.meta.effect !== undefined) ||
        b.candidate.score - a.candidate.score ||
        a.order - b.order,
    )
    .map(({ candidate }) => candidate)
}

/** What a spoken line can be shown with, besides the regular caption. */
export const rankLineEffects = (needs: string[], library: LibraryEntry[], regularSet: string | null) => [
  ...rank('flower', needs, library, regularSet),
  ...rank('other', needs, library, regularSet),
]
export const rankRegulars = (videoTags: string[], library: LibraryEntry[]) =>
  rank('regular', videoTags, library, null)

/** The element that a spoken line uses; null is the regular caption. */
export function styleOf(
  result: { flowers: Record<string, { element: string } | undefined> },
  choices: { lines: Record<string, string | null> },
  lineId: string,
): string | null {
  const chosen = choices.lines[lineId]
  return chosen === undefined ? (result.flowers[lineId]?.element ?? null) : chosen
}

/** The link of a found style to the effect that was made of it. */
export const isEffectLink = (value: unknown): value is string =>
  typeof value === 'string' && /^fx:[\w-]{1,64}#[^#\s]{1,64}$/.test(value)
