// What the screen of a video's result shows, and what its member picks there. ResultStage and EffectPanel draw it.
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { ResultLine } from '../../../../../shared/server/finder'
import type { Project } from '../../../../../shared/server/projects'
import { readFound, useSetup } from '../setup/setupSteps'
import type { PlayerHandle } from './ComparePlayer'
import { drawingOf, ownDrawings } from './drawings'
import { useExtraction } from './extraction'
import { type StyleView, stillTime } from './resultModel'
import { currentOf, type Picked, styleSpans } from './resultPick'
import { useMakes } from './useMakes'
import { useResult, useResultModel } from './useResultModel'

export type ResultScreen = ReturnType<typeof useResultScreen>

export function useResultScreen(project: Project) {
  const { id, updatedAt } = project
  const read = useResult(project)
  const { result, model, packs, failures, isReading, installedOf, openableOf } = useResultModel(project, read)
  const { found = null } = useSetup(id)
  const { made } = useExtraction(id)
  const makes = useMakes(id)
  const player = useRef<PlayerHandle>(null)
  const [picked, setPicked] = useState<Picked | null>(null)
  /** Makes each pick of a style show its sample anew. */
  const [picks, setPicks] = useState(0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: it is read again with every change of the project
  useEffect(() => void readFound(id), [id, updatedAt])

  const drawn = made !== null
  const current = currentOf(
    result,
    model,
    picked,
    ({ style }) => makes.tasks.get(style.id)?.state === 'running',
  )
  const { view, line } = current

  const segmentOf = (view: StyleView | null) =>
    found?.segments.find(({ title }) => title === view?.style.title)
  const spansByStyle = useMemo(
    () => new Map(model.styles.map(view => [view.style.id, styleSpans(view, found?.segments ?? [], drawn)])),
    [model, found, drawn],
  )
  const currentId = view?.style.id
  const marks = useMemo(
    () =>
      model.styles.flatMap(({ style, dot }) =>
        spansByStyle.get(style.id)!.map(({ from, to }) => ({
          id: style.id,
          from,
          to,
          className: dot,
          dim: currentId !== undefined && currentId !== style.id,
        })),
      ),
    [model, spansByStyle, currentId],
  )
  const own = useMemo(() => ownDrawings(model, packs), [model, packs])
  const drawingOfLine = useMemo(
    () => (line: ResultLine) => drawingOf(model.byLine.get(line.id), line, packs, failures),
    [model, packs, failures],
  )
  const sample = useMemo(() => {
    const drawing = current.isLone ? drawingOf(view, null, packs, failures, picks) : null
    return typeof drawing === 'object' ? drawing : null
  }, [current.isLone, view, packs, failures, picks])

  // Work under way draws the screen several times a second; the player and long lists of lines need not follow.
  const pickLine = useCallback(
    (line: ResultLine) => {
      setPicked({ kind: 'line', id: line.id, style: model.byLine.get(line.id)?.style.id ?? null })
      player.current?.jump(line)
    },
    [model],
  )

  function pickStyle(styleId: string) {
    const picked = model.styles.find(({ style }) => style.id === styleId)
    if (!picked) return
    const [line] = picked.lines
    if (line) return pickLine(line)
    setPicked({ kind: 'style', id: styleId })
    setPicks(count => count + 1)
    if (picked.style.frame !== null) player.current?.play(stillTime(result.times, picked.style.frame))
  }

  return {
    isRead: read !== null,
    result,
    model,
    packs,
    found,
    made,
    /** Whether looks are drawn. */
    drawn,
    makes,
    /** The current style, and its current line. */
    view,
    line,
    /** The member chose them. */
    isPicked: picked !== null,
    /** Where each style shows in the video. */
    spansByStyle,
    marks,
    own,
    sample,
    drawingOfLine,
    player,
    pickLine,
    pickStyle,
    segmentOf,
    isReading,
    installedOf,
    openableOf,
  }
}
