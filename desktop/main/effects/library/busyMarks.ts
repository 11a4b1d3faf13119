import type { Effect } from './scanEffects'

export type BusyMarks = ReturnType<typeof createBusyMarks>

/** What is under way with an effect, so that nobody renames, removes or replaces it meanwhile. */
export function createBusyMarks() {
  const downloads = new Map<string, AbortController>()
  const uploading = new Set<string>()
  /** One list of ids for each track being drawn: two may show the same effect. */
  const tracks = new Set<readonly string[]>()
  /** One entry for each agent's run that works in an effect. */
  const work = new Set<{ id: string }>()
  let exporting: string | null = null

  const isDrawing = () => exporting !== null || tracks.size > 0

  return {
    downloads,
    uploading,
    exporting: () => exporting,
    isDrawing,
    isInUse: ({ id }: Pick<Effect, 'id'>) =>
      downloads.has(id) || exporting === id || [...tracks].some(ids => ids.includes(id)),

    /** Nobody may put another folder in the place of such an effect, though the member may do with it what they want. */
    isWorkedOn: ({ id }: Pick<Effect, 'id'>) => uploading.has(id) || [...work].some(mark => mark.id === id),
    markWork(id: string): () => void {
      const mark = { id }
      work.add(mark)
      return () => void work.delete(mark)
    },

    /** Only one effect at a time is drawn for an export. Answers how to end that, or null when another is. */
    takeExport(id: string): (() => void) | null {
      if (exporting !== null || downloads.has(id)) return null
      exporting = id
      return () => {
        exporting = null
      }
    },
    markTrack(ids: readonly string[]): () => void {
      const own = [...ids]
      tracks.add(own)
      return () => void tracks.delete(own)
    },
  }
}
