// The player of the setup screen, with the timeline and the cards of what was found under it.

import { memo, type ReactNode, useMemo, useState } from 'react'
import type { ElementKind } from '../../../../../shared/effectFormat'
import type { Box, FoundSegment, Span } from '../../../../../shared/server/finder'
import { ExtractingArt } from '../../art/ExtractingArt'
import { SearchingArt } from '../../art/SearchingArt'
import { useChatMenu } from '../../gallery/chatMenu'
import { PICTURE_CHECKER } from '../../player/checker'
import type { FilmPane } from '../../player/FilmPane'
import { FilmPlayer } from '../../player/FilmPlayer'
import { BAR_ROOM, PANE_GAP, PANE_TITLE } from '../../player/filmLayout'
import { ryAddress } from '../../state/bridge'
import { mediaUrl, posterUrl, STRIP_FRAMES, scanUrl, stillsOf, stripUrl } from '../../state/projectMedia'
import type { ProjectLocal } from '../../state/projects'
import { CutElement, ElementThumb, elementUnder, originalPane } from '../pictures/elements'
import { cropTo } from '../stage/cropTo'
import { EffectTray } from '../stage/EffectTray'
import { KIND_DOT } from '../stage/kinds'
import { StillImage } from '../stage/StillImage'
import { Timeline, timelineLabels } from '../stage/Timeline'
import type { Found } from './setupSteps'
import { patchSetup } from './setupSteps'
import type { SetupView } from './useSetupView'

/**
 * Draws the left side of the setup screen: the player, the timeline of a video, and the tray of
 * found cards. `SetupStage` gets its panes from `videoPanes` or `picturePanes`, and their number
 * and titles decide the player's height. Picking a card goes to the view, which gives back the
 * current one; ticks are written to the setup state with `patchSetup`. The two exported helpers
 * choose stills: one for a card, the others for the art shown during a search. The numbers here
 * limit that art.
 */
const SCAN_STILLS = 36
/**
 * Only more stills than this replace the strip: 5 still show the strip, 6 show the scan.
 */
const FEW_STILLS = 5

/** As high as the panes need, and never so high that the cards are out of sight. */
function playerHeight(ratio: number, panes: FilmPane[]): string {
  const gaps = PANE_GAP * (panes.length - 1)
  // The panes stand side by side, so room for a title is added once, even if only one of them has
  // it.
  const extra = BAR_ROOM + (panes.some(({ title }) => title) ? PANE_TITLE : 0)
  return `clamp(200px, calc((100cqi - ${gaps}px) / ${panes.length * ratio} + ${extra}px), 58vh)`
}
/**
 * The player, the original pane and the search for the element under the pointer must agree on
 * this id. The class that hides the transport of a picture spells it out, so it has to change
 * along with it.
 */
const PLAYER = 'project-video'

