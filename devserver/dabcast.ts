// Dabcast: chooses effects for the spoken lines of a video, from what each line says.

import { setTimeout as wait } from 'node:timers/promises'
import { effectLink } from '../shared/effectFormat'
import { asList, isNumber, isRecord, type JsonRecord } from '../shared/narrow'
import type { Language } from '../shared/vocabulary'
import { bestChoice, type Choice, type Library } from './library'
import type { MemberEffects } from './memberEffects'
import { type Projects, projectPrices } from './projects'
import { badRequest, type Routes } from './routes'
import type { Settings } from './settings'
import { languageOf, taskIdOf, type Works } from './work'

type Line = { id: string; start: number; end: number; text: string }

type DabcastParts = {
  projects: Projects
  works: Works
  library: Library
  memberEffects: MemberEffects
  settings: Settings
}

export function dabcastRoutes({ projects, works, library, memberEffects, settings }: DabcastParts): Routes {
  const choicesFor = (member: string): Choice[] => {
    const shared = library
      .entries()
      .filter(({ folder }) => !folder.startsWith('web:'))
      .flatMap(({ folder, classes }) =>
        Object.entries(classes).map(([cls, { title, kind, tags, effect }]) => ({
          element: `${folder}#${cls}`,
          title,
          kind,
          tags,
          hasEffect: effect !== undefined,
        })),
      )
    const known = new Set(shared.map(({ element }) => element))
    const own = memberEffects.of(member).map(({ id, cls, name, kind, tags }) => ({
      element: effectLink(id, cls),
      title: name,
      kind: kind || ('other' as const),
      tags,
      hasEffect: true,
    }))
    return [...own.filter(({ element }) => !known.has(element)), ...shared]
  }

  return {
    member: {
      'POST /api/projects/:id/analyze': async call => {
        const project = projects.own(call)
        const body = await call.json()
        const lines = asList(body.lines).filter(isLine)
        if (lines.length === 0) throw badRequest()
        const names = languageOf(body.names)
        const facts = {
          kind: 'add',
          project,
          taskId: taskIdOf(body),
          names,
          hold: projectPrices.add,
        } as const
        const work = works.start(call, facts)
        projects.change(project, { status: 'running', error: null, endReason: null, errorCode: undefined })

        const choose = async () => {
          await wait(settings.workMs * 1.5, undefined, { signal: work.signal })
          const result = chosen(lines, choicesFor(call.member.id), {
            language: languageOf(body.language),
            names,
          })
          work.done(projectPrices.add)
          projects.keepContent(project, { result, choices: null }, { status: 'done' })
        }
        choose().catch(error => {
          // Whoever stopped it has already said so in the project.
          if (work.signal.aborted) return
          work.fail('server')
          projects.endRun(project, 'error', '服务器出错了。')
          console.error(error)
        })
        return {}
      },
    },
  }
}

const isLine = (line: unknown): line is Line & JsonRecord =>
  isRecord(line) &&
  [line.id, line.text].every(text => typeof text === 'string') &&
  [line.start, line.end].every(isNumber)

export function chosen(
  lines: Line[],
  choices: Choice[],
  { language, names }: { language: Language; names: Language },
) {
  const videoTags = moodOf(lines)
  const flowers: Record<string, { element: string; needs: string[]; why: string }> = {}
  let plainLines = 0
  for (const line of lines) {
    const said = saidIn(line.text) ?? (++plainLines % 5 === 0 ? keyWord(line.text) : undefined)
    const choice = said && bestChoice(choices, ['flower'], said.needs) // stickers show words of their own, not the line's
    if (choice)
      flowers[line.id] = { element: choice.element, needs: said.needs, why: why(said, choice.title, names) }
  }
  const regular = bestChoice(choices, ['regular'], ['常规字幕', ...videoTags])?.element ?? null
  return { kind: 'add', language, lines, regular, videoTags, flowers }
}

type Said = {
  about: 'money' | 'number' | 'question' | 'call' | 'shout' | 'word'
  words: string
  needs: string[]
}

// Recognised speech has neither figures nor question marks: numbers are words there, and a question shows in how it
// begins.
const NUMBER_WORDS =
  '(?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|fifteen|twenty|thirty|forty|fifty|hundred|thousand|million)'
