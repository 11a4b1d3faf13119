import type { ChatChip } from '../../../../shared/server/chat'

/** Tells the AI of a place in the member's folders. Its text stays whole; what the chip shows of it is short. */
export const locationChip = (id: string, label: string, text: string): ChatChip => ({
  kind: 'location',
  id: id.slice(0, 200),
  label: label.slice(0, 120),
  text,
})
