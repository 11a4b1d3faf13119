// What the server is told about the effects on members' computers.

import type { Language } from '../vocabulary'

export type MemberEffectCalls = {
  'PUT /api/me/effects': { body: { effects: object[] } }
  'POST /api/effects/describe-prompt': {
    body: {
      name: string
      group: string | null
      type: string
      summary: string
      texts: string[]
      holds: string[]
      canvas: { width: number; height: number } | null
      /** A picture of it in its folder; may be empty. */
      image: string
      /** The language of the names to be given. */
      names: Language
      keywords: 1
    }
    answer: { prompt: string; keywords: boolean; model?: string; effort?: string }
  }
  /** Answers the digests of the files that the server does not have yet. */
  'POST /api/effect-versions': {
    body: { id: string; files: { sha256: string }[]; fonts: { sha256: string }[] }
    answer: { missing: string[] }
  }
  'PUT /api/effect-versions/files/:sha256': { body: 'file' }
}
