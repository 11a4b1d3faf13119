import { randomUUID } from 'node:crypto'
import { isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import type { NamesLanguage, Prefs } from '../../bridge/account'
import { readJson } from '../base/jsonFiles'

export type Preferences = {
  lang: Prefs['lang']
  theme: Prefs['theme']
  /** Made once for a user-data folder: the server knows this computer by it. */
  deviceId: string
  /** Null: the default projects root. */
  projectsRoot: string | null
  askBeforeCommands: boolean
  /** Null: never set. */
  localAi: boolean | null
}

const isLang = (value: unknown) => value === 'system' || value === 'en' || value === 'zh'
const isTheme = (value: unknown) => value === 'system' || value === 'light' || value === 'dark'

export type PreferencesStore = ReturnType<typeof createPreferences>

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
    take(raw: unknown): Prefs {
      const wished = isRecord(raw) ? raw : {}
      if (isLang(wished.lang)) prefs.lang = wished.lang as Prefs['lang']
      if (isTheme(wished.theme)) prefs.theme = wished.theme as Prefs['theme']
      if (typeof wished.askBeforeCommands === 'boolean') prefs.askBeforeCommands = wished.askBeforeCommands
      return pagePrefs(prefs)
    },
  }
}

export const pagePrefs = ({ lang, theme, askBeforeCommands }: Preferences): Prefs => ({
  lang,
  theme,
  askBeforeCommands,
})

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
    lang: isLang(stored.lang) ? (stored.lang as Prefs['lang']) : 'system',
    theme: isTheme(stored.theme) ? (stored.theme as Prefs['theme']) : 'system',
    deviceId: knownDevice ?? randomUUID(),
    projectsRoot: text(stored.projectsRoot),
    askBeforeCommands: stored.askBeforeCommands === true,
    localAi: typeof stored.localAi === 'boolean' ? stored.localAi : null,
  }
  return { prefs, isNew: !knownDevice }
}
