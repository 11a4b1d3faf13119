/*
 * Starts the page: the system's name becomes a class on the root element and the page-wide setup
 * calls run, all before React renders the app and its toaster.
 */
import './early'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App } from './App'
import { publishAdminHost } from './admin/adminHost'
import { clickOnce } from './components/ui/doubleClicks'
import { pressOnce } from './components/ui/heldKeys'
import { Toaster2 } from './components/ui/toaster'
import { system } from './lib/platform'
import './styles.css'

document.documentElement.classList.add(system)
publishAdminHost()
pressOnce()
clickOnce()

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <App />
    <Toaster2 />
  </StrictMode>,
)
