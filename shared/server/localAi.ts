// The AI on a member's own computer: it answers for the server's agent, or makes effects by itself.

import type { JsonRecord } from '../narrow'
import type { Language } from '../vocabulary'
import type { Span } from './finder'

export type LocalAiCalls = {
  'PUT /api/local-ai': { body: { on: boolean } }
  /** `have`: the open conversations, separated by commas. `live`: those that go on. */
  'GET /api/local-ai/next': { query: { have: string }; answer: { jobs: JsonRecord[]; live: string[] } }
  'POST /api/local-ai/jobs/:job/pieces': { body: { pieces: [kind: string, text: string][] } }
  'POST /api/local-ai/jobs/:job/done': { body: { response: object } | { error: string } }
  /** A picture that a job only names. */
  'GET /api/local-ai/files/:file': { answer: 'file' }
  'POST /api/local-ai/make-words': {
    body: {
      hub: string
      video: string
      title: string
      spans: Span[]
      written: boolean
      root: string
      names: Language
      brief: boolean
    }
    answer: { request: string; goOn: string; check: string }
  }
  'POST /api/local-ai/runs': { body: { runs: { id: string; member: string }[] } }
}
