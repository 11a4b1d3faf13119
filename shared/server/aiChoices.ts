// Which AI a member can choose for each kind of work.

export type AiPick = { model: string; effort: string }
export type AiProvider = { id: string; name: string; models: { id: string; name: string }[] }
export type AiChoices = {
  providers: AiProvider[]
  efforts: string[]
  /** What the server takes when nothing is chosen. */
  model: string
  effort: string
}
/** Finding, extracting and making effects, adding them to a video, and the chat itself. */
export type AiKind = 'chat' | 'segments' | 'extract' | 'add'

export type AiChoiceCalls = {
  'GET /api/chat/ai': { query: { kind?: AiKind }; answer: AiChoices }
}
