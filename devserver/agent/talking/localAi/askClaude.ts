// Lets the AI on the member's computer do what the scripted agent does otherwise: answer a chat, or make an effect.

import { asList, asString, isRecord, type JsonRecord } from '../../../../shared/narrow'
import type { Project } from '../../../projects'
import { languageOf } from '../../../work'
import type { ToolAnswer } from '../../events'
import { type Hand, RunFailure, type Script } from '../../runs'
import { chatInstructions, makeInstructions } from './instructions'
import type { Block, LocalAi, Result, Talk, ToolFacts } from './relay'
import { toolsFor } from './tools'

/**
 * Taken from `open` itself, so it follows the relay; chats.ts passes the whole call.
 */
type Owner = Parameters<LocalAi['open']>[0]
export type Asked = { localAi: LocalAi; owner: Owner; body: JsonRecord }
type Picture = { type: string; data: string }

/**
 * Counts asks: the first one stands before the loop and the loop adds up to 199.
 */
const mostRounds = 200
/**
 * Must name the same folders as projectFolder in answerChat.ts.
 */
const hubFolders = { get: 'Plumcast', add: 'Dabcast' }

const text = (words: string): Block => ({ type: 'text', text: words })
const image = ({ type, data }: Picture): Block => ({
  type: 'image',
  source: { type: 'base64', media_type: type, data },
})

/**
 * A field that is empty or no string is left out altogether, so spreading this into `open` never
 * sets a blank model or effort.
 */
const aiOf = ({ ai }: JsonRecord) => {
  const { model, effort } = isRecord(ai) ? ai : {}
  return {
    ...(typeof model === 'string' && model && { model }),
    ...(typeof effort === 'string' && effort && { effort }),
  }
}

/** The scripted agent stays the answer for whoever has no AI here, or chose the scripted one. */
export const isForClaude = ({ localAi, owner, body }: Asked) =>
  localAi.answersFor(owner) && !aiOf(body).model?.toString().startsWith('scripted')

/** Own tools of this server, beside those of the computer. */
type Own = Record<string, (input: JsonRecord) => Promise<Pick<Result, 'content' | 'isError'>>>

/**
 * Asks, runs the tools that the answer calls for, sends their results and asks again, until an
 * answer calls no tool or `isOver` says so. The words reach the member piece by piece through
 * `heard`, so nothing is returned.
 */
async function converse(hand: Hand, talk: Talk, first: Block[], own: Own, isOver: () => boolean) {
  const stop = () => talk.end()
  hand.signal.addEventListener('abort', stop, { once: true })
  try {
    const heard = (kind: string, piece: string) =>
      hand.piece(kind === 'thinking' ? 'thinking' : 'text', piece)
    // Ends the wait as soon as the talk goes off, even if a tool or the AI never answers.
    const unlessOff = <T>(work: Promise<T>) => Promise.race([work, talk.off])
    let answer = await unlessOff(talk.ask({ content: first }, heard))
    for (let round = 1; round < mostRounds; round++) {
      // A stop may have come while the last answer was awaited; no further tool should start then.
      hand.signal.throwIfAborted()
      const calls = answer.filter(({ type }) => type === 'tool_use')
      if (calls.length === 0) return
      // All calls of one answer run at the same time, and each result carries the id of its call
      // so that the AI can match them. Order between them can't be relied on.
      const answers = calls.map(async ({ id, name, input }) => {
        const [tool, given] = [asString(name), isRecord(input) ? input : {}]
        // Own tools come first; a name not found there goes to the computer. A refusal from
        // tryTool becomes a result the AI can read, while a throw from an own tool ends the talk.
        const result = await (own[tool]?.(given) ?? hand.tryTool(tool, given).then(told))
        return { id: asString(id), ...result }
      })
      const results = await unlessOff(Promise.all(answers))
      // Once the work is done the results aren't sent, as that would start another round.
      if (isOver()) return
      answer = await unlessOff(talk.ask({ content: [], results }, heard))
    }
    // Reached when the rounds are used up, whatever the last answer held.
    throw new RunFailure('cost-cap')
  } finally {
    // Runs on each way out. After a stop the talk is ended a second time here, so `end` has to
    // bear that.
    hand.signal.removeEventListener('abort', stop)
    talk.end()
  }
}

/**
 * An error is passed on as a result marked `isError`, so that the AI can try something else and
 * the run goes on. Words come first, then the value, then each picture after its label.
 */
