// The chats about projects and effects. A member's message starts a run of the agent; what the run said and did
// becomes the answer under it, and can be taken back as a whole.

import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asList, asString, isNumber, isRecord, type JsonRecord } from '../../../shared/narrow'
import type { AgentFacts, ChatChip, ChatMessage } from '../../../shared/server/chat'
import { openRecords } from '../../files'
import type { ServerParts } from '../../parts'
import { badRequest, notFound, Refusal } from '../../refusal'
import { type Call, fileAnswer, type Routes } from '../../routes'
import { languageOf, taskIdOf } from '../../work'
import type { AgentRuns, Run } from '../runs'
import { makeEffect } from '../writing/makeEffect'
import { answerChat } from './answerChat'
import { claudeChat, claudeMake, isForClaude } from './localAi/askClaude'
import type { LocalAi } from './localAi/relay'

/**
 * The picked fields are required even where AgentFacts leaves them open, so the code below can
 * spread facts and read `events` or `attached` without checks.
 */
type TurnFacts = Required<
  Pick<AgentFacts, 'turn' | 'run' | 'canUndo' | 'attached' | 'changes' | 'tries' | 'events'>
> &
  AgentFacts
/**
 * What is stored is wider than what is sent: read() takes `session` and `asked` off before a
 * message leaves.
 */
type Message = ChatMessage & {
  session: number
  agent?: TurnFacts
  /** What the member asked for, to be asked again. */
  asked?: JsonRecord
  /** Makes are followed where their style is shown, not in the chat. */
  isMake?: true
}
/**
 * The id is the key that chatOf builds, "member.about.id". talk() cuts the project out of it and
 * the image route reads the member from it, so its form can't change in one place alone.
 */
type Chat = { id: string; messages: Message[] }

const turnPrice = 2
const makePrice = 20
const mostMakes = 8
const maxImages = 4
/**
 * Counted on the decoded bytes, 5,242,880 of them, not on the longer base64 text.
 */
const maxImageBytes = 5 * 1024 * 1024

