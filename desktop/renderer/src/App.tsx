// The root of the page: settles preferences and member once, then shows the sign-in screen or the shell.
import { useEffect } from 'react'
import { Shell } from './layout/Shell'
import { Login } from './sign-in/Login'
import { getState, setState, useStore } from './state/appState'
import { bridge } from './state/bridge'
import { useLang } from './state/lang'
import { askMe, keptMember, watchServer } from './state/member'

/** A network that swallows calls must not keep the window empty: the answer may still come later. */
const LONGEST_EMPTY_MS = 3000

async function start() {
  setState(await bridge().prefs())
  const kept = keptMember()
  if (!kept) await Promise.race([askMe(), new Promise(resolve => setTimeout(resolve, LONGEST_EMPTY_MS))])
  setState(({ member }) => ({ ready: true, member: member ?? kept }))
}

const askMeWhenSignedIn = () => {
  if (getState().member) void askMe()
}

/** The window's colour scheme follows the theme preference, so the query answers the theme in force. */
function useDarkClass() {
  useEffect(() => {
    const query = matchMedia('(prefers-color-scheme: dark)')
    const { classList } = document.documentElement
    const follow = () => {
      classList.add('changing-theme')
      classList.toggle('dark', query.matches)
      void document.body.offsetHeight // the new colours are settled before anything may fade again
      classList.remove('changing-theme')
    }
    follow()
    query.addEventListener('change', follow)
    return () => query.removeEventListener('change', follow)
  }, [])
}

export function App() {
  const ready = useStore(state => state.ready)
  const memberId = useStore(state => state.member?.id)
  const lang = useLang()
  useDarkClass()

  useEffect(() => {
    const stopWatching = watchServer()
    void start()
    const stops = [
      bridge().onUpdateRequired(() => {
        setState({ updateOpen: true })
        askMeWhenSignedIn()
      }),
      bridge().onLocalAiChanged(askMeWhenSignedIn),
    ]
    return () => {
      for (const stop of [...stops, stopWatching]) stop()
    }
  }, [])

  useEffect(() => {
    if (memberId) void askMe()
  }, [memberId])

  // Chinese characters are drawn in their Chinese forms only where the page says that it is Chinese.
  useEffect(() => {
    document.documentElement.lang = lang === 'zh' ? 'zh-CN' : 'en'
  }, [lang])

  if (!ready) return null
  return memberId ? <Shell /> : <Login />
}
