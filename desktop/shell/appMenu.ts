import { shortVersion } from '../../shared/versions'
import type { Page } from './chromium/pages'
import type { AppMenu, Dialogs, MenuItem } from './shell'

/**
 * The browser that draws our windows keeps the system's menu bar for itself. So the menu opens over the page, with the
 * key that opens menu bars everywhere.
 */
export function createAppMenu(app: {
  name: string
  version: string
  message: Dialogs['message']
  quit: () => Promise<void>
}) {
  let menu: AppMenu = { lang: () => 'en', items: () => [] }

  const about = (ok: string) =>
    app.message({
      window: null,
      message: app.name,
      detail: shortVersion(app.version),
      buttons: [ok],
      defaultButton: 0,
      cancelButton: 0,
    })

  return {
    set(next: AppMenu) {
      menu = next
    },
    async open(page: Page) {
      const t = WORDS[menu.lang()]
      const items: MenuItem[] = [
        { label: t.about(app.name), choose: () => about(t.ok) },
        ...menu.items(),
        { label: t.quit(app.name), choose: app.quit },
      ]
      const lines = items.map(({ label, choose }) => ({ label, enabled: choose !== undefined }))
      const chosen = await page.ask({ do: 'menu', lines }).catch(() => null) // the page went first
      if (typeof chosen === 'number') await items[chosen]?.choose?.()
    },
  }
}

const WORDS = {
  en: { about: (name: string) => `About ${name}`, quit: (name: string) => `Quit ${name}`, ok: 'OK' },
  zh: { about: (name: string) => `关于 ${name}`, quit: (name: string) => `退出 ${name}`, ok: '好' },
}
