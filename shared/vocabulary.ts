// The words by which effects are found. Whatever form a word comes in (an AI's answer, the server's collection, a
// member's typing), it is kept in its Chinese form, so that "karaoke" and "逐词点亮" are one keyword.

import { asList, asString, isRecord } from './narrow'

export type Language = 'zh' | 'en'
export const LANGS: readonly Language[] = ['zh', 'en']

/**
 * zh is the form that is stored, en the one shown in English; the forms in also are recognised but
 * not shown. No form may appear twice in the lists below, whatever its case, or the later word
 * takes it over in FORMS.
 */
export type VocabularyWord = { readonly zh: string; readonly en: string; readonly also?: readonly string[] }

export const USES: readonly VocabularyWord[] = [
  { zh: '常规字幕', en: 'regular caption', also: ['常规台词'] },
  { zh: '关键词强调', en: 'keyword emphasis' },
  { zh: '金额数字', en: 'money' },
  { zh: '数字', en: 'numbers' },
  { zh: '数据对比', en: 'data comparison' },
  { zh: '标题', en: 'title' },
  { zh: '开场', en: 'opening' },
  { zh: '结尾', en: 'ending' },
  { zh: '章节', en: 'chapter', also: ['章节页', '章节标题'] },
  { zh: '转场', en: 'transition' },
  { zh: '封面', en: 'cover' },
  { zh: '人名条', en: 'name tag' },
  { zh: '自我介绍', en: 'self-introduction' },
  { zh: '提问', en: 'question', also: ['q&a'] },
  { zh: '访谈', en: 'interview' },
  { zh: '口播', en: 'talking head' },
  { zh: '列表', en: 'list' },
  { zh: '引用', en: 'quote' },
  { zh: '金句', en: 'punchline' },
  { zh: '品牌口号', en: 'slogan' },
  { zh: '促销', en: 'sale', also: ['电商大促', '带货', '电商', 'e-commerce'] },
  { zh: '号召行动', en: 'call to action' },
]

export const MOODS: readonly VocabularyWord[] = [
  { zh: '活泼', en: 'playful' },
  { zh: '高级', en: 'premium' },
  { zh: '科技', en: 'tech' },
  { zh: '可爱', en: 'cute' },
  { zh: '简约', en: 'minimal' },
  { zh: '综艺', en: 'variety show' },
  { zh: '商务', en: 'business' },
  { zh: '杂志风', en: 'magazine', also: ['拼贴杂志', '杂志拼贴'] },
  { zh: '抖音风', en: 'tiktok style', also: ['TikTok风'] },
]

export const LOOKS: readonly VocabularyWord[] = [
  { zh: '逐字出现', en: 'word by word', also: ['逐词出现'] },
  { zh: '逐词高亮', en: 'word highlight', also: ['逐词点亮', 'karaoke'] },
  { zh: '弹跳', en: 'bounce' },
  { zh: '滚动数字', en: 'counting number' },
  { zh: '撒彩屑', en: 'confetti' },
  { zh: '打字机', en: 'typewriter' },
  { zh: '表情贴纸', en: 'emoji' },
  { zh: '荧光笔', en: 'highlighter' },
  { zh: '故障风', en: 'glitch' },
  { zh: '盖章', en: 'stamp' },
  { zh: '闪色', en: 'color flash' },
  {
    zh: '静态',
    en: 'static',
    also: ['静止', '静态图片', '静止图片', '静止画面', '静态贴图', '静态无动画', '静态卡片'],
  },
  { zh: '全屏', en: 'full screen' },
  { zh: '居中', en: 'centered' },
  { zh: '底部', en: 'bottom' },
  { zh: '顶部', en: 'top' },
  { zh: '靠左', en: 'left aligned', also: ['左对齐'] },
]

export const ALL: readonly VocabularyWord[] = [...USES, ...MOODS, ...LOOKS]

/** Every form of every word, lower-cased. */
export const FORMS: ReadonlyMap<string, VocabularyWord> = new Map(
  ALL.flatMap(word =>
    [word.zh, word.en, ...(word.also ?? [])].map(form => [form.toLowerCase(), word] as const),
  ),
)

/**
 * Counted after duplicates are merged, so thirty different keywords can remain of a longer list.
 */
export const MAX_KEYWORDS = 30
/**
 * In UTF-16 units, as slice counts them.
 */
export const MAX_KEYWORD = 30
const MAX_SHOWN = 60

/**
 * Ignores case and outer blanks, nothing else: " Karaoke " is found, "word  highlight" with two
 * inner blanks is not.
 */
const wordOf = (text: string) => FORMS.get(text.trim().toLowerCase())

/**
 * An unknown word is kept as typed, with its case, and merely trimmed.
 */
export const canonical = (word: string): string => wordOf(word)?.zh ?? word.trim()

/**
 * Null for an unknown word lets the caller fall back on a translation of its own.
 */
export const standardIn = (language: Language, word: string): string | null =>
  wordOf(word)?.[language] ?? null

/**
 * Unlike narrowKeywords, this drops unknown words. Two forms of one word merge: 促销 and e-commerce
 * give a single 促销.
 */
export const standardOf = (words: readonly string[]): string[] => [
  ...new Set(words.flatMap(word => wordOf(word)?.zh ?? [])),
]

/**
 * keywordsFrom finds the tag behind a keyword by running this again, so both sides must be cut and
 * translated in the same way.
 */
const keywordOf = (word: string) => canonical(word).slice(0, MAX_KEYWORD)

