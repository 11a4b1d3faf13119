import { randomUUID } from 'node:crypto'
import { isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import type { NamesLanguage, Prefs } from '../../bridge/account'
import { readJson } from '../base/jsonFiles'

export type Preferences = Prefs & {
  /** Made once for a user-data folder: the server knows this computer by it. */
  deviceId: string
  /** Null: the default projects root. */
  projectsRoot: string | null
  /** Null: never set. */
  localAi: boolean | null
}

/** What the page may change: the values that count, the first of them until the member chooses. */
const CHOICES: { [Name in keyof Prefs]: readonly [Prefs[Name], ...Prefs[Name][]] } = {
  lang: ['system', 'en', 'zh'],
  theme: ['system', 'light', 'dark'],
  askBeforeCommands: [false, true],
}

/** What a foreign record chooses; where it says nothing that counts, it stays as it was. */
function chosen(raw: unknown, before?: Prefs): Prefs {
  const wished = isRecord(raw) ? raw : {}
  const choice = <Name extends keyof Prefs>(name: Name): Prefs[Name] =>
    CHOICES[name].find(value => value === wished[name]) ?? before?.[name] ?? CHOICES[name][0]
  return { lang: choice('lang'), theme: choice('theme'), askBeforeCommands: choice('askBeforeCommands') }
}

export function createPreferences(file: string) {
  const { prefs, isNew } = readPrefs(file)
  const save = () => writeAtomic(file, JSON.stringify(prefs, null, 2), { flush: true })
  if (isNew) save()

  return {
    /** Read at each use, never kept: the record changes. */
    current: (): Readonly<Preferences> => prefs,
    save,

    /** For changes that the core makes itself. */
    change(patch: Partial<Preferences>) {
      Object.assign(prefs, patch)
      save()
    },

    /** Takes over what is allowed of the page's wishes, in memory only. */
    take: (raw: unknown): Prefs => pagePrefs(Object.assign(prefs, chosen(raw, prefs))),
  }
}

export const pagePrefs = (prefs: Preferences): Prefs => chosen(prefs)

export function resolveLang(lang: Prefs['lang'], systemLanguages: string[]): NamesLanguage {
  if (lang !== 'system') return lang
  return systemLanguages[0]?.toLowerCase().startsWith('zh') ? 'zh' : 'en'
}

function readPrefs(file: string): { prefs: Preferences; isNew: boolean } {
  const raw = readJson(file)
  const stored = isRecord(raw) ? raw : {}
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null)
  const knownDevice = text(stored.deviceId)
  const prefs: Preferences = {
    ...chosen(stored),
    deviceId: knownDevice ?? randomUUID(),
    projectsRoot: text(stored.projectsRoot),
    localAi: typeof stored.localAi === 'boolean' ? stored.localAi : null,
  }
  return { prefs, isNew: !knownDevice }
}
