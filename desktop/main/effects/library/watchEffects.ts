import { isUnfinished } from '../../../../shared/node/wholeFile'

const QUIET_MS = 300

/** The name in the Effects folder that a change concerns; '' for the whole library, null when it concerns nobody. */
export function changedName(path: string): string | null {
  const [, top = '', ...inside] = path.split(/[\\/]/)
  if (
    top.startsWith('.') ||
    isUnfinished(path) ||
    inside.some(part => part.startsWith('.') || part === 'node_modules')
  )
    return null
  // What builds and stills write, in an effect or in one of a group.
  return inside.slice(0, 2).some(part => part === 'live' || part === 'preview') ? null : top
}

/** Gathers changes until the folder has been quiet for a moment. */
export function createChangeGathering(onNames: (names: ReadonlySet<string>) => void, quietMs = QUIET_MS) {
  let names = new Set<string>()
  let timer: NodeJS.Timeout | undefined
  return {
    onChange(path: string) {
      const name = changedName(path)
      if (name === null) return
      names.add(name)
      clearTimeout(timer)
      timer = setTimeout(() => {
        const gathered = names
        names = new Set()
        onNames(gathered)
      }, quietMs)
    },
    close: () => clearTimeout(timer),
  }
}
