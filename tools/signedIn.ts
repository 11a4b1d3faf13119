// For roads that begin behind the sign-in: a server, and an application that starts with a member signed in.

import { type TestServer, withServer } from '../devserver/testServer'
import { type DrivenApp, withApp } from './drive'

export type Member = 'mei' | 'ada'
const PASSWORD = 'lumaquill'

export const signedInEnvironment = (server: Pick<TestServer, 'address'>, member: Member = 'mei') => ({
  LUMAQUILL_SERVER: server.address,
  LUMAQUILL_MOCKUP_ROUND: 'test',
  LUMAQUILL_MOCKUP_ACCOUNT: JSON.stringify({ login: member, password: PASSWORD }),
})

/** Ada is an admin. */
export function withSignedInApp(
  road: (app: DrivenApp, server: TestServer) => Promise<void>,
  { member, env, greets }: { member?: Member; env?: Record<string, string>; greets?: boolean } = {},
) {
  return withServer(server =>
    withApp({ greets, env: { ...signedInEnvironment(server, member), ...env } }, async app => {
      await app.page.waitFor(`document.querySelector('[data-ui-id="places"]') !== null`, 'the signed-in page')
      await road(app, server)
    }),
  )
}
