import { flushSync } from 'react-dom'
import { setState } from '../state/appState'

const BUTTONS = '[data-ui-id="sidebar-open"], [data-ui-id="sidebar-close"]'

/** Each of the two buttons goes when it is pressed. The keyboard moves on to the one that takes its place. */
export function showSidebar(open: boolean) {
  const hadFocus = document.activeElement?.matches(BUTTONS)
  flushSync(() => setState({ sidebarOpen: open }))
  if (hadFocus) document.querySelector<HTMLElement>(BUTTONS)?.focus()
}