/**
 * Words are translated before the Set sees them, so "karaoke" and "逐词点亮" take one place, that of
 * the first. Entries that are not text, or are blank, fall out before they could use up the limit.
 */
export function narrowKeywords(raw: unknown): string[] {
  const words = asList(raw).filter(word => typeof word === 'string' && word.trim() !== '') as string[]
  return [...new Set(words.map(keywordOf))].slice(0, MAX_KEYWORDS)
}

/** For each language, what it shows for a text as it is stored. */
export type EffectWords = Partial<Record<Language, Record<string, string>>>

export type DescribedEffect = {
  keywords: string[]
  /** As the answer gave it: whoever writes it into an effect narrows it. */
  kind: unknown
  /**
   * The zh part can hold the effect's name alone, as keywords are already stored in Chinese; en
   * holds the name and the keywords.
   */
  i18n: Record<Language, Record<string, string>>
}

/**
 * The effect's fields in an AI's description of it. The suffix is what the caller adds to every translated name,
 * such as the " 2" of a second folder of one title.
 */
export function keywordsFrom(effectName: string, answer: unknown, suffix = ''): DescribedEffect | null {
  if (!isRecord(answer)) return null
  const keywords = narrowKeywords(answer.tags)
  if (keywords.length === 0) return null
  // The raw tags, not the narrowed keywords: narrowing merges and drops entries, which would shift
  // the places that pair a tag with its English word.
  const tags = asList(answer.tags)
  const tagsEn = asList(answer.tagsEn)
  const names = isRecord(answer.names) ? answer.names : {}

  // Gives one pair or none, so the results can be spread into Object.fromEntries. A name that
  // equals the effect's own once the suffix is added needs no entry.
  const nameIn = (language: Language): [string, string][] => {
    const name = asString(names[language]).trim()
    return name !== '' && name + suffix !== effectName ? [[effectName, name + suffix]] : []
  }
  const inEnglish = (keyword: string): [string, string][] => {
    // The first tag that narrows to the keyword wins when several do.
    const place = tags.findIndex(tag => typeof tag === 'string' && keywordOf(tag) === keyword)
    // Lists of different lengths cannot be paired by place, so none of the English words is used
    // then.
    const own = tagsEn.length === tags.length ? asString(tagsEn[place]) : ''
    // The vocabulary goes before the answer: for 标题 the stored "title" is shown even if the AI
    // wrote "Title".
    const shown = (standardIn('en', keyword) ?? own).trim()
    return shown !== '' && shown !== keyword ? [[keyword, shown.slice(0, MAX_SHOWN)]] : []
  }
  return {
    keywords,
    kind: answer.kind,
    i18n: {
      zh: Object.fromEntries(nameIn('zh')),
      en: Object.fromEntries([...nameIn('en'), ...keywords.flatMap(inEnglish)]),
    },
  }
}

const CJK = /[\u3400-\u9fff\u3040-\u30ff\uac00-\ud7af]/

/**
 * One Chinese, Japanese or Korean character makes the whole text count by characters, blanks left
 * out: "AI 字幕" is 4 字. Other text counts by words, so "hello big world" is 3 词. Spreading the
 * string counts a surrogate pair once.
 */
function lengthOf(text: string): { unit: '字' | '词'; length: number } {
  if (CJK.test(text)) return { unit: '字', length: [...text.replace(/\s/g, '')].length }
  return { unit: '词', length: text.split(/\s+/).filter(Boolean).length }
}

/** In a few Chinese words, what the cues have room for: rows of text, a name, a counter. */
export function holdsOf(cues: unknown): string[] {
  const rowCounts: number[] = []
  // Keyed by unit. A Map keeps the order of insertion, so the unit met first is also named first.
  const longest = new Map<string, number>()
  const others: string[] = []
  for (const cue of asList(cues).filter(isRecord)) {
    if (Array.isArray(cue.words) || typeof cue.text === 'string') others.push('整句')
    // A row is either a text or an object with a text; anything else is ignored.
    const rows = asList(cue.lines)
      .map(line => (isRecord(line) ? line.text : line))
      .filter(text => typeof text === 'string')
    // A cue without rows is left out, or it would pull the fewest down to 0.
    if (rows.length > 0) rowCounts.push(rows.length)
    for (const { unit, length } of rows.map(lengthOf)) {
      longest.set(unit, Math.max(length, longest.get(unit) ?? 0))
    }
    if (typeof cue.name === 'string') others.push('人名')
    // Beside a name the title is a person's (头衔), alone it is a heading (标题字).
    if (typeof cue.title === 'string') others.push(typeof cue.name === 'string' ? '头衔' : '标题字')
    if (typeof cue.ring === 'string') others.push('圆环文字')
    if (isRecord(cue.counter)) others.push('滚动数字')
  }
  const holds: string[] = []
  if (rowCounts.length > 0) {
    const [fewest, most] = [Math.min(...rowCounts), Math.max(...rowCounts)]
    holds.push(`${fewest === most ? most : `${fewest}–${most}`} 行字`)
    // Empty rows count as rows but have length 0, which would say nothing about the room in them.
    for (const [unit, length] of longest) if (length > 0) holds.push(`每行约 ${length} ${unit}`)
  }
  holds.push(...others)
  // Cues without any text differ from no cues at all: the first is said in words, the second gives
  // an empty list.
  if (holds.length === 0 && asList(cues).length > 0) return ['没有文字位']
  // Several cues may each have added the same word.
  return [...new Set(holds)]
}
