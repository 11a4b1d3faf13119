// The line between two columns. A drag shows its width straight on the panel, at most once a frame; the page's
// state hears of it once, when the drag ends.
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import { cn } from '../cn'

/**
 * In px, for one press of an arrow key; with Shift it is three times as much, 48.
 */
export const KEY_STEP = 16

/** A maximum below the minimum yields the minimum. */
export const clamp = (value: number, min: number, max: number) =>
  Math.round(Math.min(Math.max(value, min), Math.max(min, max)))

/** Widths in px. */
export type DividerTrack = {
  width: number
  min: number
  /**
   * Asked anew at the start of each drag and at each key press, so it may depend on the room there
   * is at that moment.
   */
  max: () => number
  /** 1 when the panel stands left of the line, -1 when it stands right of it. */
  direction: 1 | -1
  onPreview: (width: number) => void
  onCommit: (width: number) => void
  onReset?: () => void
  defaultWidth?: number
}

/**
 * Lives in a ref, so that moving the pointer does not redraw the component. `maxPx` is fixed for
 * the whole drag, and `frame` is 0 while no preview is waiting.
 */
type Drag = {
  pointerId: number
  startX: number
  startWidthPx: number
  maxPx: number
  widthPx: number
  moved: boolean
  frame: number
}

const holdBody = (held: boolean) => {
  document.body.style.cursor = held ? 'col-resize' : ''
  document.body.style.userSelect = held ? 'none' : ''
}

export function ResizableDivider(props: {
  ariaLabel: string
  uiId?: string
  className?: string
  track: DividerTrack
}) {
  const { ariaLabel, uiId, className, track } = props
  const drag = useRef<Drag | null>(null)
  const [dragging, setDragging] = useState(false)

  // If the divider goes away in the middle of a drag, the waiting preview is dropped and the page
  // gets its cursor and text selection back.
  useEffect(
    () => () => {
      if (!drag.current) return
      cancelAnimationFrame(drag.current.frame)
      holdBody(false)
    },
    [],
  )

  function start(event: PointerEvent<HTMLDivElement>) {
    if (event.button !== 0) return
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    const maxPx = track.max()
    const widthPx = clamp(track.width, track.min, maxPx)
    drag.current = {
      pointerId: event.pointerId,
      startX: event.clientX,
      startWidthPx: widthPx,
      maxPx,
      widthPx,
      moved: false,
      frame: 0,
    }
    holdBody(true)
    setDragging(true)
  }

  function move(event: PointerEvent) {
    const now = drag.current
    if (now?.pointerId !== event.pointerId) return
    // Counted from where the drag began, not from the last move, so clamping does not add up to an
    // offset. From 240 px, a pointer 30 px further left gives 210 with direction 1 and 270 with
    // -1.
    const wantedPx = now.startWidthPx + (event.clientX - now.startX) * track.direction
    now.widthPx = clamp(wantedPx, track.min, now.maxPx)
    // Stays true once set: a drag that comes back to its first width is still committed.
    now.moved ||= now.widthPx !== now.startWidthPx
    if (!now.moved || now.frame) return
    now.frame = requestAnimationFrame(() => {
      now.frame = 0
      track.onPreview(now.widthPx)
    })
  }

  // Release, cancel and lost capture all lead here, and one drag can raise more than one of them.
  // The first empties the ref, so the later ones find no matching pointer and do nothing.
  function end(event: PointerEvent) {
    const ended = drag.current
    if (ended?.pointerId !== event.pointerId) return
    drag.current = null
    cancelAnimationFrame(ended.frame)
    holdBody(false)
    setDragging(false)
    // A mere press commits nothing, which also keeps the two presses of a double click from
    // storing a width before `reset`.
    if (!ended.moved) return
    // The frame cancelled above may have held the newest width, so it is shown now, before the
    // commit.
    track.onPreview(ended.widthPx)
    track.onCommit(ended.widthPx)
  }

  function step(event: KeyboardEvent) {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return
    event.preventDefault()
    event.stopPropagation() // the page may have a use of its own for these keys
    // The arrow tells where the line goes, not whether the panel grows: Shift with the left arrow
    // gives -48, which makes a panel on the right (direction -1) 48 px wider.
    const byPx = KEY_STEP * (event.shiftKey ? 3 : 1) * (event.key === 'ArrowRight' ? 1 : -1)
    track.onCommit(clamp(track.width + byPx * track.direction, track.min, track.max()))
  }

  // `onReset` takes precedence over `defaultWidth`; with neither, a double click changes nothing.
  function reset() {
    if (track.onReset) track.onReset()
    else if (track.defaultWidth !== undefined)
      track.onCommit(clamp(track.defaultWidth, track.min, track.max()))
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved
    <div
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={ariaLabel}
      aria-valuenow={Math.round(track.width)}
      aria-valuemin={track.min}
      data-ui-id={uiId}
      data-dragging={dragging || undefined}
      onPointerDown={start}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
      onKeyDown={step}
      onDoubleClick={reset}
      className={cn(
        'relative z-20 w-px shrink-0 cursor-col-resize touch-none bg-border outline-none',
        'before:absolute before:inset-y-0 before:-left-1 before:w-[9px]',
        'after:-left-px after:absolute after:inset-y-0 after:w-[3px] after:bg-foreground after:opacity-0',
        'after:transition-opacity after:duration-150 hover:after:opacity-15 hover:after:delay-200',
        'focus-visible:after:opacity-35 data-dragging:after:opacity-50 data-dragging:after:delay-0',
        className,
      )}
    />
  )
}
