// The language that the window speaks: the member's choice, or that of the system.
import type { NamesLanguage } from '../../../bridge/account'
import { getState, useStore } from './appState'

export const resolveLang = (lang: 'system' | NamesLanguage, systemLang: string): NamesLanguage => {
  if (lang !== 'system') return lang
  return systemLang.toLowerCase().startsWith('zh') ? 'zh' : 'en'
}

export const useLang = () => useStore(state => resolveLang(state.lang, state.systemLang))
export const langNow = () => resolveLang(getState().lang, getState().systemLang)
