// One conversation of the server's agent with the Claude Code of this computer. A round begins with the member's words,
// or with the results of the tools that were called in the round before, and ends with Claude Code's next message.

import { type ChildProcess, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { asList, asString, isRecord, type JsonRecord, messageOf } from '../../../shared/narrow'
import { endWithUs, OWN_GROUP } from '../../../shared/node/endGroup'
import { report } from '../base/report'
import { claudeEnv } from './claudeCode'
import { SERVER_NAME, startToolServer, type ToolBlock, type ToolResult, type ToolServer } from './toolServer'

export type LocalAiJob = {
  id: string
  session: string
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
export type RoundAnswer = {
  model: unknown
  content: JsonRecord[]
  stop_reason: unknown
  stop_details?: unknown
  usage: JsonRecord
}
/** Text as it comes. */
export type OnPiece = (kind: 'text' | 'thinking', text: string) => void
export type SessionOptions = {
  /** The path of Claude Code. */
  command: string
  /** Every conversation has its folder in here. */
  dir: string
  /** Fetches a picture that a job only names. */
  image: (file: string) => Promise<{ type: string; data: string }>
}

type Round = { resolve: (answer: RoundAnswer) => void; reject: (error: Error) => void; onPiece: OnPiece }
type Message = {
  model: unknown
  content: JsonRecord[]
  /** The input of tool calls, which comes as pieces of JSON. */
  parts: string[]
  stop_reason: unknown
  stop_details: unknown
  usage: JsonRecord
}

const PREFIX = `mcp__${SERVER_NAME}__`
const ROUND_LIMIT = 60 * 60_000
const MAX_PROBLEM = 1000
const MAX_REASON = 500
const UNTIL_KILLED_MS = 5000
const ENDS = ['end_turn', 'tool_use', 'stop_sequence']

const ENV = {
  ENABLE_TOOL_SEARCH: 'false',
  MCP_TOOL_TIMEOUT: String(24 * ROUND_LIMIT),
  MAX_MCP_OUTPUT_TOKENS: '1000000',
  CLAUDE_CODE_MAX_OUTPUT_TOKENS: '128000',
  DISABLE_AUTO_COMPACT: '1',
}

export class Session {
  private child: ChildProcess | null = null
  private round: Round | null = null
  private timer: NodeJS.Timeout | undefined
  private message: Message | null = null
  /** What earlier messages of the round hold: after one that was cut, Claude Code goes on with another. */
  private before: JsonRecord[] = []
  /** Tool calls without a result, and results whose call is still on its way. */
  private waiting = new Map<string, (result: ToolResult) => void>()
  private ready = new Map<string, ToolResult>()
  private mcp: ToolServer | null = null
  private problem = ''
  private ended = false
  /** A turn's closing line comes a moment after its last message, when the next round may be open already. */
  private closingLines = 0
  private readonly folder: string

  private constructor(
    private readonly options: SessionOptions,
    private readonly job: LocalAiJob,
    private readonly onEnd: () => void,
  ) {
    this.folder = join(options.dir, folderName(job.session))
  }

  static async open(options: SessionOptions, job: LocalAiJob, onEnd: () => void): Promise<Session> {
    const session = new Session(options, job, onEnd)
    try {
      await session.start()
    } catch (error) {
      session.end(messageOf(error))
      throw error
    }
    return session
  }

  private async start() {
    const { folder, job } = this
    const { command } = this.options
    const work = join(folder, 'work')
    mkdirSync(work, { recursive: true })
    const tools = job.tools ?? []
    const args = [
      ...['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'],
      ...['--include-partial-messages', '--no-session-persistence'],
      ...['--system-prompt-file', join(folder, 'system.txt')],
      ...['--tools', '', '--setting-sources', '', '--strict-mcp-config'],
    ]
    if (tools.length > 0) {
      this.mcp = await startToolServer(tools, (id, answer) => this.call(id, answer))
      const config = { mcpServers: { [SERVER_NAME]: { type: 'http', url: this.mcp.url } } }
      const file = join(folder, 'mcp.json')
      writeFileSync(file, JSON.stringify(config), { mode: 0o600 })
      args.push('--mcp-config', file, '--allowedTools', `mcp__${SERVER_NAME}`)
    }
    if (job.model) args.push('--model', job.model)
    if (job.effort) args.push('--effort', job.effort)
    writeFileSync(join(folder, 'system.txt'), job.system)

    const child = spawn(command, args, {
      ...OWN_GROUP,
      cwd: work,
      env: claudeEnv(command, ENV),
      stdio: 'pipe',
      windowsHide: true,
    })
    this.child = child
    endWithUs(child)
    child.stdin.on('error', () => {}) // it has ended, which is told below
    let rest = ''
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      const lines = (rest + text).split('\n')
      rest = lines.pop()!
      for (const line of lines) this.line(line)
    })
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.problem = (this.problem + text).slice(-MAX_PROBLEM)
    })
    child.on('error', error => this.end(error.message))
    child.on('close', code => this.end(this.problem.trim() || `Claude Code ended (${code})`))
  }

  async ask(job: LocalAiJob, onPiece: OnPiece): Promise<RoundAnswer> {
    const content = await this.withPictures(job.content)
    const results: [string, ToolResult][] = []
    for (const { id, content: given, isError } of job.results) {
      results.push([id, { content: asMcp(await this.withPictures(given)), isError: isError === true }])
    }
    if (this.ended) throw new Error(this.problem.trim() || 'Claude Code ended')
    const answer = new Promise<RoundAnswer>((resolve, reject) => {
      this.round = { resolve, reject, onPiece }
    })
    this.before = []
    this.timer = setTimeout(() => this.end('Claude Code did not answer in an hour'), ROUND_LIMIT)
    this.timer.unref()

    const last = results.at(-1)
    if (!last) {
      const line = { type: 'user', message: { role: 'user', content } }
      this.child?.stdin?.write(`${JSON.stringify(line)}\n`)
      return answer
    }
    last[1].content.push(...asMcp(content))
    for (const [id, result] of results) {
      if (result.content.length === 0) result.content.push({ type: 'text', text: '(nothing)' })
      const held = this.waiting.get(id)
      this.waiting.delete(id)
      if (held) held(result)
      else this.ready.set(id, result)
    }
    return answer
  }

  private async withPictures(blocks: JsonRecord[]): Promise<JsonRecord[]> {
    const whole: JsonRecord[] = []
    for (const block of blocks) {
      const source = block.type === 'image' && isRecord(block.source) ? block.source : {}
      const file = source.type === 'file' ? asString(source.file_id) : ''
      if (!file.startsWith('local:')) {
        whole.push(block)
        continue
      }
      const { type, data } = await this.options.image(file)
      whole.push({ type: 'image', source: { type: 'base64', media_type: type, data } })
    }
    return whole
  }

  private call(id: string, answer: (result: ToolResult) => void) {
    const known = this.ready.get(id)
    this.ready.delete(id)
    if (known) answer(known)
    else if (this.ended) answer(STOPPED)
    else this.waiting.set(id, answer)
  }

  private line(text: string) {
    let line: unknown
    try {
      line = JSON.parse(text)
    } catch {
      return // not for us
    }
    if (!isRecord(line)) return
    // What helpers of Claude Code say among themselves is no answer.
    if (line.type === 'stream_event' && isRecord(line.event) && !line.parent_tool_use_id) {
      return this.event(line.event)
    }
    if (line.type !== 'result') return
    if (this.closingLines > 0) {
      this.closingLines--
      return
    }
    if (!this.round) return
    if (line.is_error) {
      const errors = line.errors === undefined ? '' : JSON.stringify(line.errors)
      return this.fail(asString(line.result) || errors || 'Claude Code failed')
    }
    if (this.message) this.finish()
    else this.fail('Claude Code answered nothing')
  }

  private event(event: JsonRecord) {
    if (event.type === 'message_start') {
      if (this.message) this.before.push(...this.message.content.filter(Boolean))
      const { model, usage } = isRecord(event.message) ? event.message : {}
      const own = isRecord(usage) ? { ...usage } : {}
      this.message = {
        ...{ model, content: [], parts: [], usage: own },
        ...{ stop_reason: null, stop_details: undefined },
      }
      return
    }
    const { message } = this
    if (!message) return
    const index = Number(event.index)
    const block = message.content[index]
    const delta = isRecord(event.delta) ? event.delta : {}
    switch (event.type) {
      case 'content_block_start': {
        const { caller: _caller, ...started } = isRecord(event.content_block) ? event.content_block : {}
        if (started.type === 'tool_use' && asString(started.name).startsWith(PREFIX)) {
          started.name = asString(started.name).slice(PREFIX.length)
        }
        message.content[index] = started
        message.parts[index] = ''
        return
      }
      case 'content_block_delta':
        if (block) this.grow(block, index, delta)
        return
      case 'content_block_stop':
        if (block?.type === 'tool_use' && message.parts[index]) block.input = inputOf(message.parts[index])
        return
      case 'message_delta':
        message.stop_reason = delta.stop_reason ?? null
        message.stop_details = delta.stop_details
        if (isRecord(event.usage)) Object.assign(message.usage, event.usage)
        return
      case 'message_stop':
        if (!ENDS.includes(asString(message.stop_reason))) return
        // After a tool call the turn goes on.
        if (message.stop_reason !== 'tool_use') this.closingLines++
        this.finish()
    }
  }

  private grow(block: JsonRecord, index: number, delta: JsonRecord) {
    const more = (field: string) => {
      const text = asString(delta[field])
      block[field] = asString(block[field]) + text
      return text
    }
    if (delta.type === 'text_delta') this.round?.onPiece('text', more('text'))
    else if (delta.type === 'thinking_delta') this.round?.onPiece('thinking', more('thinking'))
    else if (delta.type === 'signature_delta') more('signature')
    else if (delta.type === 'input_json_delta') this.message!.parts[index] += asString(delta.partial_json)
  }

  private finish() {
    const { round, message } = this
    if (!round || !message) return
    this.closeRound()
    const { parts: _parts, stop_details, content, ...said } = message
    round.resolve({
      ...said,
      content: [...this.before, ...content.filter(Boolean)],
      ...(stop_details !== undefined && stop_details !== null && { stop_details }),
    })
    if (!this.job.keep) this.end('done')
  }

  private fail(reason: string) {
    const { round } = this
    this.closeRound()
    round?.reject(new Error(reason.slice(0, MAX_REASON)))
  }

  private closeRound() {
    clearTimeout(this.timer)
    this.round = null
    this.message = null
  }

  end(reason = 'stopped') {
    if (this.ended) return
    this.ended = true
    this.fail(reason)
    this.stopProgram()
    for (const answer of this.waiting.values()) answer(STOPPED)
    this.waiting.clear()
    this.mcp?.close()
    this.clear()
    this.onEnd()
  }

  private isRunning() {
    const { child } = this
    return child?.pid !== undefined && child.exitCode === null && child.signalCode === null
  }

  private stopProgram() {
    const { child } = this
    if (!child || !this.isRunning()) return
    child.kill('SIGTERM')
    const kill = setTimeout(() => child.kill('SIGKILL'), UNTIL_KILLED_MS)
    kill.unref()
    child.once('close', () => {
      clearTimeout(kill)
      this.clear() // Windows keeps the folder that a program works in
    })
  }

  private clear() {
    try {
      rmSync(this.folder, { recursive: true, force: true, maxRetries: 3 })
    } catch (error) {
      if (!this.isRunning()) report('Clearing a conversation away', error)
    }
  }
}

