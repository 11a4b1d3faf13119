import { useEffect } from 'react'
import { keyboardPlace } from '../components/ui/keyboardPlace'
import { modKey } from '../lib/platform'
import { getState, openSettings, type Place, setState } from '../state/appState'
import { showSidebar } from './showSidebar'

const PLACE_KEYS: Place[] = ['explore', 'mine', 'get', 'pic', 'add']

function openPlace(tab: Place) {
  setState(tab === 'get' || tab === 'add' ? { tab, hub: tab } : { tab })
}

/** Does what the key stands for and tells whether it stands for anything. */
function act(key: string): boolean {
  const place = PLACE_KEYS[Number(key) - 1]
  if (place) openPlace(place)
  else if (key === ',') openSettings()
  else if (key === 'b') showSidebar(!getState().sidebarOpen)
  else if (key === 'j') setState(({ chatOpen }) => ({ chatOpen: !chatOpen }))
  else if (key === 'f') {
    const search = document.querySelector<HTMLInputElement>('[data-ui-id="gallery-search"]')
    search?.focus()
    search?.select()
    return search !== null
  } else return false
  return true
}

function onKeyDown(event: KeyboardEvent) {
  if (!modKey(event) || event.altKey || event.shiftKey || event.isComposing || event.defaultPrevented) return
  if (document.querySelector('[role=dialog][data-state=open], [role=alertdialog][data-state=open]')) return
  if (act(event.key.toLowerCase())) event.preventDefault()
}

const SCREENS = '[data-shift=page], [data-ui-id=project-editor]'

/** When a screen took what had the keyboard with it, Tab goes to the new one and not to the start of the window. */
function onTab(event: KeyboardEvent) {
  if (event.key !== 'Tab' || event.shiftKey || document.activeElement !== document.body) return
  const gone = keyboardPlace()
  const page = document.querySelector<HTMLElement>('[data-shift=page]')
  if (!page || !gone || gone.isConnected || !gone.closest(SCREENS)) return
  page.tabIndex = -1
  page.focus({ preventScroll: true })
  page.removeAttribute('tabindex') // a click beside everything must leave the keys to the player
}

/** The keyboard shortcuts of the window, for as long as the caller is mounted. */
export function useShortcuts() {
  useEffect(() => {
    addEventListener('keydown', onKeyDown)
    addEventListener('keydown', onTab)
    return () => {
      removeEventListener('keydown', onKeyDown)
      removeEventListener('keydown', onTab)
    }
  }, [])

  // A click into an effect's player puts the focus into its frame, where no key reaches the page. It comes back
  // unless the frame can be reached by Tab, which means that its keys are its own.
  useEffect(() => {
    let lastFocused: HTMLElement | null = null
    const remember = ({ target }: FocusEvent) => {
      if (target instanceof HTMLElement && target.tagName !== 'IFRAME') lastFocused = target
    }
    const takeBack = () =>
      setTimeout(() => {
        const frame = document.activeElement
        if (!(frame instanceof HTMLIFrameElement) || frame.tabIndex >= 0) return
        frame.blur()
        window.focus()
        if (lastFocused?.isConnected) lastFocused.focus({ preventScroll: true })
      })
    addEventListener('focusin', remember)
    addEventListener('blur', takeBack)
    return () => {
      removeEventListener('focusin', remember)
      removeEventListener('blur', takeBack)
    }
  }, [])
}
