// What the rest of the page hands to the chat and asks of it, without knowing its screen.
import { api } from '../state/api'
import { type ChatChip, setState } from '../state/appState'
import { langNow } from '../state/lang'

/** How many messages wait unsent, typed but not sent off. */
export const unsentBoxes = () => 0

/** Puts a thing into the next message, once. */
export const addChip = (chip: ChatChip) =>
  setState(({ chips }) => ({
    chatOpen: true,
    chips: chips.some(({ kind, id }) => kind === chip.kind && id === chip.id) ? chips : [...chips, chip],
  }))

type PackPlace = { name: string; group?: string | null }

/** The chat of an effect: the folder on this computer that it speaks of, and the type that is looked at. */
export function packScope(item: PackPlace & { id: string; local?: PackPlace | null }, type: string | null) {
  const { name, group } = item.local ?? item
  const folder = `Effects/${group ? `${group}/` : ''}${name}`
  return { path: `/api/packs/${encodeURIComponent(item.id)}/chat`, focus: { folder, type }, name }
}

export async function sendToChat(scope: ReturnType<typeof packScope>, text: string) {
  const { path, focus, name } = scope
  await api('POST', path, {
    text,
    chips: [],
    agent: 1,
    names: langNow(),
    focus: { ...focus, locations: [] },
    name,
  })
  setState({ chatOpen: true })
}
