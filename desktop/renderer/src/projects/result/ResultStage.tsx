// The players of a result with the cards of its styles under them.
import type { MouseEvent } from 'react'
import { plainText } from '../../../../../kits/chat-view/plainText'
import type { Box } from '../../../../../shared/server/finder'
import type { Project } from '../../../../../shared/server/projects'
import type { EffectView } from '../../../../bridge/effects'
import type { ExportTask } from '../../../../bridge/exports'
import { ExtractingArt } from '../../art/ExtractingArt'
import { frameUrl, stillsOf } from '../../state/projectMedia'
import { useProjectLocal } from '../../state/projects'
import type { Work } from '../../tasks/estimate'
import { taskShare } from '../../tasks/estimate'
import { isActive } from '../../tasks/exports'
import { EffectTray, type TrayItem } from '../stage/EffectTray'
import { ComparePlayer } from './ComparePlayer'
import type { StyleView } from './resultModel'
import { StylePicture } from './StylePicture'
import type { useMakes } from './useMakes'
import type { ResultScreen } from './useResultScreen'

/**
 * Upper limit for the stills shown while an effect is being made. It holds for both sources in
 * `extractingArt`: the spans of a segment and the frames of the style.
 */
const MOST_STILLS = 8

type Size = { width: number; height: number }

export function ResultStage(props: {
  project: Project
  work: Work | null
  screen: ResultScreen
  cards: TrayItem[]
  onSize: (width: number, height: number) => void
  onMenu: (event: MouseEvent, view: StyleView) => void
}) {
  // The stage keeps no state of its own. Player and tray both read from `screen`, so a pick in the
  // tray goes through `pickStyle` and comes back to both as new props.
  const { project, work, screen, cards, onSize, onMenu } = props
  const { result, model, found, made, drawn, view } = screen
  const local = useProjectLocal(project.id)
  return (
    <div className="flex flex-col gap-3">
      <ComparePlayer
        ref={screen.player}
        projectId={project.id}
        here={local.here === true}
        size={local.size ?? null}
        duration={project.duration ?? 0}
        lines={result.lines}
        marks={screen.marks}
        part={found}
        model={model}
        selected={screen.line}
        isPicked={screen.isPicked}
        made={made}
        drawingOf={screen.drawingOfLine}
        solo={screen.sample}
        own={screen.own}
        drawn={drawn}
        onSize={onSize}
        extracting={extractingArt(project.id, work, screen)}
      />
      <EffectTray
        loading={false}
        items={cards}
        picked={view?.style.id ?? null}
        onPick={screen.pickStyle}
        onMenu={(event, styleId) => {
          // The tray knows only ids, while the caller's menu wants the view, so it is looked up
          // here. This `view` is the card under the pointer and hides the outer one, which is the
          // current style.
          const view = model.styles.find(({ style }) => style.id === styleId)
          if (view) onMenu(event, view)
        }}
      />
    </div>
  )
}

/** While the current effect is being made: what it is made of. */
function extractingArt(projectId: string, work: Work | null, screen: ResultScreen) {
  const { result, found, drawn, makes, view, segmentOf, spansByStyle } = screen
  // Nothing counts as on its way once the style has a linked effect or looks are drawn, because
  // there is then something to play. Null leaves the player without this art.
  const way = view && !view.linked && !drawn ? onItsWay(view, makes, work) : null
  if (!view || !way) return null
  // With a found segment the stills come from the spans of the style; otherwise the first frames
  // of the style itself are used. The `!` relies on `spansByStyle` having an entry for each style
  // that has a segment.
  const sources =
    found && segmentOf(view)
      ? stillsOf(projectId, found, spansByStyle.get(view.style.id)!, MOST_STILLS)
      : view.style.frames.slice(0, MOST_STILLS).map(index => frameUrl(projectId, index, result.times))
  return <ExtractingArt sources={sources} {...way} />
}

/** A card for each style. */
export function styleCards(projectId: string, size: Size | null, screen: ResultScreen): TrayItem[] {
  // The box for each card comes from the installed effect's own still if it has one for the linked
  // class, else from where the segment was seen. Both may be missing, and StylePicture then falls
  // back to the height in the look.
  const { result, model, made, drawn, makes, installedOf, segmentOf } = screen
  return model.styles.map(view => ({
    id: view.style.id,
    title: plainText(view.style.title),
    dot: view.dot,
    picture: (
      <StylePicture
        projectId={projectId}
        view={view}
        times={result.times}
        made={made}
        drawn={drawn}
        box={boxOf(installedOf(view.style.effect), view.linked?.cls) ?? segmentOf(view)?.seen?.box}
        ratio={size ? size.width / size.height : null}
      />
    ),
    ...makingOf(makes.of(view).task),
  }))
}

/** Where the effect lies on its canvas, from the still that was drawn of it. */
const boxOf = (effect: EffectView | null, cls: string | undefined): Box | undefined =>
  effect?.stills.find(still => still.cls === cls)?.box

/**
 * Made to be spread into a card: no task adds nothing, an active one adds its share `p`, and an
 * ended one adds `unmade`. Every ended state other than 'failed' is given as 'stopped'.
 */
export function makingOf(task: ExportTask | null): Pick<TrayItem, 'p' | 'unmade'> {
  if (!task) return {}
  if (isActive(task)) return { p: taskShare(task) }
  return { unmade: task.state === 'failed' ? 'failed' : 'stopped' }
}

/** How far the effect is that the member waits for; null when nothing makes it. */
function onItsWay(view: StyleView, makes: ReturnType<typeof useMakes>, work: Work | null) {
  // An active task comes first because it alone has a measured share; it may be active without
  // running yet, which `active` tells apart. A making in the chat reports no share, so it stands
  // at a fixed 0.5.
  const { task, inChat } = makes.of(view)
  if (task && isActive(task)) return { p: taskShare(task), active: task.state === 'running' }
  if (inChat) return { p: 0.5, active: true }
  // Work that runs before the style has a task shows as 0. A task that has ended gives null even
  // while work goes on, so a failed or stopped style does not look as if it were still being made.
  return work && !task ? { p: 0, active: true } : null
}
