// "Add to chat" in right-click menus, and the menu that opens at the pointer.
import { MessageSquarePlus } from 'lucide-react'
import { type MouseEvent, type PointerEvent, type ReactNode, useState } from 'react'
import { addChip } from '../chat/toChat'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../components/ui/dropdownMenu'
import type { ChatChip } from '../state/appState'
import { useStrings } from '../words/useStrings'

export function addToChat(chips: readonly ChatChip[]) {
  for (const chip of chips) addChip(chip)
  requestAnimationFrame(() => {
    const input = document.querySelector<HTMLTextAreaElement>('[data-ui-id="chat-input"]')
    input?.focus()
    input?.setSelectionRange?.(input.value.length, input.value.length)
  })
}

export function AddToChatItem(props: { chips: readonly ChatChip[]; uiId?: string }) {
  const { chips, uiId = 'chat-menu-add' } = props
  const { locationMenu } = useStrings()
  return (
    <DropdownMenuItem data-ui-id={uiId} onSelect={() => addToChat(chips)}>
      <MessageSquarePlus />
      {locationMenu.addToChat}
    </DropdownMenuItem>
  )
}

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
        onCloseAutoFocus={event => event.preventDefault()}
        onPointerUpCapture={onRelease}
        onContextMenu={event => event.preventDefault()}
      >
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** A right-click menu that puts things into the chat. */
export function useChatMenu() {
  const [shown, setShown] = useState<{ at: Point; chips: readonly ChatChip[] } | null>(null)
  return {
    open(event: MouseEvent, chips: readonly ChatChip[]) {
      if (chips.length === 0) return
      event.preventDefault()
      setShown({ at: pointOf(event), chips })
    },
    menu: shown && (
      <PointerMenu key={`${shown.at.x} ${shown.at.y}`} at={shown.at} onClose={() => setShown(null)}>
        <AddToChatItem chips={shown.chips} />
      </PointerMenu>
    ),
  }
}
