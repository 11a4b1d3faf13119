/*
 * Puts a message with buttons, and if asked a path field and a file chooser, in a modal dialog
 * over the page. It resolves with the index of the button and the paths. A page cannot read the
 * path of a chosen `File`, so files pass through `keepFile` and come back as numbers.
 */
import { element, showOverPage } from './overPage'
import type { Panel, PanelReply } from './wire'

type Reply = Omit<PanelReply, 'paths'> & { paths: (string | { file: number })[] }

const STYLE = `
  dialog { box-sizing: border-box; width: min(440px, calc(100vw - 48px)); padding: 24px; border: 1px solid #8884;
    border-radius: 14px; background: light-dark(#fff, #1f2023); color: light-dark(#181b21, #ececee);
    font-size: 14px; line-height: 1.5; box-shadow: 0 16px 48px #0005 }
  dialog::backdrop { background: #0006 }
  p { margin: 0; overflow-wrap: anywhere; white-space: pre-line }
  .message { font-weight: 600 }
  .detail { margin-top: 6px; opacity: .75 }
  .paths { display: grid; gap: 10px; margin-top: 16px }
  input[type=text] { box-sizing: border-box; width: 100%; padding: 8px 10px; border: 1px solid #8886;
    border-radius: 8px; background: transparent; color: inherit; font: inherit }
  .buttons { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 20px }
  button { padding: 7px 14px; border: 1px solid #8886; border-radius: 8px; background: transparent; color: inherit;
    font: inherit; cursor: pointer }
  button.default { border-color: transparent; background: light-dark(#22262e, #ececee);
    color: light-dark(#fff, #17181a) }
  :focus-visible { outline: 2px solid #4a8fd4; outline-offset: 2px }
`

// Where the system has no dialog of its own to offer, its questions stand over the page.
export async function showPanel(
  panel: Panel,
  keepFile: (file: File) => { file: number } = () => ({ file: 0 }),
): Promise<Reply> {
  // The bridge script can ask before the body exists, and the dialog is appended to the body.
  if (!document.body) await new Promise(resolve => addEventListener('DOMContentLoaded', resolve))
  const dialog = element('dialog', {})
  dialog.append(element('p', { className: 'message', textContent: panel.message }))
  if (panel.detail) dialog.append(element('p', { className: 'detail', textContent: panel.detail }))

  return new Promise(resolve => {
    let typed: HTMLInputElement | null = null
    // Chosen files win over typed text, and blank text counts as no path: ` /a ` alone gives
    // `['/a']`, with two files only their two numbers. The typed path comes along with the cancel
    // button too, so the caller has to look at `button` first.
    const finish = (button: number, files: File[] = []) => {
      const path = typed?.value.trim()
      close()
      resolve({ button, paths: [...(path && files.length === 0 ? [path] : []), ...files.map(keepFile)] })
    }

    if (panel.paths) {
      const { many, files, accept, chooseLabel, pathLabel } = panel.paths
      const area = element('div', { className: 'paths' })
      typed = element('input', { type: 'text', placeholder: pathLabel, spellcheck: false })
      area.append(typed)
      if (files) {
        const picker = element('input', { type: 'file', multiple: many, accept, hidden: true })
        // Choosing files answers the panel at once, as if the default button had been pressed.
        picker.onchange = () => finish(panel.defaultButton, [...(picker.files ?? [])])
        const choose = element('button', { type: 'button', textContent: chooseLabel })
        choose.onclick = () => picker.click()
        area.prepend(choose, picker)
      }
      dialog.append(area)
    }

    const buttons = element('div', { className: 'buttons' })
    // The button that Enter presses stands at the right end.
    const order = [...panel.buttons.keys()].sort(
      (a, b) => Number(a === panel.defaultButton) - Number(b === panel.defaultButton),
    )
    // Only the places change: with three buttons and default 0 they stand as 1, 2, 0, yet each
    // still answers its index in `panel.buttons`.
    for (const index of order) {
      const button = element('button', { type: 'button', textContent: panel.buttons[index]! })
      if (index === panel.defaultButton) button.className = 'default'
      button.onclick = () => finish(index)
      buttons.append(button)
    }
    dialog.append(buttons)
    dialog.oncancel = event => {
      // Keeps the browser from closing the dialog by itself, so that `finish` does it and removes
      // the element around it as well.
      event.preventDefault()
      finish(panel.cancelButton)
    }
    dialog.onkeydown = event => {
      event.stopPropagation() // the page's shortcuts rest meanwhile
      // Enter on a focused button presses that button, so Cancel must not turn into the default
      // here.
      if (event.key === 'Enter' && (event.target as Element).localName !== 'button')
        finish(panel.defaultButton)
    }
    // Focus can only be set once the dialog is in the document. It goes to the path field, or else
    // to the default button.
    const close = showOverPage(dialog, 'system-panel', STYLE)
    ;(typed ?? buttons.querySelector<HTMLElement>('.default'))?.focus()
  })
}
