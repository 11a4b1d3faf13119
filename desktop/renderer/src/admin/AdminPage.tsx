// The pages that the maker's developers write for themselves, shown while they write them. A page that breaks tells why
// in its own place, and the rest of the window goes on.
import { Component, type ReactNode, useEffect, useState } from 'react'
import { messageOf } from '../../../../shared/narrow'
import type { AdminPageEntry } from '../../../bridge/admin'
import { getState, setState, useStore } from '../state/appState'
import { bridge, ryAddress } from '../state/bridge'
import { useStrings } from '../words/useStrings'
import { adminHost, loadedFrom } from './adminHost'

/**
 * Shows the page that an admin picked, from a script fetched at run time. The list of pages comes
 * over the bridge into adminHost, and AdminPage adds the script of the chosen folder to the
 * document. That script registers a component, which changes adminHost and so renders AdminPage
 * again, now with something to mount inside Guard.
 */
async function loadAdminPages() {
  const pages = await bridge()
    .adminPages()
    .catch((): AdminPageEntry[] => [])
  adminHost.set({ pages })
  const { tab, adminPage } = getState()
  // The state is read after the wait, so this judges the tab open now. A failed question counts as
  // an empty list and leaves the admin tab too.
  if (tab === 'admin' && !pages.some(({ folder }) => folder === adminPage))
    setState({ tab: 'explore', adminPage: null })
}

/**
 * One shared array, so that members who are no admins get the same value at every render.
 */
const NO_PAGES: AdminPageEntry[] = []

export function useAdminPages(): AdminPageEntry[] {
  const isAdmin = useStore(({ member }) => member?.role === 'admin')
  const pages = adminHost.use(host => host.pages)
  useEffect(() => {
    const load = () => void loadAdminPages()
    load()
    if (!isAdmin) return
    const stop = bridge().onAdminChanged(load)
    addEventListener('focus', load)
    return () => {
      stop()
      removeEventListener('focus', load)
    }
  }, [isAdmin])
  return isAdmin ? pages : NO_PAGES
}

export function AdminPage() {
  const folder = useStore(state => state.adminPage)
  const page = useAdminPages().find(one => one.folder === folder)
  const { registered, loads } = adminHost.use()
  const src = page?.src ?? null
  const [failed, setFailed] = useState<string | null>(null)
  useEffect(() => {
    setFailed(null)
    // The address is noted only once its script has loaded: a page opened again reuses its
    // registered component, while a failed script is fetched anew.
    if (!folder || !src || loadedFrom.get(folder) === src) return
    const script = document.createElement('script')
    script.src = ryAddress(src)
    script.onload = () => void loadedFrom.set(folder, src)
    script.onerror = () => setFailed(src)
    document.head.append(script)
    return () => script.remove()
  }, [folder, src])

  const Page = folder ? registered[folder] : undefined
  const problem = page && (page.error ?? failed)
  if (problem) return <Problem text={problem} />
  if (!page || !Page) return <div className="flex-1" />
  // A new registration changes the key, which also clears an error that Guard had caught.
  return (
    <Guard key={`${folder} ${loads}`}>
      <Page />
    </Guard>
  )
}

class Guard extends Component<{ children: ReactNode }, { error: unknown }> {
  override state = { error: null as unknown }
  /**
   * Null in the state means that nothing broke, so a thrown null or undefined is kept as the word
   * instead.
   */
  static getDerivedStateFromError = (error: unknown) => ({ error: error ?? 'undefined' })
  override render = () =>
    this.state.error === null ? this.props.children : <Problem text={messageOf(this.state.error)} />
}

function Problem({ text }: { text: string }) {
  const { adminBroken } = useStrings()
  return (
    <section data-ui-id="admin-problem" className="min-h-0 flex-1 overflow-y-auto p-6">
      <p>{adminBroken}</p>
      <pre className="wrap-anywhere mt-3 select-text whitespace-pre-wrap font-mono text-failure text-xs">
        {text}
      </pre>
    </section>
  )
}
