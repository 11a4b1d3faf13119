// The page never leaves itself and opens no window of its own: a web link goes to the system's browser, anything
// else that would lead away is dropped.
export function keepLinksOutside(openOutside: (address: string) => void) {
  const leave = (address: string) => {
    if (/^https?:\/\//i.test(address)) openOutside(address)
  }
  const onClick = (event: MouseEvent) => {
    const link = (event.target as Element | null)?.closest?.<HTMLAnchorElement>('a[href]')
    if (!link || event.defaultPrevented || link.hasAttribute('download')) return
    const newWindow =
      (link.target && link.target !== '_self') || event.ctrlKey || event.metaKey || event.shiftKey
    if (!newWindow && event.button === 0) return // the navigation itself is judged below
    event.preventDefault()
    leave(link.href)
  }
  addEventListener('click', onClick)
  addEventListener('auxclick', event => event.button === 1 && onClick(event))
  window.open = address => {
    if (address) leave(new URL(address, location.href).href)
    return null
  }

  // lib.dom does not know the navigation interface yet.
  type Leaving = Event & { hashChange: boolean; destination: { url: string; sameDocument: boolean } }
  const { navigation } = window as unknown as { navigation?: EventTarget }
  navigation?.addEventListener('navigate', event => {
    const { destination } = event as Leaving
    if (!destination.sameDocument && destination.url !== location.href && event.cancelable)
      event.preventDefault()
  })

  // A file that misses the drop areas would replace the page.
  addEventListener('dragover', event => {
    if (event.defaultPrevented) return
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
  })
  addEventListener('drop', event => event.preventDefault())
}
