// The left column: places, tasks, settings, admin pages, the tutorial and every project. Folded, it is a rail of
// icons without the projects.

import {
  Compass,
  Folder,
  Image,
  ImageUp,
  type LucideIcon,
  ScanSearch,
  Settings,
  Star,
  TriangleAlert,
  WandSparkles,
} from 'lucide-react'
import { memo, useRef } from 'react'
import { type ColumnSize, ResizableSidebar } from '../../../../kits/sidebar/ResizableSidebar'
import { useSidebarFold } from '../../../../kits/sidebar-nav/foldStore'
import { SIDEBAR_GROUP_CLASS, SidebarGroup } from '../../../../kits/sidebar-nav/SidebarGroup'
import { SidebarNav, SidebarTitleBar } from '../../../../kits/sidebar-nav/SidebarNav'
import { SidebarBadge, SidebarNote, SidebarRow } from '../../../../kits/sidebar-nav/SidebarRow'
import { HOWTO } from '../../../../shared/projectIds'
import type { Project } from '../../../../shared/server/projects'
import { useAdminPages } from '../admin/AdminPage'
import { adminIcon, useAdminName } from '../admin/adminNames'
import { LogoMark } from '../components/Logo'
import { Ring } from '../components/progress'
import { HowtoSection } from '../guides/HowtoScreens'
import { aiItemAttrs } from '../lib/aiItem'
import { useFlip } from '../lib/motion'
import { buttonsOverPage, isWindows, mod } from '../lib/platform'
import { ProjectMenu } from '../projects/list/ProjectMenu'
import { openAdminPage, openProject, openSettings, openTab, type Place, useStore } from '../state/appState'
import { SIDEBAR_FOLDED } from '../state/kept'
import { isPicture, projectItem, useProjects } from '../state/projects'
import { useWork } from '../tasks/useWork'
import { TasksRow } from '../tasks-page/TasksRow'
import { useStrings } from '../words/useStrings'
import { Dock } from './Dock'
import { showSidebar } from './showSidebar'
import { RAIL } from './useColumns'

/**
 * The order here is the order on screen. PLACE_KEYS in useShortcuts repeats it for the digits, so
 * that the third row, 'get', answers to 3; move a place in both lists or the keys no longer match
 * the rows.
 */
const PLACES: { tab: Place; icon: LucideIcon; beta?: true }[] = [
  { tab: 'explore', icon: Compass },
  { tab: 'mine', icon: Star },
  { tab: 'get', icon: ScanSearch },
  { tab: 'pic', icon: ImageUp },
  { tab: 'add', icon: WandSparkles, beta: true },
]

/**
 * While open, the width comes from size, as worked out by useColumns. Folded, RAIL takes over with
 * 44 - 1 = 43 px, and the rows get rail through SidebarNav. The project section is not merely
 * hidden then but unmounted, so its rows cost nothing and any local state in them is lost.
 */
export function Sidebar({ size }: { size: ColumnSize }) {
  const t = useStrings()
  const open = useStore(state => state.sidebarOpen)
  return (
    <ResizableSidebar
      side="left"
      size={size}
      undocked={open ? undefined : RAIL}
      resizeLabel={t.resizeSidebar}
      resizeUiId="sidebar-resize"
      dividerClassName="app-no-drag"
      data-ui-id="left-column"
      className="bg-sidebar"
    >
      <SidebarTitleBar
        rail={!open}
        trafficLights={buttonsOverPage && !isWindows}
        brand={
          <>
            <LogoMark className="size-4" />
            <span className="truncate">Lumaquill</span>
          </>
        }
        collapse={{ label: `${t.hideSidebar} (${mod}B)`, onClick: () => showSidebar(false) }}
      />
      <SidebarNav rail={!open}>
        <SidebarGroup uiId="places" label="Lumaquill" className={SIDEBAR_GROUP_CLASS}>
          {PLACES.map(place => (
            <PlaceRow key={place.tab} {...place} />
          ))}
          <TasksRow />
          <SettingsRows />
        </SidebarGroup>
        <AdminSection />
        <HowtoSection />
        {open && <ProjectSection />}
      </SidebarNav>
      <Dock compact={!open} />
    </ResizableSidebar>
  )
}

/**
 * The selector returns a boolean and not the tab itself, so the value a row reads changes only
 * when that row becomes active or stops being so.
 */
function PlaceRow({ tab, icon: Icon, beta }: (typeof PLACES)[number]) {
  const t = useStrings()
  return (
    <SidebarRow
      uiId={`hub-${tab}`}
      icon={<Icon />}
      label={t.tabs[tab]}
      active={useStore(state => state.tab === tab)}
      onClick={() => openTab(tab)}
    >
      {beta && <SidebarBadge>{t.beta}</SidebarBadge>}
    </SidebarRow>
  )
}

/**
 * The two hooks are called right inside the props. That works because both run on every draw and
 * in the same order; neither may be put behind a condition.
 */
const SettingsRows = () => (
  <SidebarRow
    uiId="hub-settings"
    icon={<Settings />}
    label={useStrings().tabs.settings}
    active={useStore(state => state.tab === 'settings')}
    onClick={openSettings}
  />
)

/**
 * A folder counts as shown only while the admin tab is open. Otherwise the last admin page in the
 * state would stay highlighted next to the active place. The early return for members without
 * admin pages has to stay below all the hooks.
 */
