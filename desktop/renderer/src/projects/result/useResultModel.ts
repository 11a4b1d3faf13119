// The model of the result screen, brought together from the server's result, the style library and the effects on
// this computer.

import { useEffect, useMemo, useRef, useState } from 'react'
import { type Cue, linkedEffect } from '../../../../../shared/effectFormat'
import type { Project } from '../../../../../shared/server/projects'
import type { LibraryEntry } from '../../../../../shared/server/styleLibrary'
import type { GetHubResult } from '../../../../bridge/videoResult'
import { isEffectLink, splitElementId, useLibrary } from '../../effects/styleLibrary'
import { useGallery } from '../../gallery/store'
import { useLocalLibrary, usePacks } from '../../gallery/usePacks'
import { knownResult, readResult } from './readResult'
import { buildModel, withOwnCues } from './resultModel'

/** The earlier list for as long as a new one holds the same. */
function useSameList<Item>(list: Item[]): Item[] {
  const kept = useRef(list)
  const before = kept.current
  if (before.length !== list.length || before.some((item, index) => item !== list[index])) kept.current = list
  return kept.current
}

/** Null until it is there; a newer one takes the place of the one before. */
export function useResult(project: Project): GetHubResult | null {
  const [result, setResult] = useState(() => knownResult(project)?.result ?? null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a project without news is not read again
  useEffect(() => readResult(project, answer => setResult(answer.result)), [project.id, project.updatedAt])
  return result
}

const EMPTY: GetHubResult = {
  kind: 'get',
  language: 'en',
  lines: [],
  styles: [],
  lineStyles: {},
  ai: '',
  times: {},
}
const packOf = (link: string | undefined) =>
  isEffectLink(link) ? [splitElementId(link).folder.replace(/^fx:/, '')] : []

export function useResultModel(project: Project, shown: GetHubResult | null) {
  const result = shown ?? EMPTY
  const { installed, loaded } = useGallery()
  const library = useLibrary()

  const linkedPacks = useSameList([...new Set(result.styles.flatMap(({ effect }) => packOf(effect)))].sort())
  const localEntries = useSameList(useLocalLibrary(linkedPacks, library))
  const entries = useMemo<LibraryEntry[]>(
    () => [...(library ?? []), ...localEntries],
    [library, localEntries],
  )
  const spoken = useMemo(() => buildModel(result, entries), [result, entries])

  const usedPacks = useSameList(
    [...new Set(spoken.styles.flatMap(({ linked }) => linked?.effect.pack ?? []))].sort(),
  )
  const { packs, failures } = usePacks(usedPacks)

  const madeHere = useMemo(() => {
    const isLinked = (id: string, formerly: string[]) =>
      linkedPacks.some(pack => pack === id || formerly.some(element => element.startsWith(`${pack}#`)))
    const made = installed.filter(
      ({ id, origin, formerly }) =>
        origin.kind === 'made' && origin.project === project.id && isLinked(id, formerly),
    )
    return new Set(made.map(({ id }) => id))
  }, [installed, linkedPacks, project.id])

  const withCues = useMemo(() => {
    const own = new Map<string, Cue[] | null>()
    for (const { style, linked } of spoken.styles) {
      if (!linked || !madeHere.has(linked.effect.pack)) continue
      const cues = packs.get(linked.effect.pack)?.cues
      own.set(style.id, cues?.filter(cue => cue.class === linked.cls) ?? null)
    }
    // The found lines stay until all cues are read: without either, the screen would be empty for a moment.
    return [...own.values()].includes(null) ? result : withOwnCues(result, own)
  }, [result, spoken, madeHere, packs])
  const model = useMemo(() => buildModel(withCues, entries), [withCues, entries])

  /** The effect of the link is here, but the style library does not list it yet. */
  function isReading(link: string | undefined): boolean {
    if (!isEffectLink(link)) return false
    if (!library || !loaded) return true
    const id = linkedEffect(link)
    return (
      installed.some(view => view.id === id && view.problems.length === 0) &&
      !entries.some(({ folder }) => folder === `fx:${id}`)
    )
  }

  const installedOf = (link: string | undefined) =>
    installed.find(({ id }) => id === linkedEffect(link)) ?? null

  /** The id of the link's effect when its page can be opened: one that is not saved yet has none. */
  function openableOf(link: string | undefined): string | null {
    const effect = installedOf(link)
    return effect && !effect.unsaved ? effect.id : null
  }

  return { result: withCues, model, packs, failures, isReading, installedOf, openableOf }
}
