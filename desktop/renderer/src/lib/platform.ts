// What differs between the systems on the page. Everything that is not Windows counts as the Mac.

// Rules that read this are tested without a window.
export const isWindows = globalThis.window?.lumaquill?.platform === 'windows'

/** The command modifier as shortcut texts show it, right before the key. */
export const mod = isWindows ? 'Ctrl+' : '⌘'

export const modKey = (event: { ctrlKey: boolean; metaKey: boolean }) =>
  isWindows ? event.ctrlKey : event.metaKey

/** The page leaves room for the window's own buttons: at the top left on the Mac, at the top right on Windows. */
export const buttonsOverPage = globalThis.window?.lumaquill?.buttonsOverPage === true
