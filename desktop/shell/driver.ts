/*
 * Lets a test act on the running application through named calls, whose results the control site
 * sends back. The outer function takes the application once; the inner one runs for each
 * connection and gets its `tell`, through which events arrive unasked.
 */
import { asList, asString, isNumber, type JsonRecord } from '../../shared/narrow'
import type { DevtoolsSession } from './chromium/devtools'
import type { Driver } from './controlSite'
import type { PresetAnswer } from './dialogs'
import type { Outside } from './outside'

/** What a test may ask of the running application, beside what it does in the page. */
export const createDriver =
  (app: {
    hasPage: () => boolean
    /** The debugging session of the window's page. */
    session: () => DevtoolsSession | null
    outside: Outside
    presets: PresetAnswer[]
    quit: () => Promise<void>
  }) =>
  (tell: (event: JsonRecord) => void): Driver => {
    app.outside.onOpened(item => tell({ event: 'opened', params: item }))
    // Looked up at each call, since windows come and go while a test stays connected.
    const session = () => {
      const found = app.session()
      if (!found) throw new Error('No window is open')
      return found
    }
    return {
      hasPage: app.hasPage,
      devtools: ({ method, params }) => session().send(asString(method), params as JsonRecord),
      listen({ method }) {
        const event = asString(method)
        // Bound to the session of this moment; a window opened later has to be listened to again.
        session().on(event, params => tell({ event, params }))
      },
      preset({ answer }) {
        app.presets.push(isNumber(answer) ? answer : asList(answer).map(asString))
      },
      opened: app.outside.opened,
      // Not awaited, so the reply does not wait for the application to end.
      quit: () => void app.quit(),
    }
  }
