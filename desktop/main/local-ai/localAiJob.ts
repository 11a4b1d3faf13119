// One round of a conversation as the server asks for it.

import { asList, asString, isRecord, type JsonRecord } from '../../../shared/narrow'
import type { ToolBlock } from './toolServer'

export type LocalAiJob = {
  id: string
  session: string
  /**
   * Only such a job may open a conversation; a later one needs the session to be open already.
   */
  first: boolean
  system: string
  model?: string
  effort?: string
  tools?: JsonRecord[]
  /** The conversation stays open after its answer. */
  keep: boolean
  content: JsonRecord[]
  results: { id: string; content: JsonRecord[]; isError?: boolean }[]
}
/** Fetches a picture that a job only names. */
export type FetchPicture = (file: string) => Promise<{ type: string; data: string }>

/** Foreign: from the server. */
export function jobOf(raw: unknown): LocalAiJob | null {
  // Only these two are indispensable. Everything else falls back: { id: 'j', session: 's1' } alone
  // gives false for both flags, an empty system text and empty lists.
  if (!isRecord(raw) || typeof raw.id !== 'string' || typeof raw.session !== 'string') return null
  // Entries that are not records are dropped without a word.
  const blocks = (value: unknown) => asList(value).filter(isRecord)
  // An empty model or effort is left out as if missing, while an empty list of tools stays an
  // empty list.
  const { id, session, model, effort } = raw
  return {
    id,
    session,
    first: raw.first === true,
    keep: raw.keep === true,
    system: asString(raw.system),
    ...(typeof model === 'string' && model && { model }),
    ...(typeof effort === 'string' && effort && { effort }),
    ...(Array.isArray(raw.tools) && { tools: blocks(raw.tools) }),
    content: blocks(raw.content),
    results: blocks(raw.results).map(result => ({
      id: asString(result.id),
      content: blocks(result.content),
      isError: result.isError === true,
    })),
  }
}

/**
 * Keeps the order and fetches one picture after another. A fetch that fails rejects the whole
 * list.
 */
export async function withPictures(blocks: JsonRecord[], fetchPicture: FetchPicture): Promise<JsonRecord[]> {
  const whole: JsonRecord[] = []
  for (const block of blocks) {
    const source = block.type === 'image' && isRecord(block.source) ? block.source : {}
    const file = source.type === 'file' ? asString(source.file_id) : ''
    // Text, and pictures that already carry their data, pass through as the same objects.
    if (!file.startsWith('local:')) {
      whole.push(block)
      continue
    }
    const { type, data } = await fetchPicture(file)
    whole.push({ type: 'image', source: { type: 'base64', media_type: type, data } })
  }
  return whole
}

/** The same blocks as a tool answers with them. */
export function toolBlocks(blocks: JsonRecord[]): ToolBlock[] {
  // Blocks of other types are left out.
  return blocks.flatMap((block): ToolBlock[] => {
    if (block.type === 'text') return [{ type: 'text', text: asString(block.text) }]
    const source = block.type === 'image' && isRecord(block.source) ? block.source : {}
    const data = asString(source.data)
    // A picture that still only names its file has no data and vanishes here, so withPictures has
    // to come first.
    return data ? [{ type: 'image', data, mimeType: asString(source.media_type) || 'image/jpeg' }] : []
  })
}