function told({ ok, text: words, value, images, error }: ToolAnswer): Pick<Result, 'content' | 'isError'> {
  if (!ok) return { content: [text(error || 'it failed')], isError: true }
  const said = [words, value === null ? '' : readable(value)].filter(Boolean).join('\n')
  return {
    isError: false,
    content: [
      ...(said ? [text(said)] : []),
      ...images.flatMap(({ type, data, label }) => [
        ...(label ? [text(label)] : []),
        image({ type, data: data.toString('base64') }),
      ]),
    ],
  }
}

const longText = 200

/** Reports and sources stand by themselves: inside of JSON they are hard to read, and harder to edit. */
function readable(value: unknown): string {
  const texts: string[] = []
  // Strings of 200 characters or more, or with a line break inside, move below the JSON under
  // their key. "ok\n" stays in place, since its break goes with the trim. Just the key is named,
  // not its path, so two long texts with the same key get the same heading.
  const facts = JSON.stringify(value, (name, inner) => {
    if (typeof inner !== 'string' || (inner.length < longText && !inner.trim().includes('\n'))) return inner
    texts.push(`\n--- ${name} ---\n${inner}`)
    return 'see below'
  })
  // An undefined value has no JSON and joins to an empty string, which told() then drops.
  return [facts, ...texts].join('\n')
}

export type ChatAsked = Asked & {
  words: string
  images: Picture[]
  project: Project | undefined
  result: unknown
  /** What was said before, the oldest first. */
  before: { role: string; text: string }[]
}

/**
 * The AI gets no memory from earlier runs, so the project, the open effect, the styles and what
 * was said are written out at the start. Facts that are missing are filtered away.
 */
export function claudeChat(asked: ChatAsked): Script {
  const { localAi, owner, body, project, result, before, images, words } = asked
  return async hand => {
    const focus = isRecord(body.focus) ? asString(body.focus.folder) : ''
    const styles = asList(isRecord(result) ? result.styles : null).filter(isRecord)
    const about = [
      project && `The chat is about the project "${hubFolders[project.hub]}/${project.name}".`,
      focus && `The member has "${focus}" open.`,
      styles.length > 0 &&
        `Its styles, with the effects made of them (fx:id#class): ${JSON.stringify(styles.map(({ title, effect }) => ({ title, effect })))}`,
      before.length > 0 &&
        `Said before:\n${before.map(({ role, text: said }) => `${role === 'ai' ? 'You' : 'Member'}: ${said}`).join('\n')}`,
      `Answer in ${languageOf(body.names) === 'zh' ? 'Chinese' : 'English'}, unless the member writes in another language.`,
    ].filter(Boolean)
    const talk = localAi.open(owner, {
      system: chatInstructions(),
      tools: toolsFor(owner.member),
      ...aiOf(body),
    })
    // The member's words come last, after facts and pictures. A message may hold pictures alone,
    // and then a short sentence takes the place of the words.
    const first = [text(about.join('\n\n')), ...images.map(image), text(words || 'See the pictures.')]
    // No own tools and nothing to fulfil: the chat is over when an answer calls no tool.
    await converse(hand, talk, first, {}, () => false)
  }
}

/**
 * Handled by `finish` in claudeMake, not by the computer; the name must match the key given to
 * converse. What the AI passes in is kept as the words of the effect.
 */
const finishTool: ToolFacts = {
  name: 'finish',
  description: 'Says that the effect is done. Answers what is missing, if anything is.',
  input_schema: {
    type: 'object',
    properties: {
      tags: { type: 'array', items: { type: 'string' }, description: 'Chinese keywords.' },
      tagsEn: {
        type: 'array',
        items: { type: 'string' },
        description: 'The same in English, in the same order.',
      },
      names: {
        type: 'object',
        description: "The effect's name in both languages.",
        properties: { zh: { type: 'string' }, en: { type: 'string' } },
        required: ['zh', 'en'],
      },
      kind: { type: 'string', enum: ['regular', 'flower', 'other'] },
    },
    required: ['tags', 'tagsEn', 'names', 'kind'],
  },
}

export type MakeAsked = Asked & { project: Project; style: JsonRecord; found: { segments: JsonRecord[] } }

/**
 * The effect is begun before the AI is asked, so the AI has a folder to work in. The make counts
 * as done only when `finish` has accepted it.
 */
