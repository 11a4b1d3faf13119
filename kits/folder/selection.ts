// What a click selects, with and without the keys for several entries.

export type Selection = {
  /** The anchor of ranges, and what Enter opens. */
  selected: string | null
  picked: ReadonlySet<string>
}
export const NOTHING: ReadonlySet<string> = new Set()
export const selectionOf = (path: string | null | undefined): Selection =>
  path ? { selected: path, picked: new Set([path]) } : { selected: null, picked: NOTHING }

export function selectionAfter(
  now: Selection,
  /** Empty for a click beside every entry. */
  path: string,
  keys: { more: boolean; range: boolean },
  /** The paths as they stand on the screen. */
  order: () => readonly string[],
): Selection {
  if (path === '') return keys.more || keys.range ? now : selectionOf(null)
  if (keys.more) {
    const picked = new Set(now.picked)
    if (!picked.delete(path)) picked.add(path)
    return { selected: path, picked }
  }
  if (keys.range && now.selected) {
    const paths = order()
    const ends = [paths.indexOf(now.selected), paths.indexOf(path)].sort((a, b) => a - b) as [number, number]
    if (ends[0] >= 0) return { selected: now.selected, picked: new Set(paths.slice(ends[0], ends[1] + 1)) }
  }
  return selectionOf(path)
}