export function SetupStage({ view }: { view: SetupView }) {
  const { project, local, t, picture, stage, film, duration, part, found, elements, kept, shown } = view
  const { id } = project
  const chatMenu = useChatMenu()
  // `local.size` only gives the first value. After that the ratio changes when the player or the
  // picture reports a size; 16:9 stands in until then.
  const [ratio, setRatio] = useState(local.size ? local.size.width / local.size.height : 16 / 9)
  const onSize = (width: number, height: number) => {
    // Some videos load without a picture that can be shown.
    if (width > 0 && height > 0) setRatio(width / height)
  }
  const chipOf = ({ id, title }: FoundSegment) => ({ kind: 'element' as const, id, label: title })
  const panes = picture ? picturePanes(view, onSize) : videoPanes(view)
  const { segments } = view
  // Progress draws this screen four times a second; the marks change only with a tick.
  const marks = useMemo(() => marksOf(segments, kept), [segments, kept])
  // Decides what the timeline is for: while searching it shows the range of the part, afterwards
  // the marks of what was found.
  const isSearching = stage === 'select' || stage === 'finding'

  // Picking a card of a video also plays its first span. A card that is not shown, or has no
  // spans, is picked without playing, and so is one of a picture.
  function pick(segmentId: string) {
    view.pick(segmentId)
    const [span] = shown.find(({ id }) => id === segmentId)?.spans ?? []
    if (span && !picture) view.play(span)
  }

  return (
    <>
      <div className="@container flex flex-col gap-3">
        {/* biome-ignore lint/a11y/noStaticElementInteractions: each card of the tray has the same menu */}
        <div
          className="shrink-0"
          style={{ height: playerHeight(ratio, panes) }}
          onContextMenu={event => {
            // Outlines to point at exist only for a picture at 'extracting', the one case in which
            // `picturePanes` hands elements to the original pane.
            if (!picture || stage !== 'extracting' || !elements) return
            // Only elements with a card count, so that one without a card cannot catch the click
            // in place of one that has it.
            const ids = new Set(shown.map(({ id }) => id))
            const inSight = elements.elements.filter(({ id }) => ids.has(id))
            const element = elementUnder(PLAYER, inSight, event.clientX, event.clientY)
            // The elements are only there for finding the place; the menu needs the segment with
            // its title. With nothing under the pointer no id matches, and no menu opens.
            const segment = shown.find(({ id }) => id === element?.id)
            if (segment) chatMenu.open(event, [chipOf(segment)])
          }}
        >
          <FilmPlayer
            clock={film}
            panes={panes}
            uiId={PLAYER}
            ratio={ratio}
            onSize={onSize}
            sound={!picture}
            progress={false}
            middle
            className={picture ? '[&_[data-ui-id=project-video-transport]]:hidden' : undefined}
          />
        </div>
        {!picture && (
          <Timeline
            projectId={id}
            here={local.here === true}
            duration={duration}
            film={film}
            range={isSearching ? part : null}
            onRange={view.choosePart}
            disabled={stage === 'finding'}
            part={found}
            marks={isSearching ? undefined : marks}
            labels={timelineLabels(t)}
          />
        )}
        {stage !== 'select' && (
          <EffectTray
            loading={stage === 'finding'}
            picked={view.current?.id ?? null}
            items={shown.map(segment => ({
              id: segment.id,
              title: segment.title,
              dot: KIND_DOT[segment.kind],
              picture: pictureOf(view, segment, ratio),
              ...(stage === 'choose' && { kept: kept[segment.id] === true }),
              ...(stage === 'extracting' && !picture && { p: 0 }),
            }))}
            onPick={pick}
            onKeep={(segment, on) => patchSetup(id, { kept: { ...kept, [segment]: on } })}
            onMenu={(event, segmentId) => {
              const segment = shown.find(({ id }) => id === segmentId)
              if (segment) chatMenu.open(event, [chipOf(segment)])
            }}
          />
        )}
      </div>
      {chatMenu.menu}
    </>
  )
}

/**
 * One mark for each span, so an effect that appears twice has two marks with the same id. A
 * segment without an entry in `kept` is as dim as one that is not ticked.
 */
const marksOf = (segments: FoundSegment[], kept: SetupView['kept']) =>
  segments.flatMap(({ id, kind, spans }) =>
    spans.map(({ from, to }) => ({ id, from, to, className: KIND_DOT[kind], dim: !kept[id] })),
  )

function videoPanes({
  project,
  local,
  t,
  work,
  stage,
  film,
  part,
  whole,
  duration,
  found,
  current,
}: SetupView) {
  // The video pane is there at every stage. With the video on another computer it has no layers,
  // only the poster and the text for an empty pane. The searching art lies over the film only
  // while it is paused, so playing uncovers the video.
  const { id } = project
  const panes: FilmPane[] = [
    {
      id: 'video',
      title: stage === 'extracting' ? t.fx.source : undefined,
      layers: local.here ? [mediaUrl(id)] : [],
      poster: posterUrl(id, local.bytes),
      empty: t.notHere,
      overlay: stage === 'finding' && !film.playing && work && (
        <SearchingArt sources={searchedStills(id, local, whole ? null : part, duration)} p={work.p} />
      ),
    },
  ]
  if (stage === 'extracting') {
    // Before a card is picked, or without `found`, the art simply gets no stills.
    const sources = found && current ? stillsOf(id, found, current.spans) : []
    // There from the start, so that the video stays in its place when the results take over.
    panes.push({
      id: 'effect',
      title: t.fx.effect,
      layers: [],
      checker: true,
      overlay: <ExtractingArt sources={sources} p={0} active />,
    })
  }
  return panes
}

/**
 * Makes the panes of a picture: the original alone at first, and from 'extracting' on the cut-out
 * element beside it. Size reports go through `onSize`, as those of the film do.
 */
