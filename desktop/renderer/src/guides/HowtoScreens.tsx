// The tutorial around the work: its row in the sidebar, its bar, and the dialogs that greet a new member.
import { CircleCheck, EyeOff, GraduationCap, LoaderCircle, RotateCcw } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { toast } from 'sonner'
import { GuideDock } from '../../../../kits/help-tips/GuideDock'
import { openGuidePanel } from '../../../../kits/help-tips/guideStore'
import { HelpHostProvider, setHelpMenu } from '../../../../kits/help-tips/helpHost'
import { useSidebarFold } from '../../../../kits/sidebar-nav/foldStore'
import { SIDEBAR_GROUP_CLASS, SidebarGroup } from '../../../../kits/sidebar-nav/SidebarGroup'
import { SidebarRow } from '../../../../kits/sidebar-nav/SidebarRow'
import { MoreTrigger } from '../components/MoreTrigger'
import { Button } from '../components/ui/button'
import { Dialog, DialogContent, DialogTitle } from '../components/ui/dialog'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem } from '../components/ui/dropdownMenu'
import { isKeyboardUsed } from '../components/ui/keyboardPlace'
import { Segmented } from '../components/ui/segmented'
import { setState, useStore } from '../state/appState'
import { SIDEBAR_FOLDED } from '../state/kept'
import { useStrings } from '../words/useStrings'
import { FreeBadge } from './TutorialChat'
import {
  comeBack,
  endWelcome,
  GUIDE,
  openHowto,
  showHowto,
  startHowto,
  startOver,
  useHowto,
  useHowtoFinished,
  useOnHowto,
} from './tutorial'

/** The guide goes along where its steps are. */
export function useHowtoGuideHere(): boolean {
  // Before the tutorial has started the answer is false everywhere. After that it is true on the
  // tutorial itself, and on the `mine` tab only while `away` is set.
  const { started, away } = useHowto()
  const onHowto = useOnHowto()
  const isMine = useStore(({ tab }) => tab === 'mine')
  return started && (onHowto || (away && isMine))
}

/**
 * The sidebar row that opens the tutorial. A failed opening shows as a toast, since the click
 * handler itself can't report it.
 */
export function HowtoSection() {
  const t = useStrings()
  const { hidden, opening } = useHowto()
  const [folded, onToggle] = useSidebarFold(SIDEBAR_FOLDED, 'howto')
  const isActive = useOnHowto()
  const isFinished = useHowtoFinished()
  // Must stay below the hooks: `hidden` can change while this is mounted, and React needs the same
  // hooks each time.
  if (hidden) return null
  const { section, pic } = t.howto
  return (
    <SidebarGroup
      uiId="howto-section"
      title={section}
      fold={{ folded, onToggle, label: (folded ? t.expandSection : t.collapseSection)(section) }}
      actions={<HowtoMenu />}
      className={SIDEBAR_GROUP_CLASS}
    >
      <SidebarRow
        uiId="howto-pic"
        icon={opening ? <LoaderCircle className="animate-spin" /> : <GraduationCap />}
        label={pic}
        active={isActive}
        onClick={() => void openHowto().catch(() => toast.error(t.failures.local))}
      >
        {isFinished && <Finished />}
      </SidebarRow>
    </SidebarGroup>
  )
}