function AdminSection() {
  const t = useStrings()
  const pages = useAdminPages()
  const adminName = useAdminName()
  const shown = useStore(state => (state.tab === 'admin' ? state.adminPage : null))
  if (pages.length === 0) return null
  return (
    <SidebarGroup uiId="admin-section" title={t.tabs.admin} className={SIDEBAR_GROUP_CLASS}>
      {pages.map(page => {
        // Looked up for a page with an error too, although the row then shows the warning triangle
        // in its place. The capital letter is needed for JSX to take it as a component.
        const Icon = adminIcon(page.icon)
        const name = adminName(page)
        return (
          <SidebarRow
            key={page.folder}
            uiId={`admin-${page.folder}`}
            icon={page.error ? <TriangleAlert className="text-warning" /> : <Icon />}
            label={name}
            active={page.folder === shown}
            onClick={() => openAdminPage(page.folder)}
            attributes={aiItemAttrs({ path: `${page.dir}/`, label: name })}
          />
        )
      })}
    </SidebarGroup>
  )
}

/**
 * The fold is kept under the name 'projects', apart from the sidebar's own open state, so folding
 * the whole sidebar does not change it. The label is picked as a function first and then called
 * with the section's title.
 */
function ProjectSection() {
  const t = useStrings()
  const [folded, onToggle] = useSidebarFold(SIDEBAR_FOLDED, 'projects')
  return (
    <SidebarGroup
      uiId="project-section"
      title={t.projects}
      fold={{ folded, onToggle, label: (folded ? t.expandSection : t.collapseSection)(t.projects) }}
      className={SIDEBAR_GROUP_CLASS}
    >
      <ProjectList />
    </SidebarGroup>
  )
}

/** Folders come in the order in which each first occurs. */
function byFolder(projects: Project[]): Map<string, Project[]> {
  // A Map keeps the order of insertion even for a folder named '2024'; a plain object would move
  // such a number-like name to the front. With A in no folder, B in F and C in no folder, the
  // result is '' with A and C, then F with B. Projects without a folder share the empty name,
  // which gets no heading.
  const folders = new Map<string, Project[]>()
  for (const project of projects) {
    const members = folders.get(project.folder)
    if (members) members.push(project)
    else folders.set(project.folder, [project])
  }
  return folders
}

/**
 * Gathers everything the rows need, so that a row itself reads no store for its project's state.
 * Each row gets its own share of the lookups as single values, and a missing entry becomes
 * undefined or false.
 */
export function ProjectList() {
  const t = useStrings()
  const { projects, away, local, unseen } = useProjects()
  const works = useWork()
  const shown = useStore(state => (state.tab === 'project' ? state.project : null))
  const list = useRef<HTMLDivElement>(null)
  // The tutorial project is taken out first, as it has its own section above. A member who has
  // nothing else therefore still sees the note for an empty list.
  const folders = [...byFolder(projects.filter(({ id }) => id !== HOWTO))]
  // One line for each row, such as '/A', '/C', 'F/B'. The arrays are new on every draw, but equal
  // strings compare as equal, so the flip sees a change only when a project comes, goes, moves or
  // changes folder.
  const order = folders.flatMap(([folder, members]) => members.map(({ id }) => `${folder}/${id}`)).join('\n')
  useFlip(list, order, { size: false })

  return (
    <>
      {folders.length === 0 && (
        <SidebarNote className="whitespace-normal">{away ? t.projectsAway : t.projectsEmpty}</SidebarNote>
      )}
      <div ref={list} data-ui-id="project-list">
        {folders.map(([folder, members]) => (
          <div key={folder}>
            {folder && <SidebarNote title={folder}>{folder}</SidebarNote>}
            {members.map(project => (
              <ProjectRow
                key={project.id}
                project={project}
                active={project.id === shown}
                workShare={works.get(project.id)?.p}
                dir={local[project.id]?.dir}
                missing={local[project.id]?.here === false}
                unseen={unseen[project.id] === true}
              />
            ))}
          </div>
        ))}
      </div>
    </>
  )
}

/** Plain values only: while one project works or the member types, the other rows are not drawn again. */
const ProjectRow = memo(function ProjectRow(props: {
  /**
   * The one object among the props. memo compares it by identity, so a reload that brings a new
   * object for the same project draws its row again.
   */
  project: Project
  active: boolean
  /** The share done, while the project works. */
  workShare?: number
  /**
   * Undefined when nothing local is known of the project. That alone does not make it missing: the
   * warning needs an entry whose here is exactly false.
   */
  dir?: string | null
  missing: boolean
  unseen: boolean
}) {
  const { project, active, workShare, dir, missing, unseen } = props
  const t = useStrings()
  const picture = isPicture(project)
  const missingWords = picture ? t.pic.notHere : t.notHere
  const Icon = picture ? Image : Folder
  // The share is compared with undefined and not tested for truth, because work that has just
  // begun has the share 0 and must show the ring already. In the attributes data-flip comes after
  // the spread, so the project's id stands whatever projectItem returns.
  return (
    <SidebarRow
      uiId={`project-${project.id}`}
      icon={workShare === undefined ? <Icon /> : <Ring p={workShare} />}
      label={project.name}
      tip={project.name}
      active={active}
      strong={unseen}
      onClick={() => openProject(project.id)}
      actions={<ProjectMenu project={project} uiId={`project-${project.id}-more`} />}
      attributes={{ ...projectItem(project, dir), 'data-flip': project.id }}
      // Of hundreds of rows the browser lays out and draws only those that can be seen.
      className="[content-visibility:auto]"
    >
      {missing && (
        <span role="img" aria-label={missingWords} title={missingWords} className="shrink-0 text-warning">
          <TriangleAlert className="size-3.5" />
        </span>
      )}
      {unseen && (
        <span
          role="img"
          data-ui-id="project-unseen"
          aria-label={t.ended.mark}
          title={t.ended.mark}
          className="size-1.5 shrink-0 rounded-full bg-brand"
        />
      )}
    </SidebarRow>
  )
})
