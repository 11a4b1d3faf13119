/** The window's colour scheme follows the theme preference, so the query answers the theme in force. */
export function followDark() {
  const query = matchMedia('(prefers-color-scheme: dark)')
  const { classList } = document.documentElement
  const follow = () => {
    classList.add('changing-theme')
    classList.toggle('dark', query.matches)
    void document.body.offsetHeight // the new colours are settled before anything may fade again
    classList.remove('changing-theme')
  }
  follow()
  query.addEventListener('change', follow)
}
