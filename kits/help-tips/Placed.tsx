import type { ReactNode } from 'react'
import { MARGIN, type Place } from './panelPlace'

const MOVES = 'min-h-0 min-w-0 transition-[flex-basis] duration-(--t-in)'

/** Keeps its child at a place above the page. The room beside it gives way first where the window is too small. */
export const Placed = ({ place, children }: { place: Place; children: ReactNode }) => (
  <div
    style={{ inset: MARGIN }}
    // While it is dragged it stays under the pointer.
    className="pointer-events-none fixed z-40 flex flex-col justify-end has-active:**:data-room:transition-none"
  >
    <div className="flex shrink-0 justify-end">
      <div className="pointer-events-auto flex max-w-full shrink-0">{children}</div>
      <div data-room style={{ flexBasis: place.right - MARGIN }} className={MOVES} />
    </div>
    <div data-room style={{ flexBasis: place.bottom - MARGIN }} className={MOVES} />
  </div>
)
