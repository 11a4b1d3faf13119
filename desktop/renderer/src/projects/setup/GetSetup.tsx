// From a video to its effects: the member chooses the part to look at, the first step finds what moves there, the
// member ticks what to keep, and the second step extracts it.
import { HOWTO } from '../../../../../shared/projectIds'
import type { Project } from '../../../../../shared/server/projects'
import { AiPicker } from '../../ai/AiPicker'
import { useChatAi } from '../../ai/chatAi'
import { ProgressRow } from '../../components/progress'
import { Button } from '../../components/ui/button'
import { useBalance } from '../../credits/credits'
import { isMade, setAgain } from '../../state/projects'
import { knownFailure } from '../../tasks/errorWords'
import type { Work } from '../../tasks/estimate'
import { useFailureText } from '../../words/useStrings'
import { useLocalMake } from '../list/makeEffects'
import { useLocalFailure } from '../list/runFailure'
import { useStopWork } from '../list/stopWork'
import { PanelFooter, StageAndPanel } from '../stage/StageAndPanel'
import { SetupPanel } from './SetupPanel'
import { SetupStage } from './SetupStage'
import { extract, find, patchSetup, useSetup } from './setupSteps'
import { partText, type SetupView, useSetupView } from './useSetupView'

/**
 * Puts together the screen that leads from a video or picture to its effects: stage, panel and
 * footer all draw from one view that `useSetupView` builds. The footer starts the steps: `find`
 * while a part is being selected, `extract` once effects are chosen. While there is work, its
 * buttons give way to a progress row that can stop it. Failures come back through the setup state,
 * the local state or the project, and the footer shows one of them. The key is the project's id,
 * so another project starts with fresh component state.
 */
export const GetSetup = (props: { project: Project; work: Work | null }) => (
  <SetupScreen key={props.project.id} {...props} />
)

function SetupScreen({ project, work }: { project: Project; work: Work | null }) {
  const view = useSetupView(project, work)
  // Without it, a project with found effects would offer to look for them for a moment.
  if (!view.isRead && !work) return null
  return (
    <div data-ui-id="project-start" className="flex min-h-0 flex-1">
      <StageAndPanel
        stage={<SetupStage view={view} />}
        panel={<SetupPanel view={view} />}
        footer={<Actions view={view} />}
      />
    </div>
  )
}

/**
 * Looks from the nearest cause to the farthest: the step started on this screen, then a failure on
 * this computer, then how the project's last run ended. The first one found hides the others.
 */
function useSetupFailure({ project, t }: SetupView): string | null {
  const failureText = useFailureText()
  const { failure } = useSetup(project.id)
  const localFailure = useLocalFailure(project)
  if (failure) {
    // Words known for the code come first. Otherwise the server's text is passed on, but only if
    // it really is a string, with the general failure text as the last resort.
    const { code, serverText } = failure
    const said = typeof serverText === 'string' ? serverText : null
    return knownFailure(t, code) ?? failureText(code, said, t.statusFailed)
  }
  if (localFailure) return localFailure
  const { status, endReason, errorCode, error } = project
  // 'lost' is answered before the status is looked at, so it has its own words whatever the status
  // says.
  if (endReason === 'lost') return t.failures.lost
  // A stopped run is no failure, even with the status 'failed'. Otherwise either sign is enough:
  // the status 'failed' with no reason, or the reason 'error' beside another status.
  if (endReason === 'stopped' || (status !== 'failed' && endReason !== 'error')) return null
  return failureText(errorCode, error, t.statusFailed)
}

function Actions({ view }: { view: SetupView }) {
  const { project, local, t, picture, work, stage, film, part, whole, segments, chosen, again } = view
  const failure = useSetupFailure(view)
  const findAi = useChatAi('segments')
  const extractAi = useChatAi('extract')
  const balance = useBalance()
  // Any answer but true counts as not making here, so the credits still matter then.
  const makesHere = useLocalMake() === true
  const stop = useStopWork(project)
  const isHowto = project.id === HOWTO
  const isSelecting = stage === 'select'
  // A balance of null never blocks. With a balance of 0, 'select' is blocked even if effects are
  // made on this computer, while 'choose' is blocked only if they are not. The how-to project is
  // never short.
  const short = !isHowto && balance !== null && balance <= 0 && !(stage === 'choose' && makesHere)

  // The film is paused before the step begins. Nobody waits for the promise: progress and failure
  // reach the footer through the view and `useSetupFailure`.
  function start(step: () => Promise<void>) {
    film.pause()
    void step()
  }

  // Each step has its own choice of AI, so the picker has to change its list, its value and its
  // setter together.
  const picked = isSelecting ? findAi : extractAi
  return (
    <PanelFooter uiId="seg-action">
      {failure && !work && (
        <p data-ui-id="run-failure" role="status" className="text-failure">
          {failure}
        </p>
      )}
      {!work && !isHowto && (
        <div className="flex">
          <AiPicker
            choices={picked.choices}
            ai={picked.ai}
            onChange={picked.setAi}
            uiId={isSelecting ? 'seg-ai' : 'seg-extract-ai'}
          />
        </div>
      )}
      {work && (
        <ProgressRow
          label={stage === 'finding' || picture ? t.kitchen.stove : t.kitchen.courses.ai}
          p={work.p}
          onStop={stop}
        />
      )}
      {!work && isSelecting && (
        <Button
          variant="brand"
          size="lg"
          data-ui-id="run-get"
          disabled={!local.here || short}
          onClick={() => start(() => find(project, part, findAi.ai))}
        >
          {failure ? t.retry : t.seg.find}
          {!picture && (
            <span data-ui-id="run-get-part" className="font-normal tabular-nums opacity-75">
              {whole ? t.seg.whole : partText(part)}
            </span>
          )}
        </Button>
      )}
      {!work && !isSelecting && (
        <Button
          variant="brand"
          size="lg"
          data-ui-id="seg-extract"
          disabled={!local.here || chosen.length === 0 || short}
          onClick={() => start(() => extract(project, chosen))}
        >
          {t.seg.extract(chosen.length)}
        </Button>
      )}
      {!work && again && (isMade(project) || (again === 'select' && segments.length > 0)) && (
        <Button
          variant="ghost"
          data-ui-id="seg-back"
          onClick={() => {
            // The failure is cleared before going back, or the footer would go on showing it over
            // the earlier result. This button needs somewhere to return to: a made project, or
            // found segments when another part was about to be selected.
            patchSetup(project.id, { failure: null })
            setAgain(project.id, null)
          }}
        >
          {t.seg.back}
        </Button>
      )}
      {short && !work && failure !== t.failures.credits && (
        <p data-ui-id="run-short" className="text-center text-muted-foreground">
          {t.short}
        </p>
      )}
    </PanelFooter>
  )
}
