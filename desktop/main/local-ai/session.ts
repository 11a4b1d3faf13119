// One conversation of the server's agent with the Claude Code of this computer. A round begins with the member's words,
// or with the results of the tools that were called in the round before, and ends with Claude Code's next message.

import { createHash } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { asString, isRecord, messageOf } from '../../../shared/narrow'
import { report } from '../base/report'
import { claudeEnv } from './claudeCode'
import { lineOf } from './claudeLines'
import { type FetchPicture, type LocalAiJob, toolBlocks, withPictures } from './localAiJob'
import { type Program, startProgram } from './startProgram'
import { createStreamedAnswer, type OnPiece, type RoundAnswer } from './streamedAnswer'
import { SERVER_NAME, startToolServer, type ToolResult, type ToolServer } from './toolServer'

export type SessionOptions = {
  /** The path of Claude Code. */
  command: string
  /** Every conversation has its folder in here. */
  dir: string
  image: FetchPicture
}

/**
 * The one answer being waited for; it is taken out before it is resolved or rejected, so it is
 * settled once.
 */
type Round = {
  said: ReturnType<typeof createStreamedAnswer>
  resolve: (answer: RoundAnswer) => void
  reject: (error: Error) => void
}

/**
 * 60 × 60,000 ms, which is one hour.
 */
const ROUND_LIMIT = 60 * 60_000
const MAX_PROBLEM = 1000
const MAX_REASON = 500

/**
 * A tool call stays open until the next round brings its result, so its limit is 24 hours, far
 * beyond that of a round.
 */
const ENV = {
  ENABLE_TOOL_SEARCH: 'false',
  MCP_TOOL_TIMEOUT: String(24 * ROUND_LIMIT),
  MAX_MCP_OUTPUT_TOKENS: '1000000',
  CLAUDE_CODE_MAX_OUTPUT_TOKENS: '128000',
  DISABLE_AUTO_COMPACT: '1',
}

/**
 * Keeps one program of Claude Code running over several rounds. A round that ends with tool calls
 * leaves them unanswered: `call` holds each one until the next `ask` brings its result, and the
 * program then goes on by itself. Rounds follow one another, since there is room for only one at a
 * time.
 */
export class Session {
  private program: Program | null = null
  private round: Round | null = null
  private timer: NodeJS.Timeout | undefined
  /** Tool calls without a result, and results whose call is still on its way. */
  private waiting = new Map<string, (result: ToolResult) => void>()
  /**
   * A result is kept here when it arrives before the call it belongs to.
   */
  private ready = new Map<string, ToolResult>()
  private mcp: ToolServer | null = null
  /**
   * The last part of the program's complaints, told as the reason when it ends without an error of
   * its own.
   */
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

  /**
   * When starting fails, the session is ended before the error is passed on, so the folder is
   * cleared and `onEnd` has run by the time the caller hears of it.
   */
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
    // A job without tools gets no tool server and no config for one.
    if (tools.length > 0) {
      this.mcp = await startToolServer(tools, (id, answer) => this.call(id, answer))
      const config = { mcpServers: { [SERVER_NAME]: { type: 'http', url: this.mcp.url } } }
      const file = join(folder, 'mcp.json')
      // Holds the address of the tool server, so only the user's own account may read it.
      writeFileSync(file, JSON.stringify(config), { mode: 0o600 })
      args.push('--mcp-config', file, '--allowedTools', `mcp__${SERVER_NAME}`)
    }
    if (job.model) args.push('--model', job.model)
    if (job.effort) args.push('--effort', job.effort)
    writeFileSync(join(folder, 'system.txt'), job.system)

