// What the frame of the window shows and asks of the other areas of the page. A line here stands in for an area
// until that exists and then gives way to it; nothing else in the frame changes:
//   export { Gallery } from './gallery/Gallery'
import { type ColumnSize, ResizableSidebar } from '../../../kits/sidebar/ResizableSidebar'
import type { AdminPageEntry, Project } from '../../bridge/contract'
import { LogoMark } from './components/Logo'
import { createStore } from './createStore'
import type { HubTab } from './store'
import { useLang, useStrings } from './words/useStrings'

const OnItsWay = ({ title }: { title: string }) => (
  <div className="flex h-full flex-col items-center justify-center gap-1 p-8 text-center">
    <LogoMark className="mb-2 size-8 opacity-25" />
    <p className="font-medium">{title}</p>
    <p className="text-muted-foreground">{useLang() === 'zh' ? '正在路上' : 'On its way'}</p>
  </div>
)
const nothing = (_props: object) => null

// Gallery
export const Gallery = ({ web }: { web: boolean }) => (
  <OnItsWay title={useStrings().tabs[web ? 'explore' : 'mine']} />
)
export const loadGallery = async () => {}
export const LocationMenu = nothing
export { aiItemAttrs } from './lib/aiItem'

// Projects
export { loadProjects, watchProgress } from './projects/loadProjects'
export { HOWTO, isPicture, projectItem } from './projects/marks'
export { getProjects, useProjects } from './projects/store'
export const ProjectPage = () => <OnItsWay title={useStrings().projects} />
export const ProjectHeader = nothing
export const ProjectMenu = nothing as (props: { project: Project; uiId: string }) => null
export const RunPage = ({ tool }: { tool: HubTab }) => <OnItsWay title={useStrings().tabs[tool]} />
export const DropAnywhere = nothing

// Chat
export const Chat = ({ size }: { size: ColumnSize }) => {
  const t = useStrings()
  return (
    <ResizableSidebar
      side="right"
      size={size}
      resizeLabel={t.resizeChat}
      resizeUiId="chat-resize"
      dividerClassName="app-no-drag"
      className="bg-background"
    >
      <OnItsWay title={t.chat} />
    </ResizableSidebar>
  )
}
export const unsentBoxes = () => 0

// Tasks
export { exportsNow, isActive } from './tasks/exports'
export { Ring } from './tasks/progress'
export { useWork } from './tasks/useWork'
export const TasksPage = () => <OnItsWay title={useStrings().tabs.tasks} />
export const TasksRow = nothing
export const loadTaskRuns = async () => {}

// Tutorial and guides
const howto = createStore({ hidden: false })
export const useHowto = howto.use
export const showHowto = (show: boolean) => howto.set({ hidden: !show })
export const useOnHowto = () => false
export const HowtoChat = Chat
export const HowtoLayer = nothing
export const HowtoSection = nothing
export const GUIDE = 'howto.pic'
export const useHowtoGuideHere = () => false
export const useGuideOpen = () => false
export const openGuidePanel = (_guide: string) => {}
export const closeGuidePanel = () => {}

// Updates and admin pages
export const UpdateEntry = nothing
export const UpdateRequired = nothing
export const useAdminPages = (): AdminPageEntry[] => []
export const AdminPage = nothing
