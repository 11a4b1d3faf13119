// Where the member stands between a video and its effects: all that the parts of the setup screen draw.
import { useEffect, useState } from 'react'
import type { FoundSegment, Span } from '../../../../../shared/server/finder'
import type { Project } from '../../../../../shared/server/projects'
import type { FoundElements } from '../../../../bridge/found'
import { clockTenths } from '../../lib/times'
import { type FilmClock, useFilmClock, useFilmClockState } from '../../player/clock'
import { keepPart, readPart } from '../../state/projectMarks'
import { isPicture, type ProjectLocal, useProjectLocal, useProjects } from '../../state/projects'
import type { Work } from '../../tasks/estimate'
import type { Strings } from '../../words/tables'
import { useProjectStrings } from '../list/runFailure'
import { elementsOf } from '../pictures/pictureElements'
import { lastTime } from '../stage/lastTime'
import { isWhole } from '../stage/timeRange'
import { type Found, patchSetup, readFound, type Setup, useSetup } from './setupSteps'

export type Stage = 'select' | 'finding' | 'choose' | 'extracting'

export type SetupView = {
  project: Project
  local: ProjectLocal
  /** The words of the project's own kind. */
  t: Strings
  picture: boolean
  work: Work | null
  stage: Stage
  /** The screen stands over a finished project again. */
  again: 'select' | 'choose' | undefined
  film: FilmClock
  duration: number
  /** The part to look at. */
  part: Span
  whole: boolean
  choosePart: (part: Span | null) => void
  /** Whether it is known what the first step found. */
  isRead: boolean
  found: Found | null
  elements: FoundElements | null
  kept: Setup['kept']
  segments: FoundSegment[]
  /** Those that the member keeps. */
  chosen: FoundSegment[]
  /** The segments that have cards. */
  shown: FoundSegment[]
  current: FoundSegment | null
  pick: (id: string) => void
  play: (span: Span) => void
}

export function useSetupView(project: Project, work: Work | null): SetupView {
  const { id } = project
  const t = useProjectStrings(project)
  const picture = isPicture(project)
  const local = useProjectLocal(id)
  const again = useProjects(state => state.again[id])
  const { found: read, kept, picked } = useSetup(id)
  const found = read ?? null
  const [range, setRange] = useState<Span | null>(() => readPart(id) ?? null)
  const film = useFilmClockState(useFilmClock(30))

  const isIdle = local.step === undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: a step that a page before this one began ends unheard
  useEffect(() => {
    let live = true
    void readFound(id).then(saved => {
      // Shown, but not kept: the member has not chosen it.
      if (live && saved && readPart(id) === undefined) setRange({ from: saved.from, to: saved.to })
    })
    return () => {
      live = false
    }
  }, [id, isIdle])

  useEffect(() => {
    const seconds = lastTime.get(id)
    if (seconds) film.seek(seconds)
    return film.onTime(now => lastTime.set(id, now))
  }, [id, film])

  const stage = stageOf(work, again, found, picture)
  const duration = film.duration || project.duration || 1
  const part = range ?? { from: 0, to: duration }
  const segments = found?.segments ?? []
  const chosen = segments.filter(segment => kept[segment.id])
  const shown = stage === 'extracting' && chosen.length > 0 ? chosen : segments
  return {
    project,
    local,
    t,
    picture,
    work,
    stage,
    again,
    film,
    duration,
    part,
    whole: isWhole(part, duration),
    choosePart(next) {
      setRange(next)
      keepPart(id, next)
    },
    isRead: read !== undefined,
    found,
    elements: elementsOf(found),
    kept,
    segments,
    chosen,
    shown,
    current: shown.find(segment => segment.id === picked) ?? shown[0] ?? null,
    pick: segment => patchSetup(id, { picked: segment }),
    play: ({ from, to }) => film.playRange(from, to),
  }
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

export const partText = ({ from, to }: Span) => `${clockTenths(from)} – ${clockTenths(to)}`
