// Sums up from Claude Code's output what went to its model and what came back.

import { asString, isNumber, isRecord, type JsonRecord } from '../../../shared/narrow'
import { blocksOf, contentOf, lineOf, shownPath, toolName } from './claudeLines'

export type TokenUsage = { input: number; output: number; cacheRead: number; cacheWrite: number }
/** One call of a model. */
export type CliCall = {
  model: string
  /** The first of a new conversation. */
  fresh: boolean
  /** When the words or results were sent that it answers. */
  at: number
  /**
   * From `at` to the last time that something of the answer was heard.
   */
  ms: number
  /**
   * Only what was new since the call before, not the whole conversation.
   */
  sent: JsonRecord[]
  answer: JsonRecord[]
  stop: string | null
  usage: TokenUsage
}
export type CliCalls = ReturnType<typeof createCliCalls>

const RESULT_TEXT = 20_000
/**
 * Compared letter by letter with the start of a line, so it holds only while `type` comes first
 * and no spaces are printed.
 */
const STREAMED = '{"type":"stream_event"'
/** Pieces come hundreds a second: other lines are told by their start, before anybody parses them. */
const READ = [STREAMED, '{"type":"assistant"', '{"type":"user"']

/**
 * What is sent gathers in `sent` until a message with a new id appears; that message becomes a
 * call and takes it all. The lines must therefore come in the order they were printed, after a
 * begin for each process.
 */
export function createCliCalls({ workspace = '', now = Date.now } = {}) {
  const calls: CliCall[] = []
  // A message can come in pieces and again in several whole lines. Its id brings them together in
  // one call.
  const byMessage = new Map<string, CliCall>()
  let streamed: CliCall | undefined
  let sent: JsonRecord[] = []
  let fresh = true
  let sentMs = now()

  function callOf(message: JsonRecord): CliCall | undefined {
    const [id, model] = [asString(message.id), asString(message.model)]
    // Left before `sent` and `fresh` are touched, so that what was sent still goes to the next
    // real call.
    if (!id || model === '<synthetic>') return undefined
    const known = byMessage.get(id)
    if (known) return known
    const call: CliCall = {
      model,
      fresh,
      at: sentMs,
      ms: 0,
      sent,
      answer: [],
      stop: null,
      usage: usageOf(null),
    }
    // A new array, not an emptied one: the call above keeps the old one as its own.
    sent = []
    fresh = false
    calls.push(call)
    byMessage.set(id, call)
    return call
  }
  const heard = (call: CliCall) => {
    call.ms = Math.max(call.ms, now() - call.at)
  }

  function stream(event: JsonRecord) {
    if (event.type === 'message_start' && isRecord(event.message)) {
      // Also set when this gives undefined, so that the end of a message that does not count is
      // not added to the call before it.
      streamed = callOf(event.message)
      if (streamed) streamed.usage = usageOf(event.message.usage)
    } else if (event.type === 'message_delta' && streamed) {
      // The end of a message counts what was said, and often leaves out what was read.
      const { output, ...read } = usageOf(event.usage)
      // Only counts above zero replace those from the start: with 7 at the start and 0 at the end,
      // input stays 7. Output is taken as the end tells it.
      const told = Object.fromEntries(Object.entries(read).filter(([, count]) => count > 0))
      streamed.usage = { ...streamed.usage, ...told, output }
      streamed.stop = (isRecord(event.delta) && asString(event.delta.stop_reason)) || streamed.stop
      heard(streamed)
    }
  }

  function answer(line: JsonRecord) {
    const message = isRecord(line.message) ? line.message : {}
    const call = callOf(message)
    if (!call) return
    const { input, cacheRead, cacheWrite } = call.usage
    // Whole lines fill in the counts only where the stream gave none for what was read. Otherwise
    // they would overwrite what the stream has told.
    if (input + cacheRead + cacheWrite === 0) call.usage = usageOf(message.usage)
    call.answer.push(...contentOf(line).flatMap(block => answerBlock(block, workspace)))
    heard(call)
  }

  return {
    /** Before the first line of each process: what it is told. */
    begin(words: string, starts: boolean, pictures = 0) {
      // Replaces what is still unsent, so nothing left over from an earlier process gets into the
      // next call.
      sent = [...Array.from({ length: pictures }, () => ({ type: 'image' })), { type: 'text', text: words }]
      fresh = starts
      sentMs = now()
      streamed = undefined
    },
    /** True for a piece of a message, which nobody else needs to look at. */
    line(text: string): boolean {
      if (!READ.some(start => text.startsWith(start))) return false
      const isPiece = text.startsWith(STREAMED)
      const line = lineOf(text)
      // A piece that cannot be parsed is still a piece, and answers true.
      if (!line) return isPiece
      if (isPiece && isRecord(line.event)) stream(line.event)
      else if (line.type === 'assistant') answer(line)
      else if (line.type === 'user') {
        const results = contentOf(line).filter(({ type }) => type === 'tool_result')
        // Tools called together may answer in several lines. All results gather for the next call,
        // whose time starts with the last of them. User lines without results leave the clock
        // alone.
        if (results.length > 0) sentMs = now()
        sent.push(...results.map(resultBlock))
      }
      return isPiece
    },
    // The array itself, not a copy: it goes on changing as lines come in.
    calls: () => calls,
  }
}

function answerBlock(block: JsonRecord, workspace: string): JsonRecord[] {
  const { type } = block
  if (type === 'text' || type === 'thinking') {
    return asString(block[type]).trim() ? [{ type, [type]: block[type] }] : []
  }
  if (type !== 'tool_use') return []
  const input = isRecord(block.input) ? block.input : {}
  // The three names for a path are taken out, as one shortened `path` stands for them. The old and
  // new text are put back for edits only, under shorter names; all other input passes unchanged.
  const { file_path: _f, notebook_path: _n, path: _p, old_string, new_string, ...others } = input
  const name = toolName(block.name)
  const path = shownPath(input, workspace)
  const edit = name === 'edit_file' ? { old: old_string, new: new_string } : {}
  return [{ type, id: block.id, name, input: { ...(path && { path }), ...edit, ...others } }]
}

/**
 * Pictures keep only their type, and each text is cut by itself, so a result with several texts
 * may be longer than RESULT_TEXT.
 */
const resultBlock = ({ type, tool_use_id, content, is_error }: JsonRecord): JsonRecord => ({
  type,
  tool_use_id,
  content: blocksOf(content).flatMap((block): JsonRecord[] => {
    if (block.type === 'image') return [{ type: 'image' }]
    return block.type === 'text' ? [{ type: 'text', text: asString(block.text).slice(0, RESULT_TEXT) }] : []
  }),
  ...(is_error === true && { is_error }),
})

/**
 * Anything that is no number counts as 0, so null gives a usage of all zeros.
 */
function usageOf(raw: unknown): TokenUsage {
  const counts = isRecord(raw) ? raw : {}
  const count = (name: string) => (isNumber(counts[name]) ? counts[name] : 0)
  return {
    input: count('input_tokens'),
    output: count('output_tokens'),
    cacheRead: count('cache_read_input_tokens'),
    cacheWrite: count('cache_creation_input_tokens'),
  }
}
