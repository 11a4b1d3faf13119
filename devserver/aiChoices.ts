// Which AI a member can choose for each kind of work. This server's own is scripted; members who let Claude Code
// answer on their computer are offered it too.

import type { Routes } from './routes'

const scripted = {
  id: 'lumaquill',
  name: 'Lumaquill',
  models: [
    { id: 'scripted', name: 'Scripted' },
    { id: 'scripted-thorough', name: 'Scripted, thorough' },
  ],
}
const claudeCode = {
  id: 'claudeCode',
  name: 'Claude Code',
  models: [
    { id: 'opus', name: 'Opus' },
    { id: 'sonnet', name: 'Sonnet' },
  ],
}

export const aiChoiceRoutes: Routes = {
  member: {
    'GET /api/chat/ai': ({ member, query }) => {
      // Finding and choosing look at pictures and lines sent here, which only the server's own AI can do.
      const isLocal = member.localAi === true && !['segments', 'add'].includes(query.get('kind') ?? '')
      return {
        providers: isLocal ? [claudeCode, scripted] : [scripted],
        efforts: ['low', 'medium', 'high', 'xhigh', 'max'],
        model: isLocal ? 'opus' : 'scripted',
        effort: 'medium',
      }
    },
  },
}
