import { basename } from 'node:path'
import { infoOf } from '../../../shared/effectFormat'
import { keywordsFrom } from '../../../shared/vocabulary'
import { readMeta, writeEffectMeta } from '../effects/library/effectFiles'
import { describeKey } from '../effects/library/sourceHash'

/** Writes the keywords at the end of the maker's answer into the effect. False when it holds none. */
export function describedByMaker(dir: string, title: string, answer: string): boolean {
  const meta = readMeta(dir)
  const name = basename(dir)
  // A second effect of one title has a number behind it, and so has every name that it is shown by.
  const words = keywordsFrom(name, lastJson(answer), name.startsWith(title) ? name.slice(title.length) : '')
  if (!meta || !words) return false
  const { description: _description, tags: _tags, ...rest } = meta
  const { kind } = infoOf({ kind: words.kind })
  writeEffectMeta(dir, {
    ...rest,
    keywords: words.keywords,
    ...(kind && { kind }),
    describedBy: 'ai',
    describedFrom: describeKey(dir),
    i18n: words.i18n,
  })
  return true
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
