// From a video to its effects: the member chooses the part to look at, the first step finds what moves there, the
// member ticks what to keep, and the second step extracts it. This file holds the screen's state and its actions;
// SetupStage and SetupPanel show it.

import { ImageUp } from 'lucide-react'
import { useEffect, useState } from 'react'
import { HOWTO } from '../../../../../shared/projectIds'
import type { FoundElements, FoundSegment, Span } from '../../../../bridge/found'
import type { Project } from '../../../../bridge/projects'
import { AiPicker } from '../../ai/AiPicker'
import { useChatAi } from '../../ai/chatAi'
import { OnItsWay } from '../../components/OnItsWay'
import { Button } from '../../components/ui/button'
import { useBalance } from '../../credits/credits'
import { clockTenths } from '../../lib/times'
import { type FilmClock, useFilmClock, useFilmClockState } from '../../player/clock'
import { keepPart, type Part, readPart } from '../../state/projectMarks'
import {
  isMade,
  isPicture,
  type ProjectLocal,
  setAgain,
  useProjectLocal,
  useProjects,
} from '../../state/projects'
import type { Work } from '../../tasks/estimate'
import { ProgressRow } from '../../tasks/progress'
import type { Strings } from '../../words/tables'
import { useFailureText } from '../../words/useStrings'
import { useLocalMake } from '../list/makeEffects'
import { failureWords, useLocalFailure, useProjectStrings } from '../list/runFailure'
import { useStopWork } from '../list/stopWork'
import { FINDS_ELEMENTS } from '../pictures/elements'
import { elementsOf } from '../pictures/pictureElements'
import { lastTime } from '../stage/lastTime'
import { PanelFooter, StageAndPanel } from '../stage/StageAndPanel'
import { isWhole } from '../stage/timeRange'
import { SetupPanel } from './SetupPanel'
import { SetupStage } from './SetupStage'
import { extract, type Found, find, patchSetup, readFound, type Setup, useSetup } from './setupSteps'

export type Stage = 'select' | 'finding' | 'choose' | 'extracting'

/** Everything that the views draw. */
export type SetupView = {
  project: Project
  local: ProjectLocal
  /** The words of the project's own kind. */
  t: Strings
  picture: boolean
  work: Work | null
  stage: Stage
  film: FilmClock
  duration: number
  /** The part to look at. */
  part: Span
  whole: boolean
  choosePart: (part: Part | null) => void
  found: Found | null
  elements: FoundElements | null
  kept: Setup['kept']
  segments: FoundSegment[]
  /** The segments that have cards. */
  shown: FoundSegment[]
  current: FoundSegment | null
  pick: (id: string) => void
  play: (span: Span) => void
}

export const GetSetup = (props: { project: Project; work: Work | null }) => (
  <SetupScreen key={props.project.id} {...props} />
)

function SetupScreen({ project, work }: { project: Project; work: Work | null }) {
  const { id } = project
  const t = useProjectStrings(project)
  const picture = isPicture(project)
  const local = useProjectLocal(id)
  const again = useProjects(state => state.again[id])
  const { found: read, kept, picked } = useSetup(id)
  const found = read ?? null
  const [range, setRange] = useState<Part | null>(() => readPart(id) ?? null)
  const film = useFilmClockState(useFilmClock(30))

  useEffect(() => {
    let live = true
    void readFound(id).then(saved => {
      // Shown, but not kept: the member has not chosen it.
      if (live && saved && readPart(id) === undefined) setRange({ from: saved.from, to: saved.to })
    })
    return () => {
      live = false
    }
  }, [id])

  useEffect(() => {
    const seconds = lastTime.get(id)
    if (seconds) film.seek(seconds)
    return film.onTime(now => lastTime.set(id, now))
  }, [id, film])

  const stage = stageOf(work, again, found, picture)
  const duration = Math.max(1, film.duration || project.duration || 0)
  const part = range ?? { from: 0, to: duration }
  const segments = found?.segments ?? []
  const chosen = segments.filter(segment => kept[segment.id])
  const shown = stage === 'extracting' && chosen.length > 0 ? chosen : segments
  const view: SetupView = {
    project,
    local,
    t,
    picture,
    work,
    stage,
    film,
    duration,
    part,
    whole: isWhole(part, duration),
    choosePart(next) {
      setRange(next)
      keepPart(id, next)
    },
    found,
    elements: elementsOf(found),
    kept,
    segments,
    shown,
    current: shown.find(segment => segment.id === picked) ?? shown[0] ?? null,
    pick: segment => patchSetup(id, { picked: segment }),
    play: ({ from, to }) => film.playRange(from, to),
  }

  // Without it, a project with found effects would offer to look for them for a moment.
  if (read === undefined && !work) return null
  const isOnItsWay = picture && !FINDS_ELEMENTS
  return (
    <div data-ui-id="project-start" className="flex min-h-0 flex-1">
      <StageAndPanel
        stage={<SetupStage view={view} />}
        panel={isOnItsWay ? <OnItsWay title={t.tabs.pic} icon={ImageUp} /> : <SetupPanel view={view} />}
        footer={!isOnItsWay && <Actions view={view} chosen={chosen} again={again} />}
      />
    </div>
  )
}

export function stageOf(
  work: Work | null,
  again: 'select' | 'choose' | undefined,
  found: Found | null,
  picture: boolean,
): Stage {
  if (work?.kind === 'find') return 'finding'
  if (work?.kind === 'extract') return 'extracting'
  // Where nothing was found there is nothing to choose but another part.
  return again === 'select' || !found?.segments.length || picture ? 'select' : 'choose'
}

function useSetupFailure({ project, t }: SetupView): string | null {
  const failureText = useFailureText()
  const { failure } = useSetup(project.id)
  const localFailure = useLocalFailure(project)
  if (failure) {
    const { code, serverText } = failure
    const said = typeof serverText === 'string' ? serverText : null
    return failureWords(t, code) ?? failureText(code, said, t.statusFailed)
  }
  if (localFailure) return localFailure
  const { status, endReason, errorCode, error } = project
  if (endReason === 'lost') return t.failures.lost
  if (endReason === 'stopped' || (status !== 'failed' && endReason !== 'error')) return null
  return failureText(errorCode, error, t.statusFailed)
}

function Actions(props: { view: SetupView; chosen: FoundSegment[]; again: 'select' | 'choose' | undefined }) {
  const { view, chosen, again } = props
  const { project, local, t, picture, work, stage, film, part, whole, segments } = view
  const failure = useSetupFailure(view)
  const findAi = useChatAi('segments')
  const extractAi = useChatAi('extract')
  const balance = useBalance()
  const makesHere = useLocalMake() === true
  const stop = useStopWork(project)
  const isHowto = project.id === HOWTO
  const isSelecting = stage === 'select'
  const short = !isHowto && balance !== null && balance <= 0 && !(stage === 'choose' && makesHere)

  function start(step: () => Promise<void>) {
    film.pause()
    void step()
  }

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
            patchSetup(project.id, { failure: null })
            setAgain(project.id, null)
          }}
        >
          {t.seg.back}
        </Button>
      )}
      {short && !work && (
        <p data-ui-id="run-short" className="text-center text-muted-foreground">
          {t.short}
        </p>
      )}
    </PanelFooter>
  )
}

export const partText = ({ from, to }: Span) => `${clockTenths(from)} – ${clockTenths(to)}`
