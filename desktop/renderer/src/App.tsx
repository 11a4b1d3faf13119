// The root of the page: shows the sign-in screen or the shell once preferences and member are known.
import { useEffect, useLayoutEffect } from 'react'
import { Shell } from './layout/Shell'
import { Login } from './sign-in/Login'
import { useStore } from './state/appState'
import { useLang } from './state/lang'
import { askMe } from './state/member'

export function App() {
  const ready = useStore(state => state.ready)
  const memberId = useStore(state => state.member?.id)
  const lang = useLang()

  useEffect(() => {
    if (memberId) void askMe()
  }, [memberId])

  // Chinese characters are drawn in their Chinese forms only where the page says that it is Chinese.
  useLayoutEffect(() => {
    document.documentElement.lang = lang === 'zh' ? 'zh-CN' : 'en'
  }, [lang])

  if (!ready) return null
  return memberId ? <Shell /> : <Login />
}
