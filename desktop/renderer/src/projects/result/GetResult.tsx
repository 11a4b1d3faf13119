// A video beside the effects that were found in it: first how they are made, then the effects themselves.
import { useCallback, useState } from 'react'
import type { Project } from '../../../../../shared/server/projects'
import { DoneBadge, JobDone } from '../../art/JobDone'
import { useJobDone } from '../../art/useJobDone'
import { OfferIdeas } from '../../chat/offers'
import { ProgressRow } from '../../components/progress'
import { useChatMenu } from '../../gallery/chatMenu'
import { folderOf } from '../../gallery/effectActions'
import { showPack } from '../../gallery/store'
import { isPicture, useProjectLocal } from '../../state/projects'
import type { Work } from '../../tasks/estimate'
import { useStrings } from '../../words/useStrings'
import { useStopWork } from '../list/stopWork'
import { PanelFooter, StageAndPanel } from '../stage/StageAndPanel'
import { cutPictureOf, effectRows } from './detailRows'
import { EffectPanel } from './EffectPanel'
import { MakeAll, todoOf } from './MakeButtons'
import { PictureResult } from './PictureResult'
import { styleChip } from './panelRows'
import { ResultStage, styleCards } from './ResultStage'
import { madeCount } from './resultPick'
import type { Makes } from './useMakes'
import { useResultScreen } from './useResultScreen'

/**
 * Shows a picture project in its own view and a video project as stage, panel and footer around
 * one shared screen state. useResultScreen supplies the result, the picked view and line, the
 * makes and the player handle; a pick in the panel goes back into that state, and a span played
 * there goes to the player through the handle. The size of the video travels the other way, from
 * the stage into the panel. The footer follows the work: progress while it runs, afterwards the
 * count and the button for what is left. Keying the video by project id gives each project fresh
 * state, so a canvas size is not carried over.
 */
export const GetResult = (props: { project: Project; work: Work | null }) =>
  isPicture(props.project) ? <PictureResult {...props} /> : <VideoResult key={props.project.id} {...props} />

/**
 * All hooks stand above the early return, because React needs the same hooks in the same order on
 * each render, whether or not the result is read yet.
 */
function VideoResult({ project, work }: { project: Project; work: Work | null }) {
  const { id } = project
  const local = useProjectLocal(id)
  const screen = useResultScreen(project)
  const { isRead, result, model, packs, makes, drawn, view, player, segmentOf, installedOf, openableOf } =
    screen
  const chatMenu = useChatMenu()
  const [canvas, setCanvas] = useState<{ width: number; height: number } | null>(null)
  // Keeps one identity across renders, so that a memoised component that receives it is not drawn
  // again on its account.
  const noteSize = useCallback((width: number, height: number) => setCanvas({ width, height }), [])

  const count = result.styles.length
  const madeStyles = madeCount(result, makes.tasks)
  // Three answers: null while the result is unread and nothing can be said, false while work runs
  // or styles are missing, true when all are made. With 3 styles, 2 made gives false and 3 made
  // gives true once work is null; a result with no styles never counts as finished.
  const finished = isRead ? !work && count > 0 && madeStyles === count : null
  const [doneShown, clearDone, cheer] = useJobDone(id, finished)

  // Below this point the result can be relied on for the cards and the panel.
  if (!isRead) return null

  const cards = styleCards(id, local.size ?? null, screen)
  // The first style, in the order of the result, whose effect can be opened. It stays undefined
  // when there is none, and the done notice then gets no open action.
  const firstMade = result.styles.map(style => openableOf(style.effect)).find(effect => effect !== null)
  const effect = installedOf(view?.style.effect)
  // Undefined both for a style without a linked effect and for a pack that the map does not hold.
  // The panel then gets no rows and no cut picture. A pack that is found proves that view and its
  // link exist, which is what the non-null assertions on the rows rely on.
  const pack = view?.linked ? packs.get(view.linked.effect.pack) : undefined
  // A view without a segment yields no ideas instead of failing on the destructuring.
  const { ideas } = segmentOf(view) ?? {}

  return (
    <div data-ui-id="get-result" data-cheer={cheer ? '' : undefined} className="relative flex min-h-0 flex-1">
      <div inert={doneShown} className="flex min-h-0 min-w-0 flex-1">
        <StageAndPanel
          stage={
            <ResultStage
              project={project}
              work={work}
              screen={screen}
              cards={cards}
              onSize={noteSize}
              onMenu={(event, view) => chatMenu.open(event, [styleChip(view)])}
            />
          }
          panel={
            <EffectPanel
              project={project}
              taskId={local.task ?? null}
              result={result}
              model={model}
              view={view}
              line={screen.line}
              onPick={screen.pickLine}
              canvas={canvas}
              rows={pack ? effectRows(pack.template, view!.linked!.cls, JSON.stringify(pack.cues)) : []}
              folder={effect && folderOf(effect)}
              cutPicture={pack ? cutPictureOf(pack.template) : null}
              spans={view ? screen.spansByStyle.get(view.style.id)! : []}
              onPlay={({ from, to }) => player.current?.range(from, to)}
              make={view && makes.of(view)}
              reading={view !== null && !view.linked && screen.isReading(view.style.effect)}
              openable={openableOf(view?.style.effect)}
              drawn={drawn}
            />
          }
          footer={
            work ? (
              <MakingFooter project={project} work={work} makes={makes} made={madeStyles} count={count} />
            ) : (
              count > 0 && (
                <PanelFooter uiId="done">
                  <DoneBadge made={madeStyles} count={count} />
                  <MakeAll project={project} items={todoOf(screen)} />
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
                  // The notice is dismissed as well, since doneShown also keeps the stage and
                  // panel behind it inert.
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

/**
 * Stands in for the done footer for as long as there is work.
 */
function MakingFooter(props: { project: Project; work: Work; makes: Makes; made: number; count: number }) {
  const { project, work, makes, made, count } = props
  const { kitchen } = useStrings()
  const stop = useStopWork(project)
  // Counts running makes only, so queued ones don't add to it. With 4 styles, 1 made and 2
  // running, the label is built from 2, 1 and 4. With several styles and none running it says
  // queued; a single style gets the baking label even at 0.
  const running = [...makes.tasks.values()].filter(({ state }) => state === 'running').length
  return (
    <PanelFooter uiId="seg-action">
      <ProgressRow
        label={count > 1 && running === 0 ? kitchen.queued : kitchen.baking(running, made, count)}
        p={work.p}
        onStop={stop}
      />
    </PanelFooter>
  )
}
