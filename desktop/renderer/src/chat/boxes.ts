// The chat has one composer and many conversations. Each keeps its own unsent words, chips and pictures: what the
// composer holds belongs to the conversation on show and is put aside when another one comes.
import { asList, asString, isRecord, type JsonRecord } from '../../../../shared/narrow'
import type { ChatChip } from '../../../../shared/server/chat'
import { type ChatImage, getState, listeners, setState } from '../state/appState'
import { KEPT, readKept, writeKept } from '../state/kept'
import { onForgotten } from '../state/member'

export type ChatBox = { chips: ChatChip[]; draft: string; images: ChatImage[] }
const EMPTY: ChatBox = { chips: [], draft: '', images: [] }

/** What was added while no conversation was on show: it joins the one that the chat opens on. */
const NEXT = 'next'
/** What was added in the tutorial: it goes with it. */
export const HOWTO_BOX = 'howto'
const KEPT_BOXES = 50
const SAVE_AFTER_MS = 400

/** Whose box the composer holds. */
let boxOf: string | null = null
/** Pictures of boxes put aside; they are too large to be kept over a reload. */
const pictures = new Map<string, ChatImage[]>()

const boxNow = (): ChatBox => {
  const { chips, draft, images } = getState()
  return { chips, draft, images }
}
const isSameChip = (one: ChatChip, other: ChatChip) => one.kind === other.kind && one.id === other.id
const joined = (chips: ChatChip[], more: readonly ChatChip[]) => [
  ...chips,
  ...more.filter(chip => !chips.some(one => isSameChip(one, chip))),
]
const release = (images: readonly ChatImage[]) => {
  for (const { src } of images) URL.revokeObjectURL(src)
}
const hasWords = ({ draft, chips }: Pick<ChatBox, 'draft' | 'chips'>) =>
  draft.trim() !== '' || chips.length > 0

function keptBoxes(): Record<string, JsonRecord> {
  const kept = readKept(KEPT.drafts)
  return isRecord(kept) ? (kept as Record<string, JsonRecord>) : {}
}
function keepWords(conversation: string, { draft, chips }: ChatBox) {
  const { [conversation]: _old, ...kept } = keptBoxes()
  if (hasWords({ draft, chips })) kept[conversation] = { draft, chips, at: Date.now() }
  const newest = Object.entries(kept).sort(([, left], [, right]) => Number(right.at) - Number(left.at))
  writeKept(KEPT.drafts, Object.fromEntries(newest.slice(0, KEPT_BOXES)))
}
function keepBox(conversation: string, box: ChatBox) {
  if (conversation === HOWTO_BOX) return
  keepWords(conversation, box)
  if (box.images.length > 0) pictures.set(conversation, box.images)
  else pictures.delete(conversation)
}
function takeBox(conversation: string): ChatBox {
  const { [conversation]: kept } = keptBoxes()
  return {
    chips: asList(kept?.chips) as ChatChip[],
    draft: asString(kept?.draft),
    images: pictures.get(conversation) ?? [],
  }
}

/** The chat shows this conversation now. */
export function enterBox(conversation: string) {
  if (boxOf === conversation) return
  const before = boxNow()
  const added = boxOf === NEXT ? before : null
  if (boxOf && !added) keepBox(boxOf, before)
  boxOf = conversation
  const own = takeBox(conversation)
  if (!added) return setState(own)
  const words = [own.draft.trimEnd(), added.draft.trim()].filter(Boolean).join(' ')
  setState({
    draft: words && added.draft.trim() ? `${words} ` : words,
    chips: joined(own.chips, added.chips),
    images: [...own.images, ...added.images],
  })
}

export function leaveHowtoBox() {
  if (boxOf !== HOWTO_BOX) return
  boxOf = null
  setState(EMPTY)
}

/** The server has taken a message. Whatever was typed and added while it was on its way stays for the next one. */
export function emptyBox(conversation: string, sent: ChatBox) {
  const isShown = boxOf === conversation
  const box = isShown ? boxNow() : takeBox(conversation)
  release(sent.images)
  const left: ChatBox = {
    draft: box.draft.startsWith(sent.draft) ? box.draft.slice(sent.draft.length) : box.draft,
    chips: box.chips.filter(chip => !sent.chips.some(one => isSameChip(one, chip))),
    images: box.images.filter(({ id }) => !sent.images.some(image => image.id === id)),
  }
  keepBox(conversation, left)
  if (isShown) setState(left)
}

/** Puts a thing into the next message, once, and opens the chat. */
export function addChip(chip: ChatChip) {
  if (!getState().chatOpen && boxOf !== NEXT) {
    if (boxOf) keepBox(boxOf, boxNow())
    boxOf = NEXT
    setState(EMPTY)
  }
  setState(({ chips }) => ({ chatOpen: true, chips: joined(chips, [chip]) }))
}

/** How many conversations hold something that was not sent. */
export function unsentBoxes(): number {
  const unsent = new Set([...Object.keys(keptBoxes()), ...pictures.keys()])
  if (boxOf && boxOf !== HOWTO_BOX) {
    unsent.delete(boxOf)
    if (hasWords(boxNow()) || boxNow().images.length > 0) unsent.add(boxOf)
  }
  return unsent.size
}

onForgotten(() => {
  release([...pictures.values(), getState().images].flat())
  pictures.clear()
  boxOf = null
  setState(EMPTY)
})

let typed: Pick<ChatBox, 'draft' | 'chips'> = EMPTY
let timer: ReturnType<typeof setTimeout> | undefined
function keepTyped() {
  clearTimeout(timer)
  if (boxOf && boxOf !== NEXT && boxOf !== HOWTO_BOX) keepWords(boxOf, boxNow())
}
listeners.add(() => {
  const { draft, chips } = getState()
  if (draft === typed.draft && chips === typed.chips) return
  typed = { draft, chips }
  clearTimeout(timer)
  timer = setTimeout(keepTyped, SAVE_AFTER_MS)
})
addEventListener('pagehide', keepTyped)
