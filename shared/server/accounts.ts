// Who is signed in, and how one signs in.

export type Member = {
  id: string
  name: string
  /** The member number. */
  uid?: string | number
  role?: string
  email?: string
  phone?: string
  username?: string
  localAi?: boolean
  runCommands?: boolean
}

export type AccountCalls = {
  /** `update`: the version that the application has to have. */
  'GET /api/me': { answer: { member: Member; update?: string } }
  'POST /api/auth/desktop/begin': {
    body: { challenge: string; state: string; app: string }
    answer: { request: string; minutes: number }
  }
  'POST /api/auth/desktop/exchange': {
    body: { code: string; verifier: string }
    answer: { token: string; member: Member }
  }
  'POST /api/login': { body: { login: string; password: string }; answer: { token: string } }
  'POST /api/logout': object
}
