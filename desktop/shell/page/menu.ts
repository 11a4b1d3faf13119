/*
 * Shows the lines as buttons in a modal dialog over the page and answers the index of the chosen
 * one. A click, Escape, a press on the backdrop and the menu key all end in `finish`, which takes
 * the dialog away before it settles the promise.
 */
import { element, showOverPage } from './overPage'
import type { MenuLine } from './wire'

const STYLE = `
  dialog { margin: 8px; padding: 5px; min-width: 220px; max-width: calc(100vw - 16px); border: 1px solid #8884;
    border-radius: 10px; background: light-dark(#fff, #1f2023); color: light-dark(#181b21, #ececee);
    font-size: 13px; line-height: 1.5; box-shadow: 0 12px 32px #0004 }
  dialog::backdrop { background: none }
  button { display: block; width: 100%; padding: 5px 10px; border: 0; border-radius: 6px; background: none;
    color: inherit; font: inherit; text-align: left; outline: none }
  button:disabled { opacity: .5 }
  button:focus { background: #8883 }
`

/** The application menu, where no system keeps one for us. Answers the chosen line, or null. */
export async function showMenu(lines: MenuLine[]): Promise<number | null> {
  const dialog = element('dialog', { role: 'menu' })
  const items = lines.map(({ label, enabled }) =>
    element('button', { type: 'button', role: 'menuitem', textContent: label, disabled: !enabled }),
  )
  dialog.append(...items)

  return new Promise(resolve => {
    const finish = (line: number | null) => {
      close()
      resolve(line)
    }
    for (const [index, item] of items.entries()) {
      item.onclick = () => finish(index)
      // The pointer moves the focus, so mouse and arrow keys share one highlighted line.
      item.onpointermove = () => item.focus()
    }
    dialog.oncancel = () => finish(null)
    dialog.onclick = event => event.target === dialog && finish(null) // its backdrop too
    dialog.onkeydown = event => {
      event.stopPropagation() // the page's shortcuts rest meanwhile
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
      // The page's listener for this key does not hear it from in here, so the menu closes instead
      // of opening again.
      if (event.key === MENU_KEY) finish(null)
      if (!step) return
      event.preventDefault()
      const open = items.filter(item => !item.disabled)
      const at = open.indexOf(event.target as HTMLButtonElement)
      // Wraps at both ends: of three open lines, down from 2 gives 3 % 3 = 0, and up from 0 gives
      // -1, which `at` reads as the last. With no open line nothing happens.
      open.at((at + step) % open.length)?.focus()
    }
    const close = showOverPage(dialog, 'app-menu', STYLE)
  })
}

export const MENU_KEY = 'F10'
