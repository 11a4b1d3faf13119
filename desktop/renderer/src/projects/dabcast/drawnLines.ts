// How each spoken line is drawn: by an effect that is fitted to it, or as a plain caption.
import type { Cue } from '../../../../../shared/effectFormat'
import type { AddHubResult, ResultLine } from '../../../../../shared/server/finder'
import type { Choices } from '../../../../../shared/server/projects'
import type { LibraryEntry, Look } from '../../../../../shared/server/styleLibrary'
import type { FontChoice } from '../../../../bridge/fonts'
import { cueForLine } from '../../effects/cueForLine'
import { metaOf, splitElementId, styleOf } from '../../effects/styleLibrary'
import type { PackCues } from '../../gallery/usePacks'
import { flowerLook, REGULAR_LOOK } from '../result/resultModel'

export type DrawnEffect = {
  id: string
  pack: string
  ratio: number
  version: string
  /** Null until the pack's sample is here. */
  cue: Cue | null
}
type Packs = ReadonlyMap<string, Pick<PackCues, 'version' | 'samples'>>

export type DrawnLines = ReturnType<typeof drawnLines>

export function drawnLines(result: AddHubResult, choices: Choices, library: LibraryEntry[]) {
  const regular = choices.regular ?? result.regular
  const styles = new Map(result.lines.map(({ id }) => [id, styleOf(result, choices, id)]))
  /** In the order in which they first appear: each has a colour of its own. */
  const flowers = [...new Set(styles.values())].filter(id => id !== null)
  const packOf = (id: string | null) => (id ? metaOf(library, id)?.effect?.pack : undefined)
  const used = [packOf(regular), ...flowers.map(packOf)].filter(pack => pack !== undefined)

  return {
    regular,
    /** Null is the regular caption. */
    styleOf: (line: string) => styles.get(line) ?? null,
    usedPacks: [...new Set(used)].sort(),
    lookOf(id: string | null): Look {
      if (id === null) {
        const look = regular ? metaOf(library, regular)?.look : undefined
        return look ? { ...look, kind: 'regular' } : REGULAR_LOOK
      }
      const meta = metaOf(library, id)
      if (meta?.look) return { ...meta.look, kind: 'flower' }
      const note = [meta?.note, ...(meta?.keywords ?? [])].filter(Boolean).join(' ')
      return flowerLook(meta?.title ?? id, note, flowers.indexOf(id))
    },
    effectFor(line: ResultLine, packs: Packs): DrawnEffect | null {
      const id = styles.get(line.id) ?? regular
      const effect = id ? metaOf(library, id)?.effect : undefined
      if (!id || !effect) return null
      const read = packs.get(effect.pack)
      const sample = read?.samples.get(splitElementId(id).cls)
      return {
        id,
        pack: effect.pack,
        ratio: effect.width / effect.height,
        version: read?.version ?? '',
        cue: sample ? cueForLine(sample, line) : null,
      }
    },
  }
}

/** The text of a plain caption, broken into rows. */
export type RowsOf = (text: string, look: Look) => string

/** One for every line, as the export takes them. */
export const exportCues = (lines: readonly ResultLine[], drawn: DrawnLines, packs: Packs, rowsOf: RowsOf) =>
  lines.map(line => {
    const { start, end, text } = line
    const effect = drawn.effectFor(line, packs)
    if (effect?.cue) return { start, end, text, effect: { pack: effect.pack, cue: effect.cue } }
    const look = drawn.lookOf(drawn.styleOf(line.id))
    return { start, end, text: rowsOf(text, look), look }
  })

export const isSameFont = (choice: FontChoice | null, family: string, from: FontChoice['from']) =>
  choice?.family === family && choice.from === from
