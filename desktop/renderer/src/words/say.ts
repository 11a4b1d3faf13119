// Each system names a few things differently, and only our own words may follow it: a member's project
// "Mac trip" keeps its name, and a path that an AI is told to open keeps leading to the file. So every text with
// values in it is written with `say`, which rewords the pieces around the values and never the values.

export type Rules = readonly (readonly [pattern: RegExp, replacement: string])[]

let rulesNow: Rules = []

const reword = (text: string, rules: Rules) =>
  rules.reduce((now, [pattern, replacement]) => now.replace(pattern, replacement), text)

export const say = (pieces: TemplateStringsArray, ...values: (string | number)[]) =>
  String.raw({ raw: pieces.map(piece => reword(piece, rulesNow)) }, ...values)

/** The same words under the given rules: texts at once, functions each time they make a text. */
export function reworded<Words>(words: Words, rules: Rules): Words
export function reworded(words: unknown, rules: Rules): unknown {
  if (typeof words === 'string') return reword(words, rules)
  if (Array.isArray(words)) return words.map(item => reworded(item, rules))
  if (typeof words === 'function') {
    return (...values: unknown[]) => {
      const outerRules = rulesNow
      rulesNow = rules
      try {
        return words(...values)
      } finally {
        rulesNow = outerRules
      }
    }
  }
  if (typeof words === 'object' && words !== null) {
    return Object.fromEntries(Object.entries(words).map(([key, member]) => [key, reworded(member, rules)]))
  }
  return words
}

export const WINDOWS_RULES: Record<'en' | 'zh', Rules> = {
  en: [
    [/\bFinder\b/g, 'Explorer'],
    [/\bTrash\b/g, 'Recycle Bin'],
    [/\bMac\b/g, 'PC'],
    [/No speech was recognized in this video\./g, '$& Chinese is not supported on Windows yet.'],
  ],
  zh: [
    [/访达| ?Finder ?/g, '资源管理器'],
    [/废纸篓/g, '回收站'],
    [/ ?Mac ?/g, '电脑'],
    [/这条视频里没听出台词。/g, '$&Windows 版暂不支持中文视频。'],
  ],
}

export const LINUX_RULES: Record<'en' | 'zh', Rules> = {
  en: [
    [/\bFinder\b/g, 'Files'],
    [/\bMac\b/g, 'computer'],
  ],
  zh: [
    [/访达| ?Finder ?/g, '文件管理器'],
    [/废纸篓/g, '回收站'],
    [/ ?Mac ?/g, '电脑'],
  ],
}
