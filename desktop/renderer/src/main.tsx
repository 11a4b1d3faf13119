import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App } from './App'
import { Toaster2 } from './components/ui/toaster'
import { isWindows } from './lib/platform'
import { LocationMenu } from './places'
import './styles.css'

document.documentElement.classList.toggle('windows', isWindows)

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <App />
    <Toaster2 />
    <LocationMenu />
  </StrictMode>,
)