const HowtoMenu = () => {
  const { howto } = useStrings()
  return (
    <DropdownMenu>
      <MoreTrigger uiId="howto-section-more" />
      <DropdownMenuContent align="end">
        <DropdownMenuItem data-ui-id="howto-section-reset" onSelect={() => void startOver()}>
          <RotateCcw />
          {howto.again}
        </DropdownMenuItem>
        <DropdownMenuItem data-ui-id="howto-section-close" onSelect={() => showHowto(false)}>
          <EyeOff />
          {howto.close}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * The word is given to screen readers once: by the visible text when there is a label, otherwise
 * by the icon's `aria-label`.
 */
function Finished({ withLabel }: { withLabel?: boolean }) {
  const { finished } = useStrings().howto
  return (
    <span
      data-ui-id="howto-finished"
      title={finished}
      className="flex items-center gap-1 whitespace-nowrap text-success text-xs"
    >
      {withLabel ? (
        <CircleCheck className="size-4" />
      ) : (
        <CircleCheck aria-label={finished} className="size-4" />
      )}
      {withLabel && finished}
    </span>
  )
}

export function HowtoHeader() {
  const t = useStrings()
  // The chosen view lives in the app state, not in this header, so other parts can read it and it
  // outlives the header.
  const view = useStore(state => state.projectView)
  const isFinished = useHowtoFinished()
  return (
    <div className="flex min-w-0 items-center gap-2">
      <h1 data-ui-id="project-title" className="truncate font-semibold">
        {t.howto.pic}
      </h1>
      <Segmented
        value={view}
        options={(['editor', 'doc'] as const).map(id => ({
          id,
          label: t.projectViews[id],
          uiId: `project-view-${id}`,
        }))}
        onChange={projectView => setState({ projectView })}
        label={t.projectViewsLabel}
        uiId="project-views"
        size="sm"
        className="shrink-0 flex-nowrap"
      />
      <FreeBadge className="@max-[460px]/topbar:hidden">{t.howto.free}</FreeBadge>
      {isFinished && <Finished withLabel />}
      <Button
        variant="ghost"
        size="xs"
        data-ui-id="howto-reset"
        title={t.howto.again}
        aria-label={t.howto.again}
        onClick={() => void startOver()}
      >
        <RotateCcw />
        <span className="@max-[560px]/topbar:hidden">{t.howto.again}</span>
      </Button>
    </div>
  )
}

/**
 * Being on the tutorial and showing the guide are two conditions. The guide also goes along to the
 * `mine` tab, and stays out on the tutorial itself until it has started.
 */
export function HowtoLayer() {
  const isHere = useHowtoGuideHere()
  const onHowto = useOnHowto()
  // Runs on each arrival at the tutorial, also when the page starts there; leaving does nothing.
  // It opens the panel even before the start, so the guide is already open once `HowtoGuide` is
  // rendered.
  useEffect(() => {
    if (!onHowto) return
    comeBack()
    openGuidePanel(GUIDE)
  }, [onHowto])
  return (
    <>
      <Greeting />
      {isHere && <HowtoGuide />}
    </>
  )
}

/**
 * Made once outside the component, so `GuideDock` gets the same array in each render.
 */
const GUIDES = [GUIDE]
/** Where the member asks and reads the answer. */
const CHAT = '[data-ui-id="chat"]'

function HowtoGuide() {
  const t = useStrings()
  const chatOpen = useStore(state => state.chatOpen)
  // The context value stays the same object until the words change. A new one in each render would
  // render everything that reads the context again.
  const host = useMemo(
    () => ({ words: t.guide, tell: (text: string) => void toast(text), isKeyboardUsed }),
    [t],
  )
  useEffect(() => {
    // Set again when the words change, so that the label follows the language. There is no
    // cleanup: the entry isn't taken back here when the guide goes.
    setHelpMenu(GUIDE, [
      { id: 'howto-again', label: t.howto.again, icon: <RotateCcw />, onSelect: () => void startOver() },
    ])
  }, [t])
  return (
    <HelpHostProvider value={host}>
      <GuideDock ids={GUIDES} clearOf={chatOpen ? CHAT : null} />
    </HelpHostProvider>
  )
}

/** At the first start, and at the first look at the tutorial of a member who skipped that. */
function Greeting() {
  // Chooses between two dialogs and none, and draws both with one `Dialog`.
  const t = useStrings()
  const { welcomed, started, hidden } = useHowto()
  const onHowto = useOnHowto()
  // The order matters. A started tutorial needs no greeting. On the tutorial the intro comes even
  // if `welcomed` or `hidden` is set; elsewhere either of them keeps the welcome away. So with
  // `welcomed` true and `started` false, nothing shows until the tutorial is opened, and then the
  // intro does.
  const greeting = started ? null : onHowto ? 'intro' : welcomed || hidden ? null : 'welcome'
  // A dialog on its way out keeps its words.
  const [last, setLast] = useState(greeting)
  // Setting state while rendering is fine here because the condition turns false in the next pass.
  // Null is not stored, so `last` still names the dialog that is closing.
  if (greeting && greeting !== last) setLast(greeting)
  const isIntro = (greeting ?? last) === 'intro'
  const { howto } = t
  const start = () => {
    startHowto()
    // From the intro the member is already on the tutorial, so only the welcome has to open it.
    if (!isIntro) void openHowto().catch(() => toast.error(t.failures.local))
  }
  // Dismissing the intro, with Escape for example, counts as starting; dismissing the welcome does
  // the same as its skip button.
  return (
    <Dialog open={greeting !== null} onOpenChange={isIntro ? startHowto : endWelcome}>
      <DialogContent data-ui-id={isIntro ? 'howto-intro' : 'howto-welcome'} className="max-w-sm">
        <DialogTitle>{isIntro ? howto.introTitle : howto.welcomeTitle}</DialogTitle>
        <p className="text-muted-foreground">{howto.intro}</p>
        <div className="flex justify-end gap-2">
          {!isIntro && (
            <Button variant="ghost" data-ui-id="howto-welcome-skip" onClick={endWelcome}>
              {howto.skip}
            </Button>
          )}
          <Button
            variant="brand"
            data-ui-id={isIntro ? 'howto-start' : 'howto-welcome-start'}
            onClick={start}
          >
            {isIntro ? howto.start : howto.welcomeStart}
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  )
}
