// The shell's own questions stand over the page. A dialog that the page has open makes all else deaf to the pointer, and
// it closes at Escape and at every press outside of it: it must not notice those that are meant for us.

const shown = new Set<HTMLElement>()

// This script runs before all others, so it hears both first.
for (const type of ['pointerdown', 'keydown'] as const)
  addEventListener(
    type,
    event => {
      const isForDialogs = event.type === 'pointerdown' || (event as KeyboardEvent).key === 'Escape'
      if (shown.size > 0 && isForDialogs) event.stopImmediatePropagation()
    },
    true,
  )

/** Answers how to take the dialog away again. */
export function showOverPage(dialog: HTMLDialogElement, uiId: string, css: string): () => void {
  const host = element('div', {})
  host.dataset.uiId = uiId
  host.style.colorScheme = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
  host.style.pointerEvents = 'auto'
  host.attachShadow({ mode: 'open' }).append(element('style', { textContent: css }), dialog)
  document.body.append(host)
  shown.add(host)
  dialog.showModal()
  return () => {
    shown.delete(host)
    dialog.close() // gives the keyboard back to where it was
    host.remove()
  }
}

export function element<Name extends keyof HTMLElementTagNameMap>(name: Name, properties: object) {
  const made = document.createElement(name)
  Object.assign(made, properties)
  return made
}
