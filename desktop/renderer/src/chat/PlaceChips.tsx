/*
 * Draws a card for each chip of the unsent message and lets the member remove it. Removal filters
 * the list as it is at the click, by identity, so chips added since the last render stay.
 */
import { MapPin } from 'lucide-react'
import { ChatAttachmentCard } from '../../../../kits/chat-view/ChatComposer'
import { setState, useStore } from '../state/appState'
import { useStrings } from '../words/useStrings'

/** What the member pointed at for the next message. */
export function PlaceChips() {
  const t = useStrings()
  return useStore(state => state.chips).map(chip => (
    <ChatAttachmentCard
      key={`${chip.kind} ${chip.id}`}
      uiId="chat-chip"
      title={chip.label}
      detail={chip.text}
      icon={<MapPin />}
      onRemove={() => setState(state => ({ chips: state.chips.filter(one => one !== chip) }))}
      removeLabel={t.removeChip}
    />
  ))
}
