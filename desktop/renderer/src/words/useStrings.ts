// The way to the words for screens: `useStrings` inside a component, `stringsFor` anywhere else.
import type { NamesLanguage } from '../../../bridge/account'
import { system } from '../lib/platform'
import { ApiError } from '../state/api'
import { useLang } from '../state/lang'
import { LINUX_RULES, reworded, WINDOWS_RULES } from './say'
import { en, type Strings, zh } from './tables'

const tables = { en, zh }
const rules = { mac: null, windows: WINDOWS_RULES, linux: LINUX_RULES }[system]
const spoken: { [Language in NamesLanguage]?: Strings } = {}

/** As this computer's system names things. Made at the first question, because hardly anybody reads both languages. */
export function stringsFor(lang: NamesLanguage): Strings {
  spoken[lang] ??= rules ? reworded(tables[lang], rules[lang]) : tables[lang]
  return spoken[lang]
}
export const useStrings = () => stringsFor(useLang())

const pictureTables = new Map<Strings, Strings>()

/** How a picture project speaks. The same table always gives the same result, so that nothing redraws for it. */
export function forPicture(t: Strings): Strings {
  const made = pictureTables.get(t)
  if (made) return made
  const { pic } = t
  const table: Strings = {
    ...t,
    notHere: pic.notHere,
    kinds: pic.kinds,
    failures: { ...t.failures, ...pic.failures },
    seg: { ...t.seg, ...pic.seg },
    kitchen: { ...t.kitchen, ...pic.kitchen },
    fx: { ...t.fx, ...pic.fx, props: { ...t.fx.props, ...pic.props } },
  }
  pictureTables.set(t, table)
  return table
}

/** Words for a failure code. The server writes its own texts in Chinese, so only Chinese readers get to see them. */
export function failureText(
  lang: NamesLanguage,
  code: string | null | undefined,
  serverText: string | null | undefined,
  fallback: string,
): string {
  const known = stringsFor(lang).failures
  if (code && Object.hasOwn(known, code)) return known[code as keyof typeof known]
  return (lang === 'zh' && serverText) || fallback
}

export function useFailureText() {
  const lang = useLang()
  return (code: string | null | undefined, serverText: string | null | undefined, fallback: string) =>
    failureText(lang, code, serverText, fallback)
}

export function useFailureOf() {
  const failureText = useFailureText()
  return (error: unknown, fallback: string) =>
    error instanceof ApiError ? failureText(error.code, error.message, fallback) : fallback
}
