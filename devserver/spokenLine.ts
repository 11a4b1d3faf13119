// What a spoken line asks for: reads it as an editor would who looks for the moments worth an effect.

import type { ElementKind } from '../shared/effectFormat'
import type { Language } from '../shared/vocabulary'

type About = 'joy' | 'name' | 'topic' | 'count' | 'money' | 'number' | 'call' | 'question' | 'shout' | 'word'

export type Said = {
  about: About
  /** The words that it is about. */
  words: string
  needs: string[]
  kinds: ElementKind[]
  /** Styles with this word do not suit the line. */
  without?: string
}

// Recognised speech has neither figures nor question marks: numbers are words there, and a question shows in how it
// begins.
const NUMBER_WORDS =
  '(?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|fifteen|twenty|thirty|forty|fifty|hundred|thousand|million)'
const MONEY = new RegExp(
  String.raw`[$€£¥]\s?\d[\d.,]*\d|[$€£¥]\s?\d|\d[\d.,]*\s?(?:元|块|美元|dollars?|euros?|bucks)|[一二两三四五六七八九十百千万]+(?:块钱|元)|\b(?:${NUMBER_WORDS}[ -]?)+(?:dollars?|euros?|pounds?|bucks|cents)\b`,
  'i',
)
const NUMBER = new RegExp(
  String.raw`\d[\d.,]*\d\s?[%％]?|\d\s?[%％]?|百分之[一二三四五六七八九十百]+|\b(?:${NUMBER_WORDS}[ -]?)+(?:percent|times|minutes?|hours?|days?|weeks?|months?|years?|people|steps?)\b`,
  'i',
)
/** A counter reads well where the line begins with the number and little follows. */
const COUNT = /^\d{1,6}(?![\d.,:/]*\d)(?:\s?[%％]|\s)?\s*\S.{1,21}$/
const JOY =
  /^(?:(?:ha[ -]?){2,}|wow|yay|hooray|yum(?:my)?|woo+(?:hoo+)?|oh my (?:god|goodness))\b\W*$|^(?:哈{2,}|哇+|耶+|好耶|太棒了|好可爱)\P{L}*$/iu
const NAME = /\bmy name is\s+\S+|我叫\S+|我的名字(?:是|叫)\S+/i
const TOPIC =
  /^(?:(?:so|and|hello|hi),? )?(?:today (?:we|i)\b|in this (?:video|episode)\b|let me show you\b|here(?:'s| is) how\b)|^(?:今天(?:我们|我|教)|这期视频|这一期)/i
const QUESTION =
  /[?？]\s*$|(?:吗|呢)$|^(?:(?:so|and|but) )?(?:how (?:much|many|do|does|did|can|long)|what|why|who|when do|when does|where|which|do you|did you|have you|are you|can you)\b|^(?:为什么|怎么|什么|谁|哪|你知道)/i
const CALL = /\b(?:subscribe|follow (?:me|us)|click|link below|sign up|buy now)\b|关注|点赞|订阅|下单|链接/i

/** Emphasis needs the quiet before it: these are left out right after another effect. */
export const WEAK: readonly About[] = ['shout', 'word']

/** Everything that a line asks for, most wanted first. */
export function saidIn(text: string): Said[] {
  const wish = (about: About, found: string | undefined, ...needs: string[]): Said[] =>
    found === undefined ? [] : [{ about, words: found.trim(), needs, kinds: ['flower'] }]
  const find = (pattern: RegExp) => pattern.exec(text)?.[0]
  const isShort = text.length <= 48
  return [
    // Stickers show no words of the line, so it must have none that anybody misses.
    ...wish('joy', find(JOY), '表情贴纸').map(said => ({ ...said, kinds: ['other' as const] })),
    ...wish('name', isShort ? find(NAME) : undefined, '自我介绍', '人名条').map(said => ({
      ...said,
      kinds: ['other' as const],
    })),
    ...wish('count', COUNT.test(text) ? find(NUMBER) : undefined, '滚动数字', '数字'),
    ...wish('money', find(MONEY), '金额数字', '数字', '关键词强调').map(still),
    ...wish('number', find(NUMBER), '数字', '关键词强调').map(still),
    ...wish('call', find(CALL), '号召行动', '关键词强调'),
    ...wish('question', find(QUESTION), '提问'),
    ...wish('topic', isShort ? find(TOPIC) : undefined, '开场', '标题'),
    ...wish('shout', isShort ? find(/[!！]\s*$/) : undefined, '金句', '标题'),
  ]
}
const still = (said: Said): Said => ({ ...said, without: '滚动数字' })

/** Long as they are, these carry nothing. */
const SMALL_WORDS =
  /^(?:about|after|again|always|another|anything|because|before|being|between|could|doing|every|everything|going|have|just|like|little|might|never|other|really|should|something|sometimes|than|that|their|them|then|there|these|they|thing|things|think|this|those|through|under|until|very|want|were|what|when|where|which|while|with|without|would|your|因为|所以|但是|然后|我们|你们|他们|这个|那个|什么|怎么|可以|没有)$/i

/** The longest word carries the most, as a rule. */
export function keyWord(text: string): Said[] {
  const words = [...new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text)].filter(
    ({ isWordLike, segment }) => isWordLike && !SMALL_WORDS.test(segment),
  )
  const longest = words.map(({ segment }) => segment).sort((a, b) => b.length - a.length)[0]
  return longest ? [{ about: 'word', words: longest, needs: ['关键词强调'], kinds: ['flower'] }] : []
}

export function whyOf({ about, words }: Said, title: string, names: Language): string {
  const reasons: Record<Language, Record<About, string>> = {
    en: {
      joy: `Nothing but joy here: “${title}” says it without words.`,
      name: `Somebody introduces themselves: “${title}” lets viewers read the name.`,
      topic: `It says what the video is about: “${title}” opens it.`,
      count: `It begins with a number (${words}): “${title}” counts up to it.`,
      money: `It names a price (${words}): “${title}” makes it stick.`,
      number: `It names a number (${words}): “${title}” makes it easy to grasp.`,
      question: `It asks something: “${title}” leaves room for the answer.`,
      call: `It asks viewers to act: “${title}” makes that plain.`,
      shout: `It is said with emphasis: “${title}” shows it.`,
      word: `“${words}” carries this line: “${title}” brings it out.`,
    },
    zh: {
      joy: `这句只有开心，用“${title}”不说话也能懂。`,
      name: `这句在自我介绍，用“${title}”让观众看清名字。`,
      topic: `这句点明了视频的主题，用“${title}”开场。`,
      count: `这句以数字开头（${words}），用“${title}”滚动到这个数。`,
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