export function claudeMake({ localAi, owner, body, project, style, found }: MakeAsked): Script {
  return async hand => {
    const title = asString(style.title)
    const video = isRecord(body.video) ? body.video : {}
    const folder = `${hubFolders[project.hub]}/${project.name}`
    const { width, height, fps } = video
    const { json } = await hand.tool('new_effect', {
      name: title,
      origin: { kind: 'made', project: project.id, style: style.id },
      canvas: { width, height, fps },
    })
    const effect = { id: asString(json.id), folder: asString(json.folder) }
    // Told right away, so the run knows its effect even if the AI fails later. `finish` tells it
    // again with class and words.
    hand.made(effect)
    const names = languageOf(body.names)
    // Matched by the exact title; without a match the line about the finder is left out.
    const segment = found.segments.find(one => one.title === title)
    // A text that only repeats the title says nothing new and is not passed on as a wish.
    const wish = asString(body.text).trim()
    const about = [
      `Make the effect "${title}" of the project "${folder}" in "${effect.folder}", which has just been begun.`,
      `The video: ${JSON.stringify(video)}. Where the effect is, in seconds: ${JSON.stringify(body.spans ?? [])}.`,
      segment && `What the finder noted, boxes as fractions of the picture: ${JSON.stringify(segment)}`,
      `Write all names and the summary in ${names === 'zh' ? 'Chinese' : 'English'} (names: "${names}").`,
      wish && wish !== title && `The member wishes: ${wish}`,
    ].filter(Boolean)

    // Set by `finish` alone and read in two places: by converse to leave the loop, and at the end
    // to tell success from an AI that simply stopped.
    let isDone = false
    /** The phases are told by what is done: the member sees them as steps. */
    const tryTool = hand.tryTool
    // A copy with one method replaced. `finish` uses the plain `hand`, so its own render doesn't
    // set the phase back from "check" to "refine".
    const watched: Hand = {
      ...hand,
      async tryTool(name, input) {
        if (name === 'write_file' || name === 'edit_file') hand.phase('write')
        const answer = await tryTool(name, input)
        // Refining begins with the first render that shows something; an empty picture still
        // belongs to writing.
        if (name === 'render' && answer.ok && asList(answer.json.times).some(isDrawn)) hand.phase('refine')
        return answer
      },
    }
    async function finish(input: JsonRecord) {
      hand.phase('check')
      // What is missing goes back as an error, so the AI can mend it and call `finish` again.
      const missing = await whatIsMissing(hand, effect.folder)
      if (missing) return { content: [text(missing)], isError: true }
      const { text: template } = await hand.tool('read_file', { path: `${effect.folder}/template.json` })
      // Read from the file as it now stands, not taken from what the AI says.
      const cls = firstClass(template)
      if (!cls) return { content: [text('template.json has no type in "effects"')], isError: true }
      hand.phase('serve')
      hand.made({ ...effect, class: cls, words: JSON.stringify(input) })
      // Comes last: if a step above throws, the effect stays unfinished.
      isDone = true
      return { content: [text('done')], isError: false }
    }
    const talk = localAi.open(owner, {
      system: makeInstructions(),
      tools: [...toolsFor(owner.member), finishTool],
      ...aiOf(body),
    })
    await converse(watched, talk, [text(about.join('\n\n'))], { finish }, () => isDone)
    // An AI that stops calling tools ends converse without an error, so that case has to fail
    // here.
    if (!isDone) throw new RunFailure('extract-unfinished', 'the AI ended before the effect was done')
  }
}

const isDrawn = (time: unknown) => isRecord(time) && isRecord(time.drawn)

/**
 * Checks in the order in which one needs the other, and names the first thing missing; null means
 * nothing is.
 */
async function whatIsMissing(hand: Hand, effect: string): Promise<string | null> {
  const built = await hand.tryTool('build', { effect })
  // `built.ok` says that the tool ran, `json.ok` that the effect builds; both are needed.
  if (!built.ok || built.json.ok !== true) {
    return `It does not build: ${built.error || JSON.stringify(built.json.errors)}`
  }
  const drawn = await hand.tryTool('render', { effect })
  if (!drawn.ok) return `It cannot be drawn: ${drawn.error}`
  // One drawn time is enough: of two times with one drawn, the answer is null.
  return asList(drawn.json.times).some(isDrawn) ? null : 'It draws nothing in the middle of its cues.'
}

/**
 * Takes the first entry of "effects". An empty list or an entry that is no record gives an empty
 * string.
 */
function firstClass(template: string): string {
  try {
    const [type] = asList(JSON.parse(template).effects)
    return isRecord(type) ? asString(type.class) : ''
  } catch {
    // Broken JSON ends the same way, so `finish` can tell the AI and the run doesn't fail.
    return ''
  }
}
