// The switches behind the server, for tests and for trying things out. Only programs on this computer reach them:
// a web page, wherever it came from, sends an origin or another host name and is refused.

import { asString, isNumber, type JsonRecord } from '../shared/narrow'
import type { ServerParts } from './parts'
import { badRequest, notFound, Refusal } from './refusal'
import type { Routes, Visit } from './routes'

export function controlRoutes(parts: ServerParts): Routes {
  const { accounts, collection, credits, faults, memberEffects, projects, settings, works } = parts
  const accountOf = (body: JsonRecord) => {
    const account = accounts.byLogin(asString(body.account))
    if (!account) throw notFound()
    return account
  }

  const switches: Record<string, (body: JsonRecord, visit: Visit) => unknown> = {
    /** {match, times?, delayMs?, silent?, status?, code?, body?, cutAfterBytes?}; see faults.ts */
    fault: body => {
      if (!faults.add(body)) throw badRequest()
    },
    'clear-faults': () => faults.clear(),
    calls: () => ({ calls: faults.calls() }),
    /** {workMs?, minimumVersion?: "2.0.0" or null, releasesDir?: where `tools/release.ts` put a release} */
    settings: body => {
      if (isNumber(body.workMs)) settings.workMs = body.workMs
      if (body.releasesDir) settings.releasesDir = asString(body.releasesDir)
      if ('minimumVersion' in body) settings.minimumVersion = asString(body.minimumVersion) || null
    },
    /** {account, how: "elsewhere" | "ended"}: the account's session ends, as by another computer or a new password */
    'end-session': body => {
      accounts.endSessions(accountOf(body).id, body.how === 'elsewhere' ? 'elsewhere' : 'ended')
    },
    /** {account}: a token for scripts, which leaves the account signed in where it is */
    token: (body, visit) => ({ token: accounts.openSession(accountOf(body), visit, { beside: true }) }),
    /** {account, disabled?, role?, localAi?, runCommands?, name?} */
    account: body => {
      const { account: _login, id: _id, password: _password, ...change } = body
      accounts.update(accountOf(body).id, change)
    },
    /** {project, how: "lost" | "error"}: the project's run on the server ends so */
    'end-run': body => {
      const project = projects.get(asString(body.project))
      if (!project) throw notFound()
      works.stopProject(project.id)
      projects.endRun(project, body.how === 'error' ? 'error' : 'lost')
    },
    /** {id, group}: where the shared collection shows an effect */
    'effect-group': body => {
      if (!collection.setGroup(asString(body.id), asString(body.group))) throw notFound()
    },
    /** {account}: what the member's computer sent of effects that agents changed */
    'effect-versions': body => ({ versions: memberEffects.versionsOf(accountOf(body).id) }),
    /** {account, balance} */
    credits: body => {
      const { id } = accountOf(body)
      if (!isNumber(body.balance)) throw badRequest()
      const amount = body.balance - credits.balance(id)
      if (amount !== 0) credits.add(id, { kind: 'adjust', label: '', reason: 'control', amount })
    },
  }

  return {
    beside: {
      'POST /control/:switch': async visit => {
        refuseOutsiders(visit)
        const turn = switches[visit.params.switch!]
        if (!turn) throw notFound()
        return turn(await visit.json(), visit)
      },
    },
  }
}

function refuseOutsiders({ headers, isLocal }: Visit) {
  const host = (headers.host ?? '').replace(/:\d+$/, '')
  const named = ['127.0.0.1', 'localhost', '[::1]'].includes(host)
  const fromPage = headers.origin !== undefined || headers['sec-fetch-site'] !== undefined
  if (!isLocal || !named || fromPage) throw new Refusal(403, 'forbidden', '只能在本机使用。')
}