    this.program = startProgram(
      { command, args, cwd: work, env: claudeEnv(command, ENV) },
      {
        line: text => this.line(text),
        complaint: text => {
          this.problem = (this.problem + text).slice(-MAX_PROBLEM)
        },
        end: ({ code, error }) => {
          // Does nothing when the session was ended before and stopped the program itself; the
          // clearing after it then runs a second time.
          this.end(error || this.problem.trim() || `Claude Code ended (${code})`)
          this.clear() // Windows keeps the folder that a program works in
        },
      },
    )
  }

  /**
   * Pictures are fetched before the round opens: they do not count towards its hour, and a failure
   * among them leaves no round behind.
   */
  async ask(job: LocalAiJob, onPiece: OnPiece): Promise<RoundAnswer> {
    const content = await withPictures(job.content, this.options.image)
    const results: [string, ToolResult][] = []
    for (const { id, content: given, isError = false } of job.results) {
      results.push([id, { content: toolBlocks(await withPictures(given, this.options.image)), isError }])
    }
    // The program may have ended while the pictures were fetched, and nothing would then settle
    // the new round.
    if (this.ended) throw new Error(this.problem.trim() || 'Claude Code ended')
    const answer = new Promise<RoundAnswer>((resolve, reject) => {
      this.round = { said: createStreamedAnswer(onPiece), resolve, reject }
    })
    // Ends the whole session, not just the round, as the program may still be busy. `unref` keeps
    // the timer from holding the app open.
    this.timer = setTimeout(() => this.end('Claude Code did not answer in an hour'), ROUND_LIMIT)
    this.timer.unref()

    const last = results.at(-1)
    if (!last) {
      const line = { type: 'user', message: { role: 'user', content } }
      this.program?.input.write(`${JSON.stringify(line)}\n`)
      return answer
    }
    // Words that come together with results travel inside the last result, because the program is
    // waiting for its tools and not for a message.
    last[1].content.push(...toolBlocks(content))
    for (const [id, result] of results) {
      if (result.content.length === 0) result.content.push({ type: 'text', text: '(nothing)' })
      // The call may be waiting already or still be on its way; in the second case `call` finds
      // the result in `ready`.
      const held = this.waiting.get(id)
      this.waiting.delete(id)
      if (held) held(result)
      else this.ready.set(id, result)
    }
    return answer
  }

  /**
   * A result that is already there goes out even after the end; otherwise an ended session answers
   * at once, so that no call is left hanging.
   */
  private call(id: string, answer: (result: ToolResult) => void) {
    const known = this.ready.get(id)
    this.ready.delete(id)
    if (known) answer(known)
    else if (this.ended) answer(STOPPED)
    else this.waiting.set(id, answer)
  }

  private line(text: string) {
    const line = lineOf(text)
    if (!line) return
    if (line.type === 'stream_event' && isRecord(line.event)) {
      // What helpers of Claude Code say among themselves is no answer.
      const ended = line.parent_tool_use_id ? null : this.round?.said.event(line.event)
      if (!ended) return
      // The round is finished by the message itself, and the `result` line that follows must not
      // finish the next one. An ordinary end raises the count to 1, and that line brings it back
      // to 0.
      if (ended !== 'tool_use') this.closingLines++ // after a tool call the turn goes on
      return this.finish()
    }
    if (line.type !== 'result') return
    if (this.closingLines > 0) {
      this.closingLines--
      return
    }
    // Reached when no finished message accounts for this line, as when the program fails before it
    // has answered.
    if (!line.is_error) return this.finish()
    const errors = line.errors === undefined ? '' : JSON.stringify(line.errors)
    this.fail(asString(line.result) || errors || 'Claude Code failed')
  }

  private finish() {
    const answer = this.round?.said.whole()
    if (!answer) return this.fail('Claude Code answered nothing')
    this.closeRound()?.resolve(answer)
    // A conversation that is not to be kept ends with its first answer.
    if (!this.job.keep) this.end('done')
  }

  /**
   * Closes the round and not the session; without an open round nothing happens.
   */
  private fail(reason: string) {
    this.closeRound()?.reject(new Error(reason.slice(0, MAX_REASON)))
  }

  private closeRound() {
    const { round } = this
    clearTimeout(this.timer)
    this.round = null
    return round
  }

  /**
   * `ended` is set first, because stopping the program leads back here. Held calls are answered
   * before the tool server closes, so that they still get a reply.
   */
  end(reason = 'stopped') {
    if (this.ended) return
    this.ended = true
    this.fail(reason)
    this.program?.stop()
    for (const answer of this.waiting.values()) answer(STOPPED)
    this.waiting.clear()
    this.mcp?.close()
    this.clear()
    this.onEnd()
  }

  private clear() {
    try {
      rmSync(this.folder, { recursive: true, force: true, maxRetries: 3 })
    } catch (error) {
      // While the program runs the folder may be in use, and the clearing is tried again when it
      // ends. Only a failure after that is worth a report.
      if (!this.program?.isRunning()) report('Clearing a conversation away', error)
    }
  }
}

const STOPPED: ToolResult = { content: [{ type: 'text', text: 'stopped' }], isError: true }

/** Two ids never share a folder, and none is the folder of them all: each is removed whole. */
function folderName(session: string): string {
  // `abc` stays `abc`, while `ab/c` becomes `abc-` with twelve hex digits of its hash. An id such
  // as `..` leaves nothing plain and gets a dash and the digits.
  const plain = session.replace(/[^\w-]/g, '')
  if (plain === session && plain) return plain
  return `${plain}-${createHash('sha256').update(session).digest('hex').slice(0, 12)}`
}
