// The picture beside its elements, each cut out where it stood or as its effect now shows it.
import { type MouseEvent, type ReactNode, useEffect, useState } from 'react'
import { cn } from '../../../../../kits/cn'
import type { PictureElement } from '../../../../../shared/server/finder'
import type { FoundElements } from '../../../../bridge/found'
import { PICTURE_CHECKER } from '../../player/checker'
import { type FilmClock, useFilmClock, useFilmClockState } from '../../player/clock'
import { EffectOverlay, type LiveEffect } from '../../player/EffectOverlay'
import { FilmPlayer } from '../../player/FilmPlayer'
import { forPicture, useStrings } from '../../words/useStrings'
import { TALLEST_PANE } from '../stage/StageAndPanel'
import { CutElement, elementUnder, originalPane } from './elements'

const ELEMENT_SECONDS = 3
const PLAYER = 'get'

export type ElementLayer = {
  element: PictureElement
  /** The effect, once the member has changed it or may do so at any moment. */
  drawing: (LiveEffect & { key: string; ratio: number; isChanged: boolean }) | null
}

export function PictureCompare(props: {
  projectId: string
  /** The picture is on this computer. */
  here: boolean
  size: { width: number; height: number } | null
  found: FoundElements | null
  /** The elements that can be picked. */
  shown: PictureElement[]
  picked: string | null
  onPick: (element: string) => void
  onSize: (width: number, height: number) => void
  /** Back to front. */
  layers: ElementLayer[]
  /** At the end of the elements' title. */
  action?: ReactNode
  onMenu: (event: MouseEvent, element: string) => void
}) {
  const { projectId, here, size, found, shown, picked, onPick, onSize, layers, action, onMenu } = props
  const t = forPicture(useStrings())
  const clock = useFilmClockState(useFilmClock(30))
  const [ratio, setRatio] = useState(size ? size.width / size.height : 1)
  const seconds = Math.max(
    ELEMENT_SECONDS,
    ...layers.map(({ drawing }) => (drawing ? drawing.cue.end - drawing.cue.start : 0)),
  )
  useEffect(() => {
    clock.repeat = true
    clock.setDuration(seconds)
  }, [clock, seconds])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: each card under the player has the same menu
    <div
      className="contents"
      onContextMenu={event => {
        const element = elementUnder(PLAYER, shown, event.clientX, event.clientY)
        if (element) onMenu(event, element.id)
      }}
    >
      <FilmPlayer
        clock={clock}
        uiId={PLAYER}
        ratio={ratio}
        fit="width"
        tallest={TALLEST_PANE}
        middle
        sound={false}
        progress={false}
        className={layers.length === 0 ? '[&_[data-ui-id=get-transport]]:hidden' : undefined}
        panes={[
          originalPane({
            uiId: PLAYER,
            projectId,
            here,
            empty: t.notHere,
            title: t.fx.source,
            found,
            shown,
            picked,
            bare: true,
            onPick,
            onSize(width, height) {
              setRatio(width / height)
              onSize(width, height)
            },
          }),
          {
            id: 'effect',
            title: t.fx.effect,
            layers: [],
            checker: PICTURE_CHECKER,
            drawn: layers.length > 0,
            action,
            overlay: found && (
              <>
                {layers.map(({ element, drawing }) =>
                  drawing ? (
                    <ChangedElement key={drawing.key} drawing={drawing} clock={clock}>
                      <CutElement projectId={projectId} found={found} element={element} />
                    </ChangedElement>
                  ) : (
                    <CutElement key={element.id} projectId={projectId} found={found} element={element} />
                  ),
                )}
              </>
            ),
          },
        ]}
      />
    </div>
  )
}

/**
 * The cut-out stays until the effect has changed and its page has drawn. Until then both look the same, and the effect
 * lies there already: one that was hidden would take its time to come to light.
 */
function ChangedElement(props: {
  drawing: NonNullable<ElementLayer['drawing']>
  clock: FilmClock
  children: ReactNode
}) {
  const { drawing, clock, children } = props
  const { pack, version, cue, ratio, isChanged } = drawing
  const [isDrawn, setDrawn] = useState(false)

  return (
    <>
      {!(isChanged && isDrawn) && children}
      <div className={cn('absolute inset-0', !isDrawn && 'opacity-0')}>
        <EffectOverlay
          pack={pack}
          version={version}
          cue={cue}
          ratio={ratio}
          clock={clock}
          uiId="get-library-effect"
          onDrawn={() => setDrawn(true)}
        />
      </div>
    </>
  )
}
