// The menu that opens where the pointer is.
import type { MouseEvent, PointerEvent, ReactNode } from 'react'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from './dropdownMenu'
import { returnKeyboard } from './keyboardPlace'

export type Point = { x: number; y: number }
export const pointOf = ({ clientX, clientY }: MouseEvent): Point => ({ x: clientX, y: clientY })

/** A button let go this near to where it opened the menu has not been drawn to an entry. */
const SAME_PLACE_PX = 12

/** Give it the point as its key: a menu that is open does not move. */
export function PointerMenu(props: { at: Point; onClose: () => void; children: ReactNode }) {
  const { at, onClose, children } = props
  // The menu opens while the button is still down and slides in under the pointer. Letting go must choose nothing:
  // the nearest entry may be the one that moves an effect to the Trash.
  const onRelease = (event: PointerEvent) => {
    const { x, y } = pointOf(event)
    if (Math.hypot(x - at.x, y - at.y) < SAME_PLACE_PX) event.stopPropagation()
  }
  return (
    <DropdownMenu open modal={false} onOpenChange={open => !open && onClose()}>
      <DropdownMenuTrigger asChild>
        <span aria-hidden className="pointer-events-none fixed size-0" style={{ left: at.x, top: at.y }} />
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="start"
        sideOffset={2}
        data-no-marquee
        data-ai-locator-ui
        className="min-w-44"
        onCloseAutoFocus={event => {
          event.preventDefault()
          returnKeyboard()
        }}
        onPointerUpCapture={onRelease}
        onContextMenu={event => event.preventDefault()}
      >
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
