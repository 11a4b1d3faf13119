// The core puts the bridge into the page before any of the page's own scripts run.
import type { Bridge } from '../../../bridge/contract'

declare global {
  interface Window {
    lumaquill?: Bridge
  }
}

export const bridge = () => window.lumaquill as Bridge

/** The address under which this page loads a ry address. Every `src` of the ry scheme goes through here. */
export const ryAddress = (address: string) => bridge().ryAddress(address)
