import type { ServerParts } from '../parts'
import type { Routes } from '../routes'
import { createChats } from './chats'
import { createLocalAi } from './localAi/relay'
import { createAgentRuns } from './runs'

/** The agent that answers chats and makes effects with its hands on the member's computer. */
export function agentRoutes(parts: ServerParts): Routes {
  const runs = createAgentRuns(parts)
  const localAi = createLocalAi(parts)
  return {
    member: { ...runs.routes.member, ...createChats(parts, runs, localAi).member },
    admin: localAi.routes.admin,
  }
}
