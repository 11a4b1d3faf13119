// What lines can be drawn with: the member's own effects and the server's style library, which need not list those.

import { useEffect, useMemo, useState } from 'react'
import { effectLink } from '../../../../../shared/effectFormat'
import type { AddHubResult } from '../../../../../shared/server/finder'
import type { Choices } from '../../../../../shared/server/projects'
import type { LibraryEntry } from '../../../../../shared/server/styleLibrary'
import { type EffectView, isListed } from '../../../../bridge/effects'
import { knownLibrary, loadLibrary, metaOf, styleOf } from '../../effects/styleLibrary'
import { loadGallery, useGallery } from '../../gallery/store'
import { entryOf } from '../../gallery/usePacks'
import { useStore } from '../../state/appState'

/**
 * The AI may have chosen an effect that is newer than the page's lists, so both are asked for anew. What is known serves
 * meanwhile, unless it lacks a style in use. Then the answer is null: a film exported now would lack that effect.
 */
export function useStyles(result: AddHubResult | null, choices: Choices): LibraryEntry[] | null {
  const offline = useStore(state => state.offline)
  const installed = useGallery(state => state.installed)
  const [shared, setShared] = useState(knownLibrary)
  const [isAnswered, setAnswered] = useState(false)
  const library = useMemo(() => shared && [...ownEntries(installed, shared), ...shared], [installed, shared])
  const lacking = result && library ? stylesInUse(result, choices).filter(id => !metaOf(library, id)) : []

  // The agent of the chat may choose another such effect while the screen is open.
  const stillLacking = isAnswered ? lacking.join() : ''
  // biome-ignore lint/correctness/useExhaustiveDependencies: each is a reason to ask again
  useEffect(() => {
    let live = true
    const asked = loadLibrary(true).then(loaded => live && setShared(loaded))
    void Promise.allSettled([asked, loadGallery()]).then(() => live && setAnswered(true))
    return () => {
      live = false
    }
  }, [offline, stillLacking])
  return isAnswered || lacking.length === 0 ? library : null
}

function stylesInUse(result: AddHubResult, choices: Choices): string[] {
  const ofLines = result.lines.map(({ id }) => styleOf(result, choices, id))
  return [...new Set([choices.regular ?? result.regular, ...ofLines])].filter(id => typeof id === 'string')
}

/** From the list alone: to read an effect's files also has it built and drawn, and there may be hundreds. */
const ownEntries = (installed: readonly EffectView[], shared: LibraryEntry[]) =>
  installed
    .filter(view => isListed(view) && !metaOf(shared, effectLink(view.id, view.cls)))
    .map(view =>
      entryOf(view, {
        canvas: view.canvas ?? {},
        effects: [{ class: view.cls, name: view.typeName || view.name }],
      }),
    )
