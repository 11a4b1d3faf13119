// What the frame of the window shows and asks of the other areas of the page. A line here stands in for an area
// until that exists and then gives way to it; nothing else in the frame changes:
//   export { Gallery } from './gallery/Gallery'
import { ListChecks, type LucideIcon, MessagesSquare } from 'lucide-react'
import { type ColumnSize, ResizableSidebar } from '../../../kits/sidebar/ResizableSidebar'
import type { AdminPageEntry } from '../../bridge/contract'
import { api } from './api'
import { createStore } from './createStore'
import type { GalleryItem } from './gallery/items'
import { type ChatChip, setState } from './store'
import type { Strings } from './words/tables'
import { langNow, useLang, useStrings } from './words/useStrings'

/**
 * Must be used as a component, since it calls a hook while it builds its markup. Any language
 * other than `zh` gets the English line.
 */
export const OnItsWay = ({ title, icon: Icon }: { title: string; icon: LucideIcon }) => (
  <div className="flex h-full flex-col items-center justify-center p-8 text-center">
    <span className="mb-3 flex size-12 items-center justify-center rounded-2xl bg-brand/8 text-brand/80">
      <Icon className="size-5.5" strokeWidth={1.75} />
    </span>
    <p className="font-medium">{title}</p>
    <p className="text-muted-foreground">{useLang() === 'zh' ? '正在路上' : 'On its way'}</p>
  </div>
)
/**
 * Takes any props and renders nothing, so one function can stand in for components whose props
 * differ.
 */
const nothing = (_props: object) => null

// Gallery
export { Gallery } from './gallery/Gallery'
export { loadGallery } from './gallery/store'

// Projects
export { aiItemAttrs } from './lib/aiItem'
export { DropAnywhere } from './projects/DropAnywhere'
export { loadProjects, watchProgress } from './projects/loadProjects'
export { HOWTO, isPicture, projectItem } from './projects/marks'
export { ProjectHeader } from './projects/ProjectHeader'
export { ProjectMenu } from './projects/ProjectMenu'
export { ProjectPage } from './projects/ProjectPage'
export { RunPage } from './projects/RunPage'
export { getProjects, useProjects } from './projects/store'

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
      <OnItsWay title={t.chat} icon={MessagesSquare} />
    </ResizableSidebar>
  )
}
/**
 * A constant zero, so whoever asks is told that no box holds unsent text.
 */
export const unsentBoxes = () => 0
/** Puts a thing into the next message, once. */
export const addChip = (chip: ChatChip) =>
  setState(({ chips }) => ({
    chatOpen: true,
    chips: chips.some(({ kind, id }) => kind === chip.kind && id === chip.id) ? chips : [...chips, chip],
  }))
/**
 * Gathers what `sendToChat` needs to know about a pack. Name and group come from `item.local`
 * where there is one, else from the item itself, while the address always uses the item's own id.
 */
export function packScope(item: GalleryItem, type: string | null, _t: Strings) {
  const { name, group } = item.local ?? item
  // With the group "Titles" and the name "Glow" this gives Effects/Titles/Glow; without a group it
  // is Effects/Glow, with no doubled slash.
  const folder = `Effects/${group ? `${group}/` : ''}${name}`
  // The id is encoded so that a slash or a question mark in it stays within its one segment of the
  // path.
  return { path: `/api/packs/${encodeURIComponent(item.id)}/chat`, focus: { folder, type }, name }
}
/**
 * Sends the text together with the pack's folder and type as its focus. No chips and no locations
 * go along, whatever the store holds at the time.
 */
export async function sendToChat(scope: ReturnType<typeof packScope>, text: string) {
  const { path, focus, name } = scope
  await api('POST', path, {
    text,
    chips: [],
    agent: 1,
    names: langNow(),
    focus: { ...focus, locations: [] },
    name,
  })
  // Comes after the await: when the request rejects, the chat is not opened here and the error
  // reaches the caller.
  setState({ chatOpen: true })
}

// Tasks
export { exportsNow, isActive } from './tasks/exports'
export { Ring } from './tasks/progress'
export { useWork } from './tasks/useWork'
/**
 * The title is read through a hook during each render, so it follows the language in force.
 */
export const TasksPage = () => <OnItsWay title={useStrings().tabs.tasks} icon={ListChecks} />
export const TasksRow = nothing
/**
 * Async although it does nothing, so callers can await it or chain on it.
 */
export const loadTaskRuns = async () => {}
/**
 * `projectId` may be null, so readers must cope with a run that belongs to no project.
 */
export type TaskRun = { kind: string; state: string; projectId: string | null; title: string }
/**
 * One array shared by all calls of `useTaskRuns`. Its identity stays the same between renders, so
 * effects and memos that depend on it do not run again.
 */
const noRuns: readonly TaskRun[] = []
/** The member's runs on the server, as far as the list of tasks shows them. */
export const useTaskRuns = () => noRuns

// Tutorial and guides
const howto = createStore({ hidden: false })
export const useHowto = howto.use
/**
 * The store keeps the opposite of the argument: `showHowto(true)` writes `hidden: false`, which is
 * also the state at the start.
 */
export const showHowto = (show: boolean) => howto.set({ hidden: !show })
export const useOnHowto = () => false
/**
 * The same component as `Chat`, so a change to the chat column shows in both places.
 */
export const HowtoChat = Chat
export const HowtoLayer = nothing
export const HowtoSection = nothing
export const GUIDE = 'howto.pic'
export const useHowtoGuideHere = () => false
export const useGuideOpen = () => false
/**
 * Accepts the guide's name to keep the shape of the call, but changes no state; `useGuideOpen`
 * goes on answering false.
 */
export const openGuidePanel = (_guide: string) => {}
export const closeGuidePanel = () => {}

// Updates and admin pages
export const UpdateEntry = nothing
export const UpdateRequired = nothing
export const useAdminPages = (): AdminPageEntry[] => []
export const AdminPage = nothing
