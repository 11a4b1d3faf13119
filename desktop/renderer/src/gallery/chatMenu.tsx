// "Add to chat" in right-click menus.
import { MessageSquarePlus } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import type { ChatChip } from '../../../../shared/server/chat'
import { addChip } from '../chat/boxes'
import { DropdownMenuItem } from '../components/ui/dropdownMenu'
import { type Point, PointerMenu, pointOf } from '../components/ui/pointerMenu'
import { useStrings } from '../words/useStrings'

/**
 * Chips go in first, and focus follows in the next frame, once the click on the menu has been
 * handled. If no chat input is on the page, the chips are added all the same.
 */
export function addToChat(chips: readonly ChatChip[]) {
  for (const chip of chips) addChip(chip)
  requestAnimationFrame(() => {
    const input = document.querySelector<HTMLTextAreaElement>('[data-ui-id="chat-input"]')
    input?.focus()
    // Puts the caret behind any text already typed, so the member can write on.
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

/** A right-click menu that puts things into the chat. */
export function useChatMenu() {
  // The point is also the key of the menu, so a right-click elsewhere mounts a new one there.
  const [shown, setShown] = useState<{ at: Point; chips: readonly ChatChip[] } | null>(null)
  return {
    open(event: MouseEvent, chips: readonly ChatChip[]) {
      // Returning before preventDefault leaves the usual context menu to the platform.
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
