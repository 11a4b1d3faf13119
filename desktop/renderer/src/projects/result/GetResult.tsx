// A video beside the effects that were found in it: first how they are made, then the effects themselves.
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { plainText } from '../../../../../kits/chat-view/plainText'
import type { EffectView } from '../../../../bridge/effects'
import type { ExportTask } from '../../../../bridge/exports'
import type { Box } from '../../../../bridge/found'
import type { Project } from '../../../../bridge/projects'
import type { ResultLine } from '../../../../bridge/videoResult'
import { ExtractingArt } from '../../art/ExtractingArt'
import { DoneBadge, JobDone } from '../../art/JobDone'
import { useJobDone } from '../../art/useJobDone'
import { OfferIdeas } from '../../chat/offers'
import { useChatMenu } from '../../gallery/chatMenu'
import { folderOf } from '../../gallery/effectActions'
import { showPack } from '../../gallery/store'
import { frameUrl, isPicture, stillsOf } from '../../state/projectMarks'
import { useProjectLocal } from '../../state/projects'
import type { Work } from '../../tasks/estimate'
import { taskShare } from '../../tasks/estimate'
import { isActive } from '../../tasks/exports'
import { ProgressRow } from '../../tasks/progress'
import { useStrings } from '../../words/useStrings'
import { useStopWork } from '../list/stopWork'
import { PictureResult } from '../pictures/elements'
import { readFound, useSetup } from '../setup/setup'
import { EffectTray, type TrayItem } from '../stage/EffectTray'
import { PanelFooter, StageAndPanel } from '../stage/StageAndPanel'
import { ComparePlayer, type PlayerHandle } from './ComparePlayer'
import { cutPictureOf, effectRows } from './detailRows'
import { drawingOf, ownDrawings } from './drawings'
import { EffectPanel } from './EffectPanel'
import { useExtraction } from './extraction'
import { MakeAll, type MakeTodo } from './MakeButtons'
import { styleChip } from './panelRows'
import { type StyleView, stillTime } from './resultModel'
import { currentOf, madeCount, type Picked, styleSpans } from './resultPick'
import { StylePicture } from './StylePicture'
import { useMakes } from './useMakes'
import { useResult, useResultModel } from './useResultModel'

const MOST_STILLS = 8

export const GetResult = (props: { project: Project; work: Work | null }) =>
  isPicture(props.project) ? <PictureResult {...props} /> : <VideoResult key={props.project.id} {...props} />