export function createChats(parts: ServerParts, runs: AgentRuns, localAi: LocalAi): Routes {
  const { dataDir, rising, credits, works, projects } = parts
  const chats = openRecords<Chat>(join(dataDir, 'chats'))
  // Keyed by message id and filled just while a run goes on. It lives in memory, so a restart
  // empties it.
  const stops = new Map<number, () => void>()
  /** For each member, the effects being made. */
  const making = new Map<string, number>()
  const imageFile = (id: string) => join(dataDir, 'chat-images', id)

  // Runs don't outlive the process, so a message still marked running at the start has no run
  // behind it. Left so, it would make post() refuse each new message of that chat with
  // "chat-running". As failed, a chat message can be retried.
  for (const chat of chats.all()) {
    const lost = chat.messages.filter(({ status }) => status === 'running')
    for (const message of lost)
      Object.assign(message, { status: 'failed', endReason: 'lost', errorCode: 'lost' })
    if (lost.length > 0) chats.put(chat)
  }

  // The member's id is part of the key, so two members who talk about the same pack have separate
  // chats. A chat that doesn't exist yet is made in memory and stored by the first put, so reading
  // alone leaves no record.
  function chatOf(call: Call): Chat {
    const { about } = call.params
    if (about !== 'projects' && about !== 'packs') throw notFound()
    const id = about === 'projects' ? projects.own(call).id : call.params.id!
    const key = `${call.member.id}.${about}.${id}`
    return chats.get(key) ?? { id: key, messages: [] }
  }
  function messageOf(chat: Chat, { params }: Call): Message {
    // A message id that isn't a number becomes NaN, which equals no id, and so ends as not found.
    const message = chat.messages.find(({ id }) => id === Number(params.message))
    if (!message) throw notFound()
    return message
  }

  function read(call: Call) {
    const { messages } = chatOf(call)
    const shown = messages.filter(({ isMake }) => !isMake)
    // Sessions 1, 1 and 2 give 2; the leading 1 covers a chat without messages. A query that is
    // missing, 0 or no number falls back to this.
    const latest = Math.max(1, ...shown.map(({ session }) => session))
    const session = Number(call.query.get('session')) || latest
    // Limits the live events alone; the messages of the session are sent whole each time.
    const after = Number(call.query.get('after')) || 0
    return {
      session,
      latest,
      messages: shown
        .filter(message => message.session === session)
        .map(({ asked: _asked, session: _session, ...message }) => {
          // Live events are added just while the message runs. Later the finished facts in `agent`
          // take their place.
          const run = message.status === 'running' ? message.agent?.run : undefined
          return { ...message, ...(run && { live: { run, events: runs.eventsAfter(run, after) } }) }
        }),
    }
  }

  async function post(call: Call) {
    const body = await call.json()
    const chat = chatOf(call)
    // Comes before anything is stored, held or started, so a refused app leaves no trace.
    parts.settings.refuseOldApp(call.device.appVersion)
    if (body.preset === 'make-effect') return make(call, chat, body)

    const attached = await keepImages(body)
    const text = asString(body.text)
    if (!text.trim() && attached.length === 0) throw badRequest()
    // One answer at a time in a chat; makes go on beside it and don't count.
    if (chat.messages.some(one => one.status === 'running' && !one.isMake)) {
      throw new Refusal(409, 'chat-running', '上一条消息还没有回答完。')
    }
    // The pictures are already files by now. Taking them out keeps the base64 out of the chat
    // record, and a retry finds them again through `attached`.
    const { images: _images, ...asked } = body
    // A session is no more than a number on messages, so a number not used before opens a new one.
    // Without a number the message joins the latest.
    const message: Message = {
      id: rising(),
      session: isNumber(body.session) ? body.session : read(call).latest,
      role: 'user',
      text,
      chips: asList(body.chips)
        .filter(isRecord)
        .map(({ kind, id, label }) => ({
          kind: asString(kind) as ChatChip['kind'],
          id: asString(id),
          label: asString(label),
        })),
      status: 'running',
      asked,
    }
    // Sets `message.agent` before it returns, which the next line relies on.
    talk(call, chat, message, attached, [])
    return { message: { id: message.id, run: message.agent!.run } }
  }

  /** Starts the run that answers a message, for the first time or again. */
  function talk(call: Call, chat: Chat, message: Message, attached: TurnFacts['attached'], tries: string[]) {
    const asked = message.asked ?? {}
    const names = languageOf(asked.names)
    // The price is held before the run begins and settled once in the `ended` handler, so each try
    // has a row of its own.
    const row = credits.hold(call.member.id, names === 'zh' ? '聊天' : 'Chat', turnPrice)
    const stop = new AbortController()
    // "m1.projects.p7" splits into "m1" and "p7". In a chat about a pack, project and result stay
    // undefined.
    const project = chat.id.includes('.projects.') ? projects.get(chat.id.split('.projects.')[1]!) : undefined
    const result = project && projects.contentOf(project.id).result
    const forClaude = { localAi, owner: call, body: asked }
    const script = isForClaude(forClaude)
      ? claudeChat({
          ...forClaude,
          words: message.text,
          project,
          result,
          before: saidBefore(chat, message),
          images: attached.map(({ id }) => keptImage(id)),
        })
      : answerChat({ text: message.text, asked, names, project, result })
    const { run, ended } = runs.start({ ...aboutRun(call, message), kind: 'chat' }, script, stop.signal)
    message.status = 'running'
    // factsOf leaves `attached` and `tries` empty, so they are put back here and again at the end.
    // Without that a retry would lose its pictures.
    message.agent = { ...factsOf(run), attached, tries }
    // A retried message is in the chat already and must not be added twice.
    if (!chat.messages.includes(message)) chat.messages.push(message)
    chats.put(chat)
    stops.set(message.id, () => stop.abort())
    // Stopped and failed runs arrive here too, told apart by `status`. The request was answered
    // long before, so the outcome reaches the member through read().
    void ended.then(done => {
      stops.delete(message.id)
      const isDone = done.status === 'done'
      // A finished answer settles for 1 of the 2 held.
      const end = isDone ? { state: 'done' as const, amount: 1 } : { state: 'stopped' as const }
      credits.settle(call.member.id, row, end)
      const facts = { ...factsOf(done), attached, tries }
      if (isDone) {
        // The last message event is the answer; a run that said nothing leaves an empty reply.
        const answer = facts.events.findLast(({ kind }) => kind === 'message')?.text ?? ''
        message.status = 'done'
        // The facts move to the reply, which is where undo is then offered. The question keeps a
        // bare copy so that the same changes aren't listed twice.
        message.agent = { ...facts, canUndo: false, events: [], changes: [], commands: [] }
        const { session } = message
        const reply = { id: rising(), session, role: 'ai', text: answer, chips: [], status: 'done' } as const
        // `as const` makes the chips of `reply` read-only, so a fresh list is given for the stored
        // message.
        chat.messages.push({ ...reply, chips: [], credits: 1, canUndo: facts.canUndo, agent: facts })
      } else {
        // Only a stop and a lost computer get a reason of their own; other failures are told by
        // `errorCode`. All facts stay on the question here, as there is no reply to carry them.
        const endReason =
          done.status === 'stopped' ? 'stopped' : done.code === 'mac-gone' ? 'lost' : undefined
        Object.assign(message, { status: 'failed', endReason, errorCode: done.code, agent: facts })
      }
      chats.put(chat)
    })
  }

  function keptImage(id: string) {
    // Just the id and name of a picture are kept, so its type has to be told from the bytes.
    const bytes = readFileSync(imageFile(id))
    return { type: pictureType(bytes), data: bytes.toString('base64') }
  }

  // Message 42 gives the turn "chat:42". A retry keeps the turn and gets a new run id, and undo()
  // hands this turn back to the app.
  const aboutRun = ({ member, device }: Call, { id }: Message) => ({
    member: member.id,
    device: device.id,
    turn: `chat:${id}`,
  })

  function make(call: Call, chat: Chat, body: JsonRecord) {
    if (call.params.about !== 'projects') throw badRequest()
    const project = projects.own(call)
    const { result } = projects.contentOf(project.id)
    const styles = asList(isRecord(result) ? result.styles : null).filter(isRecord)
    const style = styles.find(({ id }) => id === body.style)
    if (!style) throw new Refusal(404, 'no-style', '没有这个样式。')
    // Counted for the member over all projects. With 8 under way the ninth is refused, before a
    // work is started.
    const underWay = making.get(call.member.id) ?? 0
    if (underWay >= mostMakes) throw new Refusal(409, 'make-waits', '同时制作的特效太多，请稍等。')
    const work = works.start(call, {
      kind: 'make',
      project,
      title: asString(style.title),
      taskId: taskIdOf(body),
      part: isNumber(body.part) ? body.part : null,
      names: languageOf(body.names),
      hold: makePrice,
    })
    // Has no `asked`, so retry() refuses it, and `isMake` keeps it out of read(), saidBefore() and
    // the check for a running answer.
    const message: Message = {
      id: rising(),
      session: 1,
      role: 'user',
      text: asString(body.text),
      chips: [],
      status: 'running',
      isMake: true,
    }
    const about = { project, style, found: projects.foundIn(project.id), body }
    const forClaude = { localAi, owner: call, body }
    // The AI on the computer makes the effect only if the request says `local` and isForClaude
    // agrees; otherwise the scripted maker does.
    const script =
      body.local === true && isForClaude(forClaude)
        ? claudeMake({ ...forClaude, ...about })
        : makeEffect(about)
    let used = 1
    const { run, ended } = runs.start(
      { ...aboutRun(call, message), kind: 'make', id: work.id },
      script,
      work.signal,
      count => {
        // One credit to begin with and one more for every four counted, up to the price held: 3
        // gives 1, 4 gives 2, 10 gives 3, and from 76 on it stays 20.
        used = Math.min(makePrice, 1 + Math.floor(count / 4))
        work.used(used)
      },
    )
    message.agent = factsOf(run)
    chat.messages.push(message)
    chats.put(chat)
    stops.set(message.id, work.stop)
    // Nothing is awaited between reading `underWay` and this line, so no other make can slip in
    // and be left out of the count.
    making.set(call.member.id, underWay + 1)
    void ended.then(done => {
      stops.delete(message.id)
      // Read anew, because other makes may have begun or ended since; `underWay` would be out of
      // date.
      making.set(call.member.id, (making.get(call.member.id) ?? 1) - 1)
      if (done.status === 'done') work.done(used)
      else if (done.status === 'stopped') work.stop()
      else work.fail(done.error ?? done.code ?? 'failed')
      message.status = done.status === 'done' ? 'done' : 'failed'
      // The steps are dropped once the make is over, while its changes and effect stay.
      message.agent = { ...factsOf(done), events: [] }
      chats.put(chat)
    })
    return { message: { id: message.id, run: run.id } }
  }

  async function keepImages(body: JsonRecord): Promise<TurnFacts['attached']> {
    const images = asList(body.images).filter(isRecord)
    // Entries that are no records were dropped before, so they don't count towards the 4.
    if (images.length > maxImages) throw new Refusal(400, 'too-many-images', '图片太多了。')
    const kept: TurnFacts['attached'] = []
    for (const { type, data, name } of images) {
      if (!/^image\/(png|jpeg|webp)$/.test(asString(type))) {
        throw new Refusal(400, 'image-type', '不支持这种图片。')
      }
      const bytes = Buffer.from(asString(data), 'base64')
      // Node skips characters that aren't base64 instead of throwing, so nonsense can end as zero
      // bytes.
      if (bytes.length === 0) throw new Refusal(400, 'image-empty', '图片是空的。')
      if (bytes.length > maxImageBytes) throw new Refusal(413, 'image-too-big', '图片太大了。')
      const id = `ci_${randomUUID()}`
      await mkdir(join(dataDir, 'chat-images'), { recursive: true })
      await writeFile(imageFile(id), bytes)
      kept.push({ id, name: asString(name) })
    }
    return kept
  }

  function retry(call: Call) {
    const chat = chatOf(call)
    const message = messageOf(chat, call)
    // Makes and replies have no `asked`, and a message that runs or is done can't be asked again.
    if (message.role !== 'user' || message.status !== 'failed' || !message.asked) throw badRequest()
    // The run that failed joins the earlier ones: tries [a] and run b give [a, b].
    const { attached = [], tries = [], run } = message.agent ?? {}
    // Marks of the former try would otherwise show on the new one, and a left `undone` would keep
    // its changes from being undone.
    for (const name of ['endReason', 'errorCode', 'undone'] as const) delete message[name]
    talk(call, chat, message, attached, run ? [...tries, run] : tries)
  }

  // Puts nothing back itself: it marks the message and names the turn for the app to restore.
  // `restore` stays on the stored facts until restored() is called, so the app can still see it if
  // this answer got lost.
  function undo(call: Call) {
    const chat = chatOf(call)
    const message = messageOf(chat, call)
    const { agent } = message
    if (!agent?.canUndo || message.undone) throw new Refusal(409, 'cannot-undo', '这一步不能撤销。')
    message.undone = true
    message.canUndo = false
    Object.assign(agent, { canUndo: false, restore: true })
    chats.put(chat)
    return { restore: { turn: agent.turn } }
  }

  /** May come twice: the first answer may have been lost on its way. */
  function restored(call: Call) {
    const chat = chatOf(call)
    const { agent } = messageOf(chat, call)
    if (agent) delete agent.restore
    chats.put(chat)
  }

  function stop(call: Call) {
    const { id } = messageOf(chatOf(call), call)
    // Does nothing if the run has ended. The message changes its status in the `ended` handler,
    // not here.
    stops.get(id)?.()
  }

  return {
    member: {
      'GET /api/:about/:id/chat': read,
      'POST /api/:about/:id/chat': post,
      'POST /api/:about/:id/chat/:message/stop': stop,
      'POST /api/:about/:id/chat/:message/retry': retry,
      'POST /api/:about/:id/chat/:message/undo': undo,
      'POST /api/:about/:id/chat/:message/restored': restored,
      'GET /api/chat/images/:image': ({ member, params }) => {
        const id = params.image!
        // The dot matters: without it member "m1" would also match the chats of "m12".
        const isMine = ({ id: chat, messages }: Chat) =>
          chat.startsWith(`${member.id}.`) &&
          messages.some(({ agent }) => agent?.attached.some(one => one.id === id))
        if (!chats.all().some(isMine)) throw notFound()
        return fileAnswer(imageFile(id), 'image/png')
      },
    },
  }
}

/**
 * The first byte is enough to tell apart the three types that keepImages lets in: 0x52 is the "R"
 * of "RIFF", with which WebP begins.
 */
const pictureType = (bytes: Buffer) =>
  bytes[0] === 0xff ? 'image/jpeg' : bytes[0] === 0x52 ? 'image/webp' : 'image/png'

const mostSaid = 20
/**
 * The message itself is left out because on a retry it is in the chat already, and its words are
 * sent separately. Of 25 earlier ones the last 20 remain.
 */
const saidBefore = ({ messages }: Chat, message: Message) =>
  messages
    .filter(one => one !== message && one.session === message.session && !one.isMake && one.text)
    .slice(-mostSaid)
    .map(({ role, text }) => ({ role, text }))

/**
 * A run cut short can be undone even if it lists no changes. `attached` and `tries` aren't known
 * to a run, so talk() fills them in.
 */
const factsOf = ({ turn, id, changes, commands, events, effect, isCutShort = false }: Run): TurnFacts => ({
  turn,
  run: id,
  canUndo: changes.length > 0 || isCutShort,
  attached: [],
  changes,
  commands,
  tries: [],
  events,
  ...(effect && { effect: { id: effect.id, folder: effect.folder } }),
})