function picturePanes(view: SetupView, onSize: (width: number, height: number) => void) {
  const { project, local, t, work, stage, elements, shown, current } = view
  const { id } = project
  const extracting = stage === 'extracting'
  // While extracting, the original outlines just the elements that have a card, and only then can
  // they be picked there.
  const ids = new Set(shown.map(segment => segment.id))
  const source = originalPane({
    uiId: PLAYER,
    projectId: id,
    here: local.here === true,
    empty: t.notHere,
    title: extracting ? t.fx.source : undefined,
    found: elements,
    shown: extracting ? (elements?.elements.filter(element => ids.has(element.id)) ?? []) : [],
    picked: current?.id ?? null,
    onPick: extracting ? view.pick : undefined,
    onSize,
  })
  // The art gets the picture itself as its source, as there is no scan to take stills from.
  if (stage === 'finding' && work)
    return [{ ...source, overlay: <SearchingArt sources={[mediaUrl(id)]} p={work.p} /> }]
  if (!extracting) return [source]
  // If the current card has no element, the second pane stays without an overlay, so the layout
  // does not jump.
  const element = elements?.elements.find(({ id }) => id === current?.id)
  const cut = elements && element && <CutElement projectId={id} found={elements} element={element} />
  return [source, { id: 'effect', title: t.fx.effect, layers: [], checker: PICTURE_CHECKER, overlay: cut }]
}

/**
 * A card shows the cut-out element if there is one, otherwise a still of the scan cropped around
 * the effect. The second way relies on `found` being set, as the segments come from it.
 */
function pictureOf(view: SetupView, segment: FoundSegment, ratio: number): ReactNode {
  const { project, found, elements } = view
  const { id, kind, spans, seen } = segment
  const element = elements?.elements.find(element => element.id === id)
  if (elements && element) return <ElementThumb projectId={project.id} found={elements} element={element} />
  const src = ryAddress(scanUrl(project.id, middleStill(found!, spans[0]), found!))
  return <Still src={src} kind={kind} box={seen?.box} ratio={ratio} />
}

/** The still of the scan that is nearest to the middle of the span. */
export function middleStill(found: Pick<Found, 'from' | 'every' | 'count'>, span?: Span): number {
  if (!span) return 0
  // Counts from the start of the scanned part, not of the video: with `from` 2 and a still every
  // 0.5 seconds, a span from 4 to 6 has its middle at 5 and gives still 6.
  const index = Math.round(((span.from + span.to) / 2 - found.from) / found.every)
  // Keeps the index within the scan if the middle lies outside it. With a count of 0 the result is
  // 0, not -1.
  return Math.max(0, Math.min(index, found.count - 1))
}

/**
 * Progress redraws the whole stage, and the memo spares each still as long as its props are the
 * same. The box is compared by reference, so a new object with equal numbers draws it again.
 */
const Still = memo(function Still(props: { src: string; kind: ElementKind; box?: Box; ratio: number }) {
  const { src, kind, box, ratio } = props
  return <StillImage src={src} style={cropTo(kind, box, ratio)} />
})

/** What the searching art shows: stills of the scan once there are some, until then the strip of the chosen part. */
export function searchedStills(
  id: string,
  { scan, bytes }: Pick<ProjectLocal, 'scan' | 'bytes'>,
  part: Span | null,
  duration: number,
): string[] {
  if (scan && scan.count > FEW_STILLS) {
    // Spreads the picks evenly over the scan: with 100 stills the 36 shown begin 0, 2, 5, 8. Up to
    // 36 stills, each one is shown once.
    const count = Math.min(SCAN_STILLS, scan.count)
    return Array.from({ length: count }, (_, index) =>
      scanUrl(id, Math.floor((index * scan.count) / count), scan),
    )
  }
  // Each frame of the strip stands for an equal stretch of the video. With 16 frames over 160
  // seconds, a part from 25 to 38 keeps frames 2 and 3. Both comparisons include the edge, so a
  // cell that only touches the part stays.
  const cell = duration / STRIP_FRAMES
  return Array.from({ length: STRIP_FRAMES }, (_, index) => index)
    .filter(index => !part || (index * cell <= part.to && (index + 1) * cell >= part.from))
    .map(index => stripUrl(id, bytes, index))
}