function VideoResult({ project, work }: { project: Project; work: Work | null }) {
  const { id, updatedAt } = project
  const t = useStrings()
  const local = useProjectLocal(id)
  const read = useResult(project)
  const { result, model, packs, failures, isReading, installedOf } = useResultModel(project, read)
  const { found = null } = useSetup(id)
  const { made } = useExtraction(id)
  const makes = useMakes(id)
  const stop = useStopWork(project)
  const chatMenu = useChatMenu()
  const player = useRef<PlayerHandle>(null)
  const [picked, setPicked] = useState<Picked | null>(null)
  /** Makes each pick of a style show its sample anew. */
  const [picks, setPicks] = useState(0)
  const [canvas, setCanvas] = useState<{ width: number; height: number } | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: it is read again with every change of the project
  useEffect(() => void readFound(id), [id, updatedAt])

  const drawn = made !== null
  const count = result.styles.length
  const madeStyles = madeCount(result, makes.tasks)
  const [doneShown, clearDone, cheer] = useJobDone(id, read && !work && count > 0 && madeStyles === count)

  const current = currentOf(
    result,
    model,
    picked,
    ({ style }) => makes.tasks.get(style.id)?.state === 'running',
  )
  const { view, line } = current

  const segments = found?.segments ?? []
  const segmentOf = (view: StyleView | null) => segments.find(({ title }) => title === view?.style.title)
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
  const noteSize = useCallback((width: number, height: number) => setCanvas({ width, height }), [])

  if (!read) return null

  function pickStyle(styleId: string) {
    const picked = model.styles.find(({ style }) => style.id === styleId)
    if (!picked) return
    const [line] = picked.lines
    if (line) return pickLine(line)
    setPicked({ kind: 'style', id: styleId })
    setPicks(count => count + 1)
    if (picked.style.frame !== null) player.current?.play(stillTime(result.times, picked.style.frame))
  }

  function extracting() {
    const way = view && !view.linked && !drawn ? onItsWay(view, makes, work) : null
    if (!view || !way) return null
    const sources =
      found && segmentOf(view)
        ? stillsOf(id, found, spansByStyle.get(view.style.id)!, MOST_STILLS)
        : view.style.frames.slice(0, MOST_STILLS).map(index => frameUrl(id, index, result.times))
    return <ExtractingArt sources={sources} {...way} />
  }

  const cards = model.styles.map(view => ({
    id: view.style.id,
    title: plainText(view.style.title),
    dot: view.dot,
    picture: (
      <StylePicture
        projectId={id}
        view={view}
        times={result.times}
        made={made}
        drawn={drawn}
        box={boxOf(installedOf(view.style.effect), view.linked?.cls) ?? segmentOf(view)?.seen?.box}
        ratio={local.size ? local.size.width / local.size.height : null}
      />
    ),
    ...makingOf(makes.of(view).task),
  }))
  const todo = model.styles.flatMap((view): MakeTodo[] => {
    const { style, linked } = view
    const { task, inChat } = makes.of(view)
    if (linked || inChat || (task && isActive(task)) || makes.tasks.get(style.id)?.state === 'done') return []
    return [{ styleId: style.id, title: style.title, task: task?.id ?? null }]
  })
  const openable = (view: StyleView | null | undefined) => {
    const effect = installedOf(view?.style.effect)
    return effect && !effect.unsaved ? effect.id : null
  }
  const firstMade = model.styles.map(openable).find(effect => effect !== null)
  const effect = installedOf(view?.style.effect)
  const pack = view?.linked ? packs.get(view.linked.effect.pack) : undefined
  const running = [...makes.tasks.values()].filter(({ state }) => state === 'running').length
  const { ideas } = segmentOf(view) ?? {}

  return (
    <div data-ui-id="get-result" data-cheer={cheer ? '' : undefined} className="relative flex min-h-0 flex-1">
      <div inert={doneShown} className="flex min-h-0 min-w-0 flex-1">
        <StageAndPanel
          stage={
            <div className="flex flex-col gap-3">
              <ComparePlayer
                ref={player}
                projectId={id}
                here={local.here === true}
                size={local.size ?? null}
                duration={project.duration ?? 0}
                lines={result.lines}
                marks={marks}
                part={found}
                model={model}
                selected={line}
                made={made}
                drawingOf={drawingOfLine}
                solo={sample}
                own={own}
                drawn={drawn}
                onSize={noteSize}
                extracting={extracting()}
              />
              <EffectTray
                loading={false}
                items={cards}
                picked={view?.style.id ?? null}
                onPick={pickStyle}
                onMenu={(event, styleId) => {
                  const view = model.styles.find(({ style }) => style.id === styleId)
                  if (view) chatMenu.open(event, [styleChip(view)])
                }}
              />
            </div>
          }
          panel={
            <EffectPanel
              project={project}
              taskId={local.task ?? null}
              result={result}
              model={model}
              view={view}
              line={line}
              onPick={pickLine}
              canvas={canvas}
              rows={pack ? effectRows(pack.template, view!.linked!.cls, JSON.stringify(pack.cues)) : []}
              folder={effect && folderOf(effect)}
              cutPicture={pack ? cutPictureOf(pack.template) : null}
              spans={view ? spansByStyle.get(view.style.id)! : []}
              onPlay={({ from, to }) => player.current?.range(from, to)}
              make={view && makes.of(view)}
              reading={view !== null && !view.linked && isReading(view.style.effect)}
              openable={openable(view)}
              drawn={drawn}
            />
          }
          footer={
            work ? (
              <PanelFooter uiId="seg-action">
                <ProgressRow
                  label={
                    count > 1 && running === 0
                      ? t.kitchen.queued
                      : t.kitchen.baking(running, madeStyles, count)
                  }
                  p={work.p}
                  onStop={stop}
                />
              </PanelFooter>
            ) : (
              count > 0 && (
                <PanelFooter uiId="done">
                  <DoneBadge made={madeStyles} count={count} />
                  <MakeAll project={project} items={todo} />
                </PanelFooter>
              )
            )
          }
        />
      </div>
      {doneShown && (
        <JobDone
          count={count}
          cards={cards}
          onClose={clearDone}
          onOpen={
            firstMade
              ? () => {
                  clearDone()
                  showPack(firstMade)
                }
              : undefined
          }
        />
      )}
      {chatMenu.menu}
      {!work && ideas && ideas.length > 0 && <OfferIdeas project={id} ideas={ideas} />}
    </div>
  )
}

/** Where the effect lies on its canvas, from the still that was drawn of it. */
const boxOf = (effect: EffectView | null, cls: string | undefined): Box | undefined =>
  effect?.stills.find(still => still.cls === cls)?.box

function makingOf(task: ExportTask | null): Pick<TrayItem, 'p' | 'unmade'> {
  if (!task) return {}
  if (isActive(task)) return { p: taskShare(task) }
  return { unmade: task.state === 'failed' ? 'failed' : 'stopped' }
}

/** How far the effect is that the member waits for; null when nothing makes it. */
function onItsWay(view: StyleView, makes: ReturnType<typeof useMakes>, work: Work | null) {
  const { task, inChat } = makes.of(view)
  if (task && isActive(task)) return { p: taskShare(task), active: task.state === 'running' }
  if (inChat) return { p: 0.5, active: true }
  return work && !task ? { p: 0, active: true } : null
}
