/*
 * Opens the application's main window at a fixed starting size and passes the page and the
 * optional held title on to the shell.
 */
import type { Shell, ShellWindow, WindowOptions } from '../../shell/shell'

export function openMainWindow(
  shell: Pick<Shell, 'windows' | 'isDark'>,
  page: WindowOptions['page'],
  heldTitle?: string,
): Promise<ShellWindow> {
  return shell.windows.open({
    title: 'Lumaquill',
    widthPx: 1280,
    heightPx: 800,
    minWidthPx: 720,
    minHeightPx: 700,
    // A function, so the dark setting is read whenever the shell asks for the colour.
    backgroundColor: () => (shell.isDark() ? '#141414' : '#f8f9fb'),
    heldTitle,
    page,
  })
}
