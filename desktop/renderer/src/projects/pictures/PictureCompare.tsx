// The picture beside its elements, each cut out where it stood or as its effect now shows it.
import { type MouseEvent, type ReactNode, useEffect, useState } from 'react'
import type { FoundElements, PictureElement } from '../../../../bridge/found'
import { PICTURE_CHECKER } from '../../player/checker'
import { useFilmClock, useFilmClockState } from '../../player/clock'
import { EffectOverlay, type LiveEffect } from '../../player/EffectOverlay'
import { FilmPlayer } from '../../player/FilmPlayer'
import { forPicture, useStrings } from '../../words/useStrings'
import { CutElement, elementUnder, originalPane } from './elements'

const ELEMENT_SECONDS = 3
const PLAYER = 'get'

export type ElementLayer = {
  element: PictureElement
  /** The effect that the member changed. */
  drawing: (LiveEffect & { key: string; ratio: number }) | null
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
        tallest="calc(58vh - 38px)"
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
                    <div key={drawing.key} className="absolute inset-0">
                      <EffectOverlay
                        pack={drawing.pack}
                        version={drawing.version}
                        cue={drawing.cue}
                        ratio={drawing.ratio}
                        clock={clock}
                        uiId="get-library-effect"
                      />
                    </div>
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
