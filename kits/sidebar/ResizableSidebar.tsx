// A side panel of the window: docked with a width of its own and a divider to change it, or undocked.
import { type ComponentProps, useLayoutEffect, useRef } from 'react'
import { cn } from '../cn'
import { ResizableDivider } from './ResizableDivider'

export type ColumnSize = {
  width: number
  min: number
  max: number
  /** Keeps a chosen width; null goes back to the default. */
  set: (width: number | null) => void
}

export function ResizableSidebar(
  props: ComponentProps<'aside'> & {
    side: 'left' | 'right'
    size: ColumnSize
    resizeLabel: string
    resizeUiId?: string
    dividerClassName?: string
    /** Room that the panel takes besides its width, in px. */
    extra?: number
    /** A fixed width in px, or the room that is left. */
    undocked?: number | 'fill'
  },
) {
  const {
    side,
    size,
    resizeLabel,
    resizeUiId,
    dividerClassName,
    extra = 0,
    undocked,
    className,
    ...rest
  } = props
  const panel = useRef<HTMLElement>(null)

  // Widths are written here alone: what a drag has shown would otherwise stay when React sees no change.
  function showWidth(width: number) {
    const style = panel.current?.style
    if (!style) return
    style.setProperty('--sidebar-width', `${width}px`)
    if (undocked === 'fill') style.width = ''
    else style.width = `${undocked ?? width + extra}px`
  }
  useLayoutEffect(() => showWidth(size.width))

  const line =
    undocked === undefined ? (
      <ResizableDivider
        ariaLabel={resizeLabel}
        uiId={resizeUiId}
        className={dividerClassName}
        track={{
          width: size.width,
          min: size.min,
          max: () => size.max,
          direction: side === 'left' ? 1 : -1,
          onPreview: showWidth,
          onCommit: size.set,
          onReset: () => size.set(null),
        }}
      />
    ) : (
      undocked !== 'fill' &&
      undocked > 0 && <div aria-hidden className={cn('w-px shrink-0 bg-border', dividerClassName)} />
    )

  return (
    <>
      {side === 'right' && line}
      <aside
        ref={panel}
        className={cn(
          'flex min-h-0 flex-col',
          undocked === 'fill' ? 'min-w-0 flex-1' : 'shrink-0',
          className,
        )}
        {...rest}
      />
      {side === 'left' && line}
    </>
  )
}
