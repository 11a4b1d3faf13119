// What differs between the systems on the page.

// Rules that read this are tested without a window, as on the Mac.
export const system = globalThis.window?.lumaquill?.platform ?? 'mac'
export const isWindows = system === 'windows'
const hasCommandKey = system === 'mac'

/** The command modifier as shortcut texts show it, right before the key. */
export const mod = hasCommandKey ? '⌘' : 'Ctrl+'

export const modKey = (event: { ctrlKey: boolean; metaKey: boolean }) =>
  hasCommandKey ? event.metaKey : event.ctrlKey

/** The page leaves room for the window's own buttons: at the top left on the Mac, at the top right on Windows. */
export const buttonsOverPage = globalThis.window?.lumaquill?.buttonsOverPage === true
