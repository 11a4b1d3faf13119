// Version numbers as members see and servers compare them.

/** 1.4.0 is shown as 1.4; everything else as it is. */
export const shortVersion = (version: string) => version.replace(/^(\d+\.\d+)\.0$/, '$1')

/** Number by number; a missing one counts as 0. */
export function isOlder(version: string, than: string): boolean {
  const numbers = (text: string) => text.split('.').map(part => Number.parseInt(part, 10) || 0)
  const [mine, other] = [numbers(version), numbers(than)]
  const place = other.findIndex((part, index) => part !== (mine[index] ?? 0))
  return place >= 0 && (mine[place] ?? 0) < other[place]!
}
