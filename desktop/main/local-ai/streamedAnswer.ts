// Puts an answer together from the pieces in which Claude Code streams it.

import { asString, isRecord, type JsonRecord } from '../../../shared/narrow'
import { SERVER_NAME } from './toolServer'

export type RoundAnswer = {
  model: unknown
  content: JsonRecord[]
  stop_reason: unknown
  stop_details?: unknown
  usage: JsonRecord
}
/** Text as it comes. */
export type OnPiece = (kind: 'text' | 'thinking', text: string) => void

/**
 * One message while it streams. Blocks and their JSON pieces share the index that the events
 * carry.
 */
type Message = {
  about: { model: unknown; stop_reason: unknown; usage: JsonRecord }
  stop_details: unknown
  content: JsonRecord[]
  /** The input of tool calls, which comes as pieces of JSON. */
  parts: string[]
}

const PREFIX = `mcp__${SERVER_NAME}__`
/**
 * With another reason, or none, event() answers null and the answer stays open for a further
 * message.
 */
const ENDS = ['end_turn', 'tool_use', 'stop_sequence']

/**
 * Events go in through event() in the order they arrive, and whole() may be asked between any two
 * of them: it gives what has come so far.
 */
export function createStreamedAnswer(onPiece: OnPiece) {
  let message: Message | null = null
  /** After a message that was cut, Claude Code goes on with another. */
  const before: JsonRecord[] = []

  function begin({ model, usage }: JsonRecord) {
    // Blocks of the cut message keep their place ahead of the new ones. Its usage and stop reason
    // are dropped.
    if (message) before.push(...message.content.filter(Boolean))
    // A copy, because message_delta writes into it later.
    const own = isRecord(usage) ? { ...usage } : {}
    message = {
      about: { model, stop_reason: null, usage: own },
      stop_details: undefined,
      content: [],
      parts: [],
    }
  }

  function grow({ content, parts }: Message, index: number, delta: JsonRecord) {
    const block = content[index]
    // A piece for a block that never started is dropped.
    if (!block) return
    // Appends to the block but returns only the new text, so that onPiece never hears the same
    // words twice.
    const more = (field: string) => {
      const text = asString(delta[field])
      block[field] = asString(block[field]) + text
      return text
    }
    if (delta.type === 'text_delta') onPiece('text', more('text'))
    else if (delta.type === 'thinking_delta') onPiece('thinking', more('thinking'))
    else if (delta.type === 'signature_delta') more('signature')
    else if (delta.type === 'input_json_delta') parts[index] += asString(delta.partial_json)
  }

  return {
    /** Answers why the message ended, when it was the last one. */
    event(event: JsonRecord): string | null {
      if (event.type === 'message_start') begin(isRecord(event.message) ? event.message : {})
      if (!message) return null
      const { about, content, parts } = message
      const index = Number(event.index)
      const delta = isRecord(event.delta) ? event.delta : {}
      switch (event.type) {
        case 'content_block_start':
          content[index] = startedBlock(event.content_block)
          parts[index] = ''
          break
        case 'content_block_delta':
          grow(message, index, delta)
          break
        case 'content_block_stop': {
          const block = content[index]
          // The pieces are valid JSON only when joined: '{"a":' and '1}' give { a: 1 }. Without
          // pieces the block keeps the input it started with.
          if (block?.type === 'tool_use' && parts[index]) block.input = inputOf(parts[index])
          break
        }
        case 'message_delta':
          about.stop_reason = delta.stop_reason ?? null
          message.stop_details = delta.stop_details
          // Later counts replace earlier ones and the others stay: { input_tokens: 10,
          // output_tokens: 1 } and then { output_tokens: 50 } give 10 and 50.
          if (isRecord(event.usage)) Object.assign(about.usage, event.usage)
          break
        case 'message_stop': {
          const reason = asString(about.stop_reason)
          return ENDS.includes(reason) ? reason : null
        }
      }
      return null
    },
    /** Null when nothing was said. */
    whole(): RoundAnswer | null {
      if (!message) return null
      const { about, content, stop_details } = message
      return {
        ...about,
        content: [...before, ...content.filter(Boolean)],
        ...(stop_details !== undefined && stop_details !== null && { stop_details }),
      }
    },
  }
}

function startedBlock(raw: unknown): JsonRecord {
  const { caller: _caller, ...block } = isRecord(raw) ? raw : {}
  const name = asString(block.name)
  // The agent knows its tools without the server's prefix: "mcp__lq__read" becomes "read".
  if (block.type === 'tool_use' && name.startsWith(PREFIX)) block.name = name.slice(PREFIX.length)
  return block
}

function inputOf(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return {} // the tool says what it misses
  }
}
