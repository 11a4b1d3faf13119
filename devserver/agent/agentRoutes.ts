import type { ServerParts } from '../parts'
import type { Routes } from '../routes'
import { createAgentRuns } from './runs'
import { createChats } from './talking/chats'
import { createLocalAi } from './talking/localAi/relay'

/** The agent that answers chats and makes effects with its hands on the member's computer. */
export function agentRoutes(parts: ServerParts): Routes {
  const runs = createAgentRuns(parts)
  const localAi = createLocalAi(parts)
  return {
    member: { ...runs.routes.member, ...createChats(parts, runs, localAi).member },
    admin: localAi.routes.admin,
  }
}
