import type { ToPage } from './wire'

type Theme = Extract<ToPage, { kind: 'theme' }>['theme']

// In a browser of the member's own the shell cannot set the colour scheme, so the page's question after it is
// answered here while a theme is forced.
export function followTheme() {
  const ask = window.matchMedia.bind(window)
  const system = ask('(prefers-color-scheme: dark)')
  const isDark = () => (theme === 'system' ? system.matches : theme === 'dark')
  const queries = new Set<EventTarget>()
  let theme: Theme = 'system'
  let shownDark = isDark()

  function tell() {
    if (shownDark === isDark()) return
    shownDark = isDark()
    for (const query of queries) query.dispatchEvent(new Event('change'))
  }
  system.addEventListener('change', tell)

  window.matchMedia = text => {
    const wanted = /^\s*\(\s*prefers-color-scheme\s*:\s*(dark|light)\s*\)\s*$/.exec(text)?.[1]
    if (!wanted) return ask(text)
    const query = Object.assign(new EventTarget(), { media: text, onchange: null })
    Object.defineProperty(query, 'matches', { get: () => isDark() === (wanted === 'dark') })
    queries.add(query)
    return query as unknown as MediaQueryList
  }
  return {
    set(next: Theme) {
      theme = next
      tell()
    },
  }
}