const STOPPED: ToolResult = { content: [{ type: 'text', text: 'stopped' }], isError: true }

/** Two ids never share a folder, and none is the folder of them all: each is removed whole. */
function folderName(session: string): string {
  const plain = session.replace(/[^\w-]/g, '')
  if (plain === session && plain) return plain
  return `${plain}-${createHash('sha256').update(session).digest('hex').slice(0, 12)}`
}

function asMcp(blocks: JsonRecord[]): ToolBlock[] {
  return blocks.flatMap((block): ToolBlock[] => {
    if (block.type === 'text') return [{ type: 'text', text: asString(block.text) }]
    const source = block.type === 'image' && isRecord(block.source) ? block.source : {}
    const data = asString(source.data)
    return data ? [{ type: 'image', data, mimeType: asString(source.media_type) || 'image/jpeg' }] : []
  })
}

function inputOf(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return {} // the tool says what it misses
  }
}

/** Foreign: from the server. */
export function jobOf(raw: unknown): LocalAiJob | null {
  if (!isRecord(raw) || typeof raw.id !== 'string' || typeof raw.session !== 'string') return null
  const blocks = (value: unknown) => asList(value).filter(isRecord)
  const { id, session, model, effort } = raw
  return {
    ...{ id, session, first: raw.first === true, keep: raw.keep === true, system: asString(raw.system) },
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