const SPOKEN_MONEY = new RegExp(`(?:${NUMBER_WORDS}[ -]?)+(?:dollars?|euros?|pounds?|bucks|cents)\\b`, 'i')
const SPOKEN_NUMBER = new RegExp(
  `(?:\\b${NUMBER_WORDS}[ -]?)+(?:percent|times|minutes?|hours?|days?|weeks?|months?|years?|people|steps?)\\b`,
  'i',
)
const SPOKEN_QUESTION =
  /^(?:(?:so|and|but) )?(?:how|what|why|who|when|where|which|do you|did you|have you|are you|can you)\b|^(?:为什么|怎么|什么|谁|哪|你知道)/i

function saidIn(text: string): Said | undefined {
  const money = /[$€£¥]\s?\d[\d.,]*|\d[\d.,]*\s?(元|块|美元|dollars?|euros?|bucks)/i.exec(text)
  if (money) return { about: 'money', words: money[0], needs: ['金额数字', '数字'] }
  // A counter has nothing to count where the number is a word.
  const price = SPOKEN_MONEY.exec(text)
  if (price) return { about: 'money', words: price[0], needs: ['关键词强调'] }
  const number = /\d[\d.,]*\s?[%％]?|百分之[一二三四五六七八九十百]+/.exec(text)
  if (number) return { about: 'number', words: number[0].trim(), needs: ['数字', '滚动数字'] }
  const count = SPOKEN_NUMBER.exec(text)
  if (count) return { about: 'number', words: count[0], needs: ['关键词强调'] }
  if (/[?？]\s*$|(吗|呢)$/.test(text) || SPOKEN_QUESTION.test(text))
    return { about: 'question', words: '', needs: ['提问'] }
  if (/\b(subscribe|follow|click|link below|sign up|buy now)\b|关注|点赞|订阅|下单|链接/i.test(text)) {
    return { about: 'call', words: '', needs: ['号召行动', '关键词强调'] }
  }
  if (/[!！]\s*$/.test(text)) return { about: 'shout', words: '', needs: ['关键词强调', '金句'] }
  return undefined
}

/** The longest word carries the most, as a rule. */
function keyWord(text: string): Said | undefined {
  const words = [...new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text)].filter(
    one => one.isWordLike,
  )
  const longest = words.map(({ segment }) => segment).sort((a, b) => b.length - a.length)[0]
  return longest ? { about: 'word', words: longest, needs: ['关键词强调'] } : undefined
}

function why({ about, words }: Said, title: string, names: Language): string {
  const reasons = {
    en: {
      money: `It names a price (${words}): “${title}” makes it stick.`,
      number: `It names a number (${words}): “${title}” makes it easy to grasp.`,
      question: `It asks something: “${title}” leaves room for the answer.`,
      call: `It asks viewers to act: “${title}” makes that plain.`,
      shout: `It is said with emphasis: “${title}” shows it.`,
      word: `“${words}” carries this line: “${title}” brings it out.`,
    },
    zh: {
      money: `这句说到了价钱（${words}），用“${title}”让人记住。`,
      number: `这句说到了数字（${words}），用“${title}”一眼就能看懂。`,
      question: `这句在提问，用“${title}”给观众留出思考的空间。`,
      call: `这句在请观众行动，用“${title}”说得更明白。`,
      shout: `这句语气很强，用“${title}”把情绪带出来。`,
      word: `这句的重点是“${words}”，用“${title}”突出它。`,
    },
  }
  return reasons[names][about]
}

function moodOf(lines: Line[]): string[] {
  const text = lines.map(line => line.text).join(' ')
  const share = (pattern: RegExp) => lines.filter(line => pattern.test(line.text)).length / lines.length
  const moods: [string, boolean][] = [
    ['活泼', share(/[!！]/) > 0.15 || /哈哈|haha|\bwow\b/i.test(text)],
    ['促销', /\b(sale|discount|% off)\b|优惠|打折|下单/i.test(text)],
    ['科技', /\b(AI|app|phone|software|computer|code)\b|人工智能|手机|软件|电脑/i.test(text)],
    ['商务', share(/\d/) > 0.4],
    ['访谈', share(/[?？]/) > 0.25],
  ]
  const fitting = moods.filter(([, fits]) => fits).map(([mood]) => mood)
  return ['口播', ...(fitting.length > 0 ? fitting.slice(0, 3) : ['简约'])]
}
