// Effects on this computer, for the screens that draw lines and found styles with them.
import { useEffect, useRef, useState } from 'react'
import { type Cue, packEffectKind } from '../../../../shared/effectFormat'
import { isNumber } from '../../../../shared/narrow'
import type { LibraryClass, LibraryEntry } from '../../../../shared/server/styleLibrary'
import { standardOf } from '../../../../shared/vocabulary'
import type { EffectView } from '../../../bridge/effects'
import { samplesOf } from '../effects/cueForLine'
import { wordsOfEffect } from '../effects/effectWords'
import { type PackTemplate, parseCues, parseTemplate } from '../player/pack'
import { bridge } from '../state/bridge'
import { downloadEffect, reloadGallery, useGallery, watchEffects } from './store'

export type PackCues = {
  /** The key under which the files were asked for. */
  hash: string
  version: string
  cues: Cue[]
  /** The first cue of each class. */
  samples: Map<string, Cue>
  /** The text of template.json. */
  template: string
}

/** Changes whenever the player is built again or one of the effect's files changes. */
export const installedKey = ({ version, stamp }: Pick<EffectView, 'version' | 'stamp'>) =>
  `${version}:${stamp}`

/** Null when the effect is not on this computer. Reading also brings an outdated player up to date. */
export async function readPack(pack: string, hash = ''): Promise<PackCues | null> {
  const read = await bridge().galleryRead(pack)
  if (!read) return null
  const { version, content, template } = read
  return { hash, version, cues: parseCues(content), samples: samplesOf(content), template }
}

// The latest readings: whoever comes back to a screen finds its effects at once, and nothing on it jumps.
const readPacks = new Map<string, PackCues>()
type LocalEntry = { key: string; entry: LibraryEntry | null }
const readEntries = new Map<string, LocalEntry>()

/** Downloads the packs that are missing, each at most once, and keeps what was read of them up to date. */
export function usePacks(used: readonly string[]) {
  const { loaded, installed: views, progress } = useGallery()
  const installed = new Map(views.map(view => [view.id, installedKey(view)]))
  const [packs, setPacks] = useState<ReadonlyMap<string, PackCues>>(
    () => new Map([...readPacks].filter(([id, { hash }]) => used.includes(id) && installed.get(id) === hash)),
  )
  const [failures, setFailures] = useState<ReadonlyMap<string, string>>(new Map())
  const tried = useRef(new Set<string>())

  useEffect(() => {
    reloadGallery()
    return watchEffects()
  }, [])

  useEffect(() => {
    if (!loaded) return
    for (const pack of used) {
      if (installed.has(pack) || progress.has(pack) || tried.current.has(pack)) continue
      tried.current.add(pack)
      const failed = (code: string) => setFailures(now => new Map(now).set(pack, code))
      downloadEffect(pack).then(
        ({ failure }) => failure && failed(failure),
        () => failed('broken'),
      )
    }
  })

  const reading = useRef(new Map<string, string>())
  useEffect(() => {
    for (const pack of used) {
      const key = installed.get(pack)
      if (key === undefined || packs.get(pack)?.hash === key || reading.current.get(pack) === key) continue
      reading.current.set(pack, key)
      readPack(pack, key).then(
        read => {
          // An older reading that answers late must not replace a newer one.
          if (!read || reading.current.get(pack) !== key) return
          readPacks.set(pack, read)
          setPacks(now => new Map(now).set(pack, read))
        },
        () => reading.current.delete(pack),
      )
    }
  })
  return { packs, failures, installed }
}

/** Installed effects that the server's style library lacks, such as those made for a project, as its entries. */
export function useLocalLibrary(
  ids: readonly string[],
  library: readonly LibraryEntry[] | null,
): LibraryEntry[] {
  const installed = useGallery(state => state.installed)
  const [entries, setEntries] = useState<ReadonlyMap<string, LocalEntry>>(() => new Map(readEntries))
  const reading = useRef(new Map<string, string>())

  const listed = new Set(library?.map(({ folder }) => folder))
  const missing = library ? ids.filter(id => !listed.has(`fx:${id}`)) : []
  const taken = installed.filter(
    ({ id, formerly }) =>
      !listed.has(`fx:${id}`) &&
      missing.some(lost => lost === id || formerly.some(element => element.startsWith(`${lost}#`))),
  )

  useEffect(() => {
    for (const view of taken) {
      const key = installedKey(view)
      if (entries.get(view.id)?.key === key || reading.current.get(view.id) === key) continue
      reading.current.set(view.id, key)
      bridge()
        .galleryRead(view.id)
        .then(
          answer => {
            if (reading.current.get(view.id) !== key) return
            const template = parseTemplate(answer?.template)
            const read = { key, entry: template && entryOf(view, template) }
            readEntries.set(view.id, read)
            setEntries(now => new Map(now).set(view.id, read))
          },
          () => reading.current.delete(view.id),
        )
    }
  })
  return taken.flatMap(({ id }) => entries.get(id)?.entry ?? [])
}

export function entryOf(
  view: EffectView,
  template: { canvas: PackTemplate['canvas']; effects: { class: string; name: string }[] },
): LibraryEntry {
  const words = wordsOfEffect(view)
  const { width, height } = template.canvas
  const classes = template.effects.map(({ class: cls, name }, index): [string, LibraryClass] => [
    cls,
    {
      kind: view.kind || packEffectKind(name),
      title: name,
      note: view.keywords.length > 0 ? '' : view.description || view.summary,
      tags: standardOf(words),
      keywords: words,
      formerly: view.formerly.map(element => `fx:${element}`),
      effect: {
        pack: view.id,
        index,
        clip: false,
        hash: installedKey(view),
        width: isNumber(width) ? width : 1080,
        height: isNumber(height) ? height : 1920,
      },
    },
  ])
  return {
    folder: `fx:${view.id}`,
    title: view.name,
    ...(view.group && { set: view.group }),
    focus: 80,
    classes: Object.fromEntries(classes),
  }
}
