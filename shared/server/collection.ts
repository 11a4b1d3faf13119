// The effects that all members can download.

/** One type of an effect. */
export type Preview = {
  class: string
  name: string
  count: number
  width: number
  height: number
  clip: boolean
}
/** What the uploading application said of an effect, as far as it said it. */
export type SaidOfEffect = {
  summary?: unknown
  still?: unknown
  effects?: unknown
  cues?: unknown
  width?: unknown
  height?: unknown
  player?: unknown
  section?: unknown
  kind?: unknown
  formerly?: unknown
  keywords?: unknown
  description?: unknown
  tags?: unknown
  holds?: unknown
  i18n?: unknown
}
export type SharedEffect = SaidOfEffect & {
  id: string
  name: string
  path: string
  group: string
  size: number
  sha256: string
  hash: string
  cover: boolean
  previews: Preview[]
  createdAt: number
}

export type CollectionCalls = {
  'GET /api/effects': { answer: { effects: SharedEffect[] } }
  'GET /api/effects/:id/pack': { answer: 'file' }
  'GET /api/effects/:id/cover': { answer: 'file' }
  'GET /api/effects/:id/previews/:index': { answer: 'file' }

  /** Its header `x-effect-meta` describes the effect. Members see an upload once it is published. */
  'PUT /api/effects/:id/pack': { body: 'file'; answer: { created: boolean } }
  'PUT /api/effects/:id/previews': { body: { hash: string; previews: Preview[] } }
  'PUT /api/effects/:id/previews/:index': { body: 'file' }
  'PUT /api/effects/:id/cover': { body: 'file' }
  'POST /api/effects/:id/publish': object
}
