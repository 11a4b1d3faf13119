export type ReleaseCalls = {
  /** A feed or an archive; `shared/releases.ts` knows their names. */
  'GET /releases/:file': { answer: 'file' }
}
