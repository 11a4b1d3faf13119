/*
 * Plays one source as the single pane of a FilmPlayer and hands the clock that drives it to the
 * caller. The clock belongs to the component and redraws it on changes of state, while the running
 * time goes straight to onTime without a redraw.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { type FilmClock, useFilmClock, useFilmClockState } from './clock'
import { FilmPlayer } from './FilmPlayer'
import type { Size } from './filmLayout'

/** One video with a clock of its own. */
export function VideoPlayer(props: {
  src: string
  uiId: string
  overlay?: ReactNode
  onTime?: (seconds: number) => void
  clockRef?: (clock: FilmClock) => void
  onRatio?: (ratio: number) => void
  className?: string
  /** When it is known before the video has loaded. */
  size?: Size | null
  poster?: string
}) {
  const { src, uiId, overlay, onTime, clockRef, onRatio, className, size, poster } = props
  const clock = useFilmClockState(useFilmClock(30))
  // Read from size at mount alone; a later size has no effect, and from then on onSize sets the
  // ratio.
  const [ratio, setRatio] = useState(size ? size.width / size.height : 16 / 9)
  useEffect(() => clockRef?.(clock), [clock, clockRef])
  // clock.onTime calls back at once with the current time and answers the removal, which serves as
  // the cleanup.
  useEffect(() => onTime && clock.onTime(onTime), [clock, onTime])
  return (
    <FilmPlayer
      clock={clock}
      uiId={uiId}
      ratio={ratio}
      className={className}
      panes={[{ id: 'video', layers: [src], poster, overlay }]}
      onSize={(width, height) => {
        setRatio(width / height)
        onRatio?.(width / height)
      }}
    />
  )
}
