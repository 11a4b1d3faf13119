import { useSidebarSize, useWindowWidth } from '../../../../kits/sidebar/columnWidths'

// Widths in px. The minimums of the sidebar and the chat include their divider line.
const PAGE_MIN = 312
const LINE = 1
const SIDEBAR_MIN = 168
const CHAT_MIN = 240
/** Enlarged, the window shows less than at its smallest size. The page gives way then, or the chat would be cut off. */
export const PAGE_MIN_STYLE = `min(${PAGE_MIN}px, 100vw - ${SIDEBAR_MIN + CHAT_MIN}px)`
/** The folded sidebar without its line. */
export const RAIL = 44 - LINE

/** The widths of the sidebar and the chat, which give way so that the page keeps its minimum. */
export function useColumns({ sidebarOpen, chatOpen }: { sidebarOpen: boolean; chatOpen: boolean }) {
  const containerWidth = useWindowWidth()
  const sidebar = useSidebarSize({
    storageKey: 'lumaquill.sidebarWidth',
    min: SIDEBAR_MIN - LINE,
    max: 420,
    defaultWidth: windowWidth => Math.min(0.22 * windowWidth, 232),
    containerWidth,
    keep: PAGE_MIN + LINE + (chatOpen ? CHAT_MIN : 0),
  })
  const chat = useSidebarSize({
    storageKey: 'lumaquill.chatWidth',
    min: CHAT_MIN - LINE,
    max: 640,
    defaultWidth: windowWidth => Math.min(0.3 * windowWidth, 320),
    containerWidth,
    keep: PAGE_MIN + 2 * LINE + (sidebarOpen ? sidebar.width : RAIL),
  })
  return { sidebar, chat }
}
