/*
 * Draws the bar above the page and the chat: the title of the current place on the left, notices
 * and buttons on the right. What it shows follows from the app state, and its buttons change that
 * same state, so the keyboard shortcuts and the bar stay in step. The title depends on the tab,
 * and for admin pages also on the page chosen. The bar is a named size container, which lets its
 * parts shrink by the bar's own width instead of the window's.
 */
import { CloudOff, PanelLeftOpen, PanelRight } from 'lucide-react'
import { cn } from '../../../../kits/cn'
import { useAdminPages } from '../admin/AdminPage'
import { useAdminName } from '../admin/adminNames'
import { Button } from '../components/ui/button'
import { buttonsOverPage, isWindows, mod } from '../lib/platform'
import { ProjectHeader } from '../projects/ProjectHeader'
import { setState, useStore } from '../state/appState'
import { UpdateEntry } from '../updates/UpdateEntry'
import { useStrings } from '../words/useStrings'
import { HelpButton } from './HelpButton'
import { showSidebar } from './showSidebar'

/** The room that the window's own buttons need where they lie over the bar. */
function barPadding(sidebarOpen: boolean) {
  // Window buttons outside the page need no room, so this case must be settled before the platform
  // is asked.
  if (!buttonsOverPage) return sidebarOpen ? 'pr-3 pl-4' : 'px-3'
  if (isWindows) return 'topbar-windows pl-3'
  // With the sidebar open, its title bar lies under the window's buttons and makes room for them.
  // Folded, the rail is too narrow, so the bar itself starts its content 44 px in.
  return sidebarOpen ? 'pr-3 pl-4' : 'pr-3 pl-11'
}

export function TopBar() {
  const t = useStrings()
  const sidebarOpen = useStore(state => state.sidebarOpen)
  const offline = useStore(state => state.offline)
  return (
    <header
      className={cn(
        'app-drag @container/topbar flex h-11 shrink-0 items-center gap-1.5 border-b',
        barPadding(sidebarOpen),
      )}
    >
      {!sidebarOpen && (
        <Button
          variant="ghost"
          size="icon-xs"
          data-ui-id="sidebar-open"
          aria-label={t.showSidebar}
          title={`${t.showSidebar} (${mod}B)`}
          onClick={() => showSidebar(true)}
        >
          <PanelLeftOpen />
        </Button>
      )}
      <div data-shift="title" className="flex min-w-0 items-center">
        <PageTitle />
      </div>
      <div className="flex-1" />
      {offline && <OfflineMark />}
      <UpdateEntry />
      <HelpButton />
      <ChatToggleButton />
    </header>
  )
}

/**
 * Projects, settings and admin pages have headings of their own; for every other tab the name in
 * the strings is the title.
 */
function PageTitle() {
  const t = useStrings()
  const tab = useStore(state => state.tab)
  if (tab === 'project') return <ProjectHeader />
  if (tab === 'settings' || tab === 'admin') return <GroupTitle />
  return <h1 className="truncate font-semibold">{t.tabs[tab]}</h1>
}

/**
 * The stored adminPage may name a folder that is not among the member's pages, for example before
 * they have loaded. The heading is then the plain word for the admin tab, without a slash and
 * name.
 */
export function GroupTitle() {
  const t = useStrings()
  const tab = useStore(state => state.tab)
  const adminPage = useStore(state => state.adminPage)
  const page = useAdminPages().find(({ folder }) => folder === adminPage)
  const adminName = useAdminName()
  if (tab !== 'admin' || !page) {
    return <h1 className="truncate font-semibold">{tab === 'admin' ? t.tabs.admin : t.tabs.settings}</h1>
  }
  return (
    <h1 className="flex min-w-0 gap-1.5 text-muted-foreground">
      {t.tabs.admin}
      <span>/</span>
      <span className="truncate font-semibold text-foreground">{adminName(page)}</span>
    </h1>
  )
}

/**
 * In a bar narrower than 460 px only the icon is seen, but the words stay in place for screen
 * readers.
 */
export function OfflineMark() {
  const t = useStrings()
  return (
    <span
      role="status"
      data-ui-id="offline"
      title={t.offlineNow}
      className="motion-fade mr-1 flex shrink-0 items-center gap-1.5 text-warning text-xs"
    >
      <CloudOff className="size-4" />
      <span className="@max-[460px]/topbar:sr-only">{t.offlineNow}</span>
    </span>
  )
}

export function ChatToggleButton() {
  const t = useStrings()
  const chatOpen = useStore(state => state.chatOpen)
  // Label and data-ui-id name what a press will do, while aria-pressed tells how things stand now.
  const label = chatOpen ? t.hideChat : t.showChat
  return (
    <Button
      variant="ghost"
      size="icon-xs"
      data-ui-id={chatOpen ? 'close-chat' : 'open-chat'}
      aria-label={label}
      aria-pressed={chatOpen}
      title={`${label} (${mod}J)`}
      className="aria-pressed:text-foreground"
      onClick={() => setState(state => ({ chatOpen: !state.chatOpen }))}
    >
      <PanelRight />
    </Button>
  )
}
