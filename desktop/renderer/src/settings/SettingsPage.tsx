/*
 * Draws the settings page as one scrolling column of titled groups, and lends its column, group,
 * row and folder hook to other pages. Language, theme, member, version and website are read from
 * the app store, and a chosen language or theme goes back through `choosePrefs`. The project
 * folder and the local AI state are instead asked from the bridge on mount and held in component
 * state, where later answers replace them. The account and admin groups draw nothing while their
 * data is null.
 */
import { Check, Copy, ExternalLink, LoaderCircle } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { toast } from 'sonner'
import type { LocalAiState } from '../../../bridge/ai'
import type { MoveRootAnswer } from '../../../bridge/projects'
import { openOutside } from '../components/openOutside'
import { Button } from '../components/ui/button'
import { Segmented } from '../components/ui/segmented'
import { Switch } from '../components/ui/switch'
import { showHowto, useHowto } from '../guides/tutorial'
import { SwapIcon } from '../lib/motion'
import { useCopied } from '../lib/useCopied'
import { useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import { useLang } from '../state/lang'
import { loginOf } from '../state/member'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'
import { choosePrefs } from './choosePrefs'
import { signOut } from './signOut'

/**
 * The inner div is the container named `settings`. Rows measure themselves against its width, not
 * the window's, so they also stack when only the column is narrow.
 */
const MiddleColumn = ({ children, uiId }: { children: ReactNode; uiId?: string }) => (
  <section data-layout="middle" data-ui-id={uiId} className="min-h-0 flex-1 overflow-y-auto px-6 py-6">
    <div className="@container/settings mx-auto max-w-[680px]">{children}</div>
  </section>
)

export const SettingsPage = () => (
  <MiddleColumn uiId="settings">
    <General />
    <Account />
    <ProjectFolder />
    <Admin />
    <About />
  </MiddleColumn>
)

/** The same column for a page that has only rows. */
export const SettingsBody = ({ children, uiId }: { children: ReactNode; uiId?: string }) => (
  <MiddleColumn uiId={uiId}>
    <div className="divide-y">{children}</div>
  </MiddleColumn>
)

/**
 * The gap belongs to the top of each part, so a group that draws nothing leaves no double space
 * behind.
 */
export const Part = ({ title, uiId, children }: { title: string; uiId: string; children: ReactNode }) => (
  <section data-ui-id={uiId} className="mt-7 first:mt-0">
    <h2 className="mb-2 px-1 font-medium text-muted-foreground text-xs">{title}</h2>
    <div className="divide-y rounded-xl border bg-card px-4">{children}</div>
  </section>
)

/**
 * Below 420 px of the `settings` container the controls go under the label; outside a
 * `MiddleColumn` that never happens. An empty or null hint leaves out its line, which
 * `ProjectFolder` relies on.
 */
export const SettingRow = (props: {
  label: ReactNode
  hint?: ReactNode
  children?: ReactNode
  uiId?: string
}) => (
  <div
    data-ui-id={props.uiId}
    className="flex min-h-13 @max-[420px]/settings:flex-col items-center @max-[420px]/settings:items-start gap-x-6 gap-y-2 py-2.5"
  >
    <div className="min-w-0 flex-1">
      <p className="wrap-anywhere">{props.label}</p>
      {props.hint && <p className="wrap-anywhere text-muted-foreground text-xs">{props.hint}</p>}
    </div>
    {props.children && <div className="flex shrink-0 flex-wrap items-center gap-2">{props.children}</div>}
  </div>
)

/**
 * Each control hands over a patch with just its own key, so choosing a theme never sends a
 * language along.
 */
function General() {
  const t = useStrings()
  const lang = useStore(state => state.lang)
  const theme = useStore(state => state.theme)
  // The state says hidden while the switch says shown, hence the negation at `checked`;
  // `showHowto` gets the new position of the switch as it is.
  const { hidden } = useHowto()
  return (
    <Part title={t.settingsPages.general} uiId="settings-general">
      <SettingRow label={t.language}>
        <Segmented
          uiId="language"
          label={t.language}
          value={lang}
          options={[
            { id: 'system', label: t.system },
            { id: 'en', label: 'English' },
            { id: 'zh', label: '简体中文' },
          ]}
          onChange={lang => choosePrefs({ lang })}
        />
      </SettingRow>
      <SettingRow label={t.theme}>
        <Segmented
          uiId="theme"
          label={t.theme}
          value={theme}
          options={[
            { id: 'system', label: t.system },
            { id: 'light', label: t.light },
            { id: 'dark', label: t.dark },
          ]}
          onChange={theme => choosePrefs({ theme })}
        />
      </SettingRow>
      <SettingRow label={t.howto.show}>
        <Switch
          data-ui-id="settings-howto"
          aria-label={t.howto.show}
          checked={!hidden}
          onCheckedChange={showHowto}
        />
      </SettingRow>
    </Part>
  )
}

function Account() {
  const t = useStrings()
  const lang = useLang()
  const member = useStore(state => state.member)
  const { copied, copy } = useCopied(() => toast.error(t.idCopyFailed))
  // This return has to stay below the hooks, since React needs the same hooks on each render and
  // the member can become null while the page is open.
  if (!member) return null
  // Only an undefined id drops the row; an id of 0 would still be shown and copied.
  const { uid } = member
  return (
    <Part title={t.settingsPages.account} uiId="settings-account">
      <SettingRow label={member.name} hint={loginOf(member)} uiId="settings-member" />
      {uid !== undefined && (
        <SettingRow label={t.memberId} hint={<span className="tabular-nums">{uid}</span>}>
          <Button variant="outline" data-ui-id="settings-copy-id" onClick={() => copy(String(uid))}>
            <SwapIcon swap={String(copied)}>{copied ? <Check /> : <Copy />}</SwapIcon>
            {t.copyId}
          </Button>
        </SettingRow>
      )}
      <SettingRow label={t.manageAccount}>
        <Button
          variant="outline"
          data-ui-id="settings-open-account"
          onClick={() => void bridge().openAccount(lang)}
        >
          <ExternalLink />
          {t.openInBrowser}
        </Button>
      </SettingRow>
      <SettingRow label={t.signOut}>
        <Button variant="outline" data-ui-id="settings-sign-out" onClick={() => void signOut()}>
          {t.signOut}
        </Button>
      </SettingRow>
    </Part>
  )
}

/** The folder that holds every project; empty until the core has named it. */
export function useProjectsRoot() {
  // Each caller has a state of its own: a path set through the returned setter is not seen by
  // another component that uses this hook.
  const [root, setRoot] = useState('')
  useEffect(() => {
    void bridge().projectsRoot().then(setRoot)
  }, [])
  return [root, setRoot] as const
}

/**
 * A cancelled move is no failure and gets no words. Of the refusals only `nested` has its own
 * text; all other reasons share the general one.
 */
function refusalWords(t: Strings, answer: MoveRootAnswer): string {
  if (answer.ok || answer.reason === 'cancelled') return ''
  return answer.reason === 'nested' ? t.projectsNotMoved : t.projectsMoveFailed
}

function ProjectFolder() {
  const t = useStrings()
  const [root, setRoot] = useProjectsRoot()
  const [answer, setAnswer] = useState<MoveRootAnswer | null>(null)
  // Null before the first answer and empty after a move or a cancel, so no hint shows in either
  // case. The words are made on each render and follow a change of language.
  const refusal = answer && refusalWords(t, answer)
  /** To another disk it takes as long as copying all projects. */
  const [isMoving, setMoving] = useState(false)

  // While this runs the button loses its handler but is not disabled, so further presses do
  // nothing.
  async function move() {
    setMoving(true)
    try {
      const next = await bridge().moveProjectsRoot()
      // Each answer carries a path, refused or not, so the row can take it before the reason is
      // looked at.
      setRoot(next.path)
      setAnswer(next)
    } finally {
      // Runs after a rejected call too; without it the button would spin on and never take another
      // press.
      setMoving(false)
    }
  }

  return (
    <Part title={t.settingsPages.folder} uiId="settings-folder">
      <SettingRow
        uiId="settings-folder-path"
        label={<span className="select-text break-all">{root}</span>}
        hint={refusal && <span className="motion-in block text-failure">{refusal}</span>}
      >
        <Button
          variant="outline"
          data-ui-id="projects-folder-open"
          onClick={() => void openOutside(bridge().openProjectsRoot())}
        >
          {t.openInFinder}
        </Button>
        <Button
          variant="outline"
          data-ui-id="projects-folder-move"
          aria-busy={isMoving}
          onClick={isMoving ? undefined : move}
        >
          {isMoving && <LoaderCircle className="animate-spin" />}
          {t.moveProjectsFolder}
        </Button>
      </SettingRow>
    </Part>
  )
}

function Admin() {
  const t = useStrings()
  const [localAi, setLocalAi] = useState<LocalAiState | null>(null)
  useEffect(() => {
    // Serves both as the first question and as the listener: a change only prompts it to ask
    // again, and the answer is what counts.
    const ask = () => void bridge().localAi().then(setLocalAi)
    ask()
    // What the bridge returns here becomes the effect's cleanup, so the listening ends with the
    // component.
    return bridge().onLocalAiChanged(ask)
  }, [])
  if (!localAi) return null
  const { on, installed, ready } = localAi
  // A missing install outranks the rest. Installed and on but not ready gives `notTaken`;
  // installed and off gives the plain hint, whatever `ready` says.
  const hint = !installed ? t.localAi.missing : on && !ready ? t.localAi.notTaken : t.localAi.hint
  return (
    <Part title={t.settingsPages.admin} uiId="settings-admin">
      <SettingRow label={t.localAi.name} hint={hint}>
        <Switch
          data-ui-id="settings-local-ai"
          aria-label={t.localAi.name}
          checked={on}
          disabled={!installed}
          onCheckedChange={next => {
            // The switch moves before the bridge has answered. `ready` is set to true meanwhile,
            // or turning it on could flash the `notTaken` hint; the answer then replaces this
            // guess.
            setLocalAi({ ...localAi, on: next, ready: true })
            void bridge().setLocalAi(next).then(setLocalAi)
          }}
        />
      </SettingRow>
    </Part>
  )
}

/**
 * The website serves as both the hint and the link's target, so the address shown is the one that
 * opens.
 */
function About() {
  const t = useStrings()
  const version = useStore(state => state.version)
  const website = useStore(state => state.website)
  return (
    <Part title={t.settingsPages.about} uiId="settings-about">
      <SettingRow label="Lumaquill" hint={version} />
      <SettingRow label={t.website} hint={website}>
        <Button asChild variant="outline" data-ui-id="settings-website">
          <a href={website} target="_blank" rel="noreferrer">
            <ExternalLink />
            {t.openWebsite}
          </a>
        </Button>
      </SettingRow>
    </Part>
  )
}
