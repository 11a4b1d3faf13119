// The large player of an effect's page, and how it stands beside the details.
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react'
import { cn } from '../../../../kits/cn'
import { ryAddress } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import { type FilmClock, useFilmClock, useFilmClockState } from './clock'
import { EffectOverlay, type LiveEffect } from './EffectOverlay'
import type { FilmPane } from './FilmPane'
import { FilmPlayer } from './FilmPlayer'
import { tap } from './picks'

/** True inside the gallery's narrow column, where player and details share one scrolling page. */
export const EffectLayoutStacked = createContext(false)

/**
 * How a player stands in the layout. In the narrow column a tall effect would push everything else out of sight, and
 * who types a text wants to see it change.
 */
const playerFit = (stacked: boolean) =>
  stacked ? ({ fit: 'width', tallest: 'max(240px, 52cqh)' } as const) : ({ fit: 'box' } as const)

const SHORTEST_SECONDS = 0.1
export const cueSeconds = ({ start, end }: { start: number; end: number }) =>
  Math.max(SHORTEST_SECONDS, end - start)

/** Loops, without sound, a clip or the effect itself; or shows a still picture. */
export function EffectPlayer(props: {
  clip?: string | null
  live?: LiveEffect | null
  /** It also stands in for the live effect until that has drawn. */
  still?: string | null
  ratio: number
}) {
  const { clip, live, still, ratio } = props
  const clock = useFilmClockState(useFilmClock(30))
  const [drawn, setDrawn] = useState(false)
  const waits = Boolean(live && still && !drawn)
  const length = live && cueSeconds(live.cue)
  const cueId = live?.cue.id

  // biome-ignore lint/correctness/useExhaustiveDependencies: only when it first shows
  useEffect(() => {
    clock.repeat = true
    if (clip || (live && !waits)) clock.play()
  }, [clock])
  useEffect(() => {
    if (length) clock.setDuration(length)
  }, [clock, length])
  useEffect(() => {
    if (cueId !== undefined && clock.time > 0) clock.seek(0)
  }, [clock, cueId])

  const picture = !clip && still && (
    <img
      src={ryAddress(still)}
      alt=""
      draggable={false}
      className="absolute inset-0 size-full object-contain"
    />
  )
  const overlay = live ? (
    <>
      {waits && picture}
      <EffectOverlay
        {...live}
        ratio={ratio}
        clock={clock}
        uiId="gallery-live-player"
        pick
        hidden={waits}
        onDrawn={() => {
          setDrawn(true)
          if (waits && clock.stopped) clock.play() // unless the member has used the player meanwhile
        }}
      />
    </>
  ) : (
    picture
  )
  // The still shows another moment than the one that a click would look at.
  const onTap = waits ? () => {} : tap
  return (
    <EffectFilm
      clock={clock}
      ratio={ratio}
      pane={{ layers: clip ? [clip] : [], drawn: Boolean(live), overlay, ...(live && { onTap }) }}
    />
  )
}

/** An effect on the checkers of a transparent picture, in the size that the layout leaves it. */
export function EffectFilm(props: {
  clock: FilmClock
  ratio: number
  pane: Pick<FilmPane, 'layers' | 'drawn' | 'overlay' | 'onTap'>
}) {
  const { gallery } = useStrings()
  const stacked = useContext(EffectLayoutStacked)
  return (
    <FilmPlayer
      clock={props.clock}
      uiId="gallery-effect"
      ratio={props.ratio}
      {...playerFit(stacked)}
      sound={false}
      panes={[{ id: 'effect', checker: true, empty: gallery.noPreview, ...props.pane }]}
    />
  )
}

export function EffectLayout({ stage, children }: { stage: ReactNode; children: ReactNode }) {
  const stacked = useContext(EffectLayoutStacked)
  if (stacked) {
    return (
      <div
        data-ui-id="gallery-effect-page"
        className="min-h-0 flex-1 overflow-y-auto"
        style={{ containerType: 'size' }}
      >
        <div data-layout="preview" className="px-4 pt-4 pb-3">
          {stage}
        </div>
        <div data-layout="details" data-ui-id="gallery-details" className="border-t p-4">
          {children}
        </div>
      </div>
    )
  }
  return (
    <div data-ui-id="gallery-effect-page" className="@container min-h-0 flex-1">
      <div className="flex h-full @min-[520px]:flex-row flex-col">
        <div
          data-layout="preview"
          className={cn(
            'relative h-[55%] min-w-0 shrink-0 p-4',
            '@min-[520px]:h-auto @min-[520px]:flex-1 @min-[520px]:shrink',
          )}
        >
          {stage}
        </div>
        <div
          data-layout="details"
          data-ui-id="gallery-details"
          className={cn(
            'min-h-0 flex-1 overflow-y-auto border-t p-4',
            '@min-[520px]:w-[40%] @min-[520px]:min-w-[300px] @min-[520px]:max-w-[440px] @min-[520px]:flex-none',
            '@min-[520px]:border-t-0 @min-[520px]:border-l',
          )}
        >
          {children}
        </div>
      </div>
    </div>
  )
}
