import type { Theme } from './chromium/heldWindow'
import { createListeners } from './listeners'

/** Light or dark: what the member chose, else what the system shows. */
export function createAppearance(askSystem: () => boolean) {
  const changes = createListeners()
  let theme: Theme = 'system'
  let systemDark: boolean | null = null

  function isDark(): boolean {
    if (theme !== 'system') return theme === 'dark'
    systemDark ??= askSystem()
    return systemDark
  }
  function change(set: () => void) {
    if (changes.isEmpty()) return set()
    const before = isDark()
    set()
    if (isDark() !== before) changes.tell()
  }

  return {
    isDark,
    onChange: changes.add,
    theme: () => theme,
    setTheme: (next: Theme) => change(() => (theme = next)),
    /** A page sees what the system shows, unless a theme was chosen. */
    seenInPage(dark: boolean) {
      if (theme === 'system') change(() => (systemDark = dark))
    },
  }
}
