// What an AI says about an effect, as the keywords and names by which members find it.

import { basename } from 'node:path'
import { type EffectInfo, infoOf } from '../../../../shared/effectFormat'
import { canonical, keywordsFrom, LANGS } from '../../../../shared/vocabulary'
import { readMeta } from './effectFiles'
import { writeInfo } from './folderActions'
import { describeKey } from './sourceHash'

const MAX_KEPT_NAME = 120

/** Writes the keywords at the end of the maker's answer into the effect. False when it holds none. */
export function describedByMaker(dir: string, title: string, answer: string): boolean {
  if (!readMeta(dir)) return false
  const name = basename(dir)
  // A second effect of one title has a number behind it, and so has every name that it is shown by.
  const suffix = name.startsWith(title) ? name.slice(title.length) : ''
  return writeDescription(dir, answer, { madeFrom: describeKey(dir), suffix })
}

/** False when the answer holds no keywords: the effect then stays as it was. */
export function writeDescription(
  dir: string,
  answer: string,
  {
    madeFrom,
    suffix = '',
    before = {},
  }: {
    /** The describe key of the sources that were looked at. */
    madeFrom: string
    suffix?: string
    /** How the effect was described until now: names that somebody gave it stay. */
    before?: EffectInfo
  },
): boolean {
  const name = basename(dir)
  const words = keywordsFrom(name, lastJson(answer), suffix)
  if (!words) return false
  const { keywords = [], tags = [], description = '', i18n = {} } = before
  const replaced = new Set([...keywords, ...tags, description].flatMap(text => [text, canonical(text)]))
  const isKept = (text: string) =>
    text === name || (text.length <= MAX_KEPT_NAME && !replaced.has(text) && !replaced.has(canonical(text)))
  const shownIn = (language: (typeof LANGS)[number]) => ({
    ...words.i18n[language],
    ...Object.fromEntries(Object.entries(i18n[language] ?? {}).filter(([text]) => isKept(text))),
  })
  const { kind } = infoOf({ kind: words.kind })
  return writeInfo(dir, {
    keywords: words.keywords,
    ...(kind && { kind }),
    describedBy: 'ai',
    describedFrom: madeFrom,
    i18n: Object.fromEntries(LANGS.map(language => [language, shownIn(language)])),
    description: undefined,
    tags: undefined,
  })
}

/** The JSON object with which a text ends, whatever stands before it. */
function lastJson(text: string): unknown {
  const end = text.lastIndexOf('}') + 1
  for (let start = text.indexOf('{'); start >= 0 && start < end; start = text.indexOf('{', start + 1)) {
    try {
      return JSON.parse(text.slice(start, end))
    } catch {
      // it begins further on
    }
  }
  return null
}
