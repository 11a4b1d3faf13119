// The layout of the window while a member is signed in: sidebar, page and chat, side by side.
import { useEffect, useRef } from 'react'
import type { ColumnSize } from '../../../../kits/sidebar/ResizableSidebar'
import { AdminPage } from '../admin/AdminPage'
import { Chat } from '../chat-column/Chat'
import { ConfirmHost } from '../components/ui/confirm'
import { refreshCredits } from '../credits/credits'
import { Gallery } from '../gallery/Gallery'
import { loadGallery } from '../gallery/store'
import { HowtoLayer } from '../guides/HowtoScreens'
import { TutorialChat } from '../guides/TutorialChat'
import { useOnHowto } from '../guides/tutorial'
import { useFlip, useLeaving } from '../lib/motion'
import { DropAnywhere } from '../projects/DropAnywhere'
import { watchSteps } from '../projects/list/finderCalls'
import { loadLocal, reloadProjects } from '../projects/list/loadProjects'
import { ProjectPage } from '../projects/ProjectPage'
import { RunPage } from '../projects/RunPage'
import { takeOver } from '../projects/setup/setupSteps'
import { SettingsPage } from '../settings/SettingsPage'
import { useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import { onBack } from '../state/member'
import { loadTaskRuns } from '../tasks/taskRuns'
import { TasksPage } from '../tasks-page/TasksPage'
import { UpdateRequired } from '../updates/UpdateRequired'
import { Sidebar } from './Sidebar'
import { TopBar } from './TopBar'
import { PAGE_MIN_STYLE, useColumns } from './useColumns'
import { useShortcuts } from './useShortcuts'

/**
 * The stored flags sidebarOpen and chatOpen feed useColumns, which works out both widths together.
 * The flip reacts to sidebarOpen and covers what carries data-shift, which is the page here and
 * the title in TopBar; a new part that should glide along needs that attribute too.
 */
export function Shell() {
  const sidebarOpen = useStore(state => state.sidebarOpen)
  const chatOpen = useStore(state => state.chatOpen)
  const { sidebar, chat } = useColumns({ sidebarOpen, chatOpen })
  const columns = useRef<HTMLDivElement>(null)
  useFlip(columns, sidebarOpen, { selector: '[data-shift]', size: false })
  useShortcuts()

  // Runs once for each mount: a first load of the projects, then the subscriptions that keep them
  // fresh until sign-out or unmount.
  useEffect(() => {
    void reloadProjects()
    // Every entry must be a function that ends its subscription, since the cleanup calls them one
    // after the other.
    const stops = [
      watchSteps((id, isDone) => void takeOver(id, isDone)),
      bridge().onProjectsChanged(reloadProjects),
      bridge().onProjectFilesChanged(() => void loadLocal().catch(() => {})),
      onBack(() => {
        // The four loads start side by side and nothing waits for them, so none may count on
        // another having finished.
        void reloadProjects()
        void loadGallery()
        void loadTaskRuns()
        void refreshCredits()
      }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])

  return (
    <div ref={columns} className="flex h-full overflow-hidden">
      <ConfirmHost />
      <DropAnywhere />
      <HowtoLayer />
      <UpdateRequired />
      <Sidebar size={sidebar} />
      <div className="relative flex min-w-0 flex-1 flex-col overflow-hidden">
        <TopBar />
        <div className="relative flex min-h-0 flex-1 overflow-hidden">
          <Page />
          <ChatColumn open={chatOpen} size={chat} />
        </div>
      </div>
    </div>
  )
}

/**
 * The key makes React build the page anew on each change of place. Going from project A to project
 * B turns 'project:A' into 'project:B', so no local state of A leaks into B and the entry motion
 * plays again. The same holds between 'explore' and 'mine', which share one component.
 * useShortcuts finds this element by data-shift="page" when it has to move the focus.
 */
function Page() {
  const tab = useStore(state => state.tab)
  const project = useStore(state => state.project)
  return (
    <div
      key={tab === 'project' ? `project:${project}` : tab}
      data-shift="page"
      className="motion-page flex flex-1 flex-col"
      style={{ minWidth: PAGE_MIN_STYLE }}
    >
      <PageOfTab />
    </div>
  )
}

/**
 * There is no default case, so a new tab needs its own line here or the page stays blank.
 */
function PageOfTab() {
  const tab = useStore(state => state.tab)
  switch (tab) {
    case 'explore':
      return <Gallery web />
    case 'mine':
      return <Gallery web={false} />
    case 'project':
      return <ProjectPage />
    case 'tasks':
      return <TasksPage />
    case 'settings':
      return <SettingsPage />
    case 'admin':
      return <AdminPage />
    case 'get':
    case 'pic':
    case 'add':
      return <RunPage tool={tab} />
  }
}

/**
 * Once open turns false, the column stays for as long as useLeaving says so. Meanwhile it is inert
 * and positioned absolutely: it takes no focus or clicks, and the page gets the room at once
 * instead of after the motion.
 */
function ChatColumn({ open, size }: { open: boolean; size: ColumnSize }) {
  const shown = useLeaving(open)
  const onHowto = useOnHowto()
  if (!shown) return null
  return (
    <div
      inert={!open}
      className={
        open
          ? 'motion-from-right relative z-10 flex min-w-0'
          : 'motion-out-right pointer-events-none absolute inset-y-0 right-0 z-10 flex'
      }
    >
      {onHowto ? <TutorialChat size={size} /> : <Chat size={size} />}
    </div>
  )
}
