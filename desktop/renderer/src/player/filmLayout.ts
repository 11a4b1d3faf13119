// How large the panes and the bar of a film player are in the room that it has.

export const PANE_GAP = 12
export const PANE_TITLE = 24
export const BAR_GAP = 6
export const BAR_MIN = 280
/** The bar under the panes as it is drawn, with its gap. */
export const BAR_ROOM = 32

/**
 * For a picture that fills a pane. Whole pixels are a little off the film's shape, and what lies behind would show as a
 * line along two sides: one pixel more all around goes under the pane's edge.
 */
export const FILLS_PANE = 'absolute -inset-px size-[calc(100%+2px)] max-w-none object-contain'

export type Size = { width: number; height: number }

/** The size of each of `count` panes of one ratio beside each other. */
export function paneSize(width: number, height: number, count: number, ratio: number, titled: boolean): Size {
  const room = (width - PANE_GAP * Math.max(0, count - 1)) / Math.max(1, count)
  const paneHeight = Math.max(0, Math.min(height - (titled ? PANE_TITLE : 0), room / ratio))
  return { width: Math.floor(paneHeight * ratio), height: Math.floor(paneHeight) }
}

export function filmLayout(player: {
  room: Size
  barHeight: number
  count: number
  ratio: number
  titled: boolean
  /** "limited": the room's height is that of the panes alone. */
  fit: 'box' | 'width' | 'limited'
  maximized: boolean
}): { shared: Size; large: Size; barWidth: number } {
  const { room, barHeight, count, ratio, titled, fit, maximized } = player
  const heights = {
    box: Math.max(0, room.height - barHeight - BAR_GAP),
    width: Number.POSITIVE_INFINITY,
    limited: room.height,
  }
  const height = heights[fit]
  const shared = paneSize(room.width, height, count, ratio, titled)
  const large = paneSize(room.width, height, 1, ratio, titled)
  const rowWidth = maximized ? large.width : shared.width * count + PANE_GAP * Math.max(0, count - 1)
  return { shared, large, barWidth: Math.max(rowWidth, Math.min(room.width, BAR_MIN)) }
}

/** The largest box of the ratio that fits into the window. */
export function fullScreenSize(window: Size, ratio: number): Size {
  const height = Math.floor(Math.min(window.height, window.width / ratio))
  return { width: Math.floor(height * ratio), height }
}
