import { shortVersion } from '../../../shared/versions'
import type { ServerAnswer } from '../../bridge/account'
import type { Handlers } from '../../bridge/contract'
import { pagePrefs } from '../account/preferences'
import { enOrZh, textsOf } from '../base/pageArguments'
import { onlyNews } from './onlyNews'
import { pageApiPath } from './pageApiPath'
import type { Services } from './services'

const PICTURES = { name: 'Pictures', extensions: ['png', 'jpg', 'jpeg', 'webp'] }
const VIDEOS = { name: 'Videos', extensions: ['mp4', 'mov', 'm4v', 'webm', 'mkv'] }

export function windowHandlers(
  services: Services,
  /** Called when the page got such an answer from the server. */
  heard: { projectList: () => void; chat: () => void },
) {
  const { shell, server, preferences, client, session, webSignIn } = services

  async function ask(method: unknown, path: unknown, body?: unknown): Promise<ServerAnswer> {
    const allowed = pageApiPath(path, server)
    if (!allowed || typeof method !== 'string') return { status: 400, json: { error: 'bad path' } }
    const answer = await client.callForPage(method, allowed, body ?? undefined)
    if (answer.status !== 200) return answer
    if (method === 'GET' && /^\/api\/projects(\?|$)/.test(allowed)) heard.projectList()
    if (/^\/api\/(projects|packs)\/[^/]+\/chat([/?]|$)/.test(allowed)) heard.chat()
    return answer
  }

  return {
    prefs: () => ({
      ...pagePrefs(preferences.current()),
      systemLang: shell.languages()[0] ?? 'en',
      version: shortVersion(shell.app.version),
      server,
      website: server,
    }),

    isSignedIn: () => session.token() !== null,

    setPrefs: (_page, patch) => {
      const changed = preferences.take(patch)
      shell.setTheme(changed.theme)
      preferences.save()
      return changed
    },

    api: (_page, method, path, body) => ask(method, path, body),

    readTalk: async (_page, path, known) => {
      const answer = await ask('GET', path)
      return answer.status === 200 ? { status: 200, json: onlyNews(answer.json, textsOf(known)) } : answer
    },

    webSignIn: (_page, lang) => webSignIn.start(enOrZh(lang)),
    webSignInCode: (_page, code) => webSignIn.paste(code),
    webSignInCancel: () => webSignIn.cancel(),

    openAccount: async (_page, lang) => {
      await shell.openInBrowser(`${server}/account?lang=${enOrZh(lang)}`)
    },

    signOut: async () => {
      const told = session.signOut()
      client.forgetRefusal()
      services.signedInAs(null)
      await told
    },

    pickVideos: (page, pictures) =>
      shell.dialogs.open({
        window: shell.windows.ofPage(page),
        kinds: 'files-and-folders',
        many: true,
        filters: [pictures === true ? PICTURES : VIDEOS],
      }),

    showFile: (_page, path) => typeof path === 'string' && shell.files.reveal(path),
  } satisfies Partial<Handlers>
}
