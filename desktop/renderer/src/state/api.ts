// The page's calls to the server. They go through the core, which adds the member's sign-in; the page never has it.
import { asString, type JsonRecord } from '../../../../shared/narrow'
import type { AddressOf, AnswerOf, Method, PathFor, Question } from '../../../../shared/server/contract'
import type { ServerAnswer } from '../../../bridge/account'
import { bridge } from './bridge'

export class ApiError extends Error {
  constructor(
    /** 0: no answer came from the server. */
    readonly status: number,
    readonly code: string | undefined,
    /** The server's own text, in Chinese. */
    message: string,
  ) {
    super(message)
    this.name = 'ApiError'
  }
}

let tellReached = (_answered: boolean) => {}
let tellSignedOut = (_code: string | undefined) => {}

/** The one function that hears after every call whether the server answered. */
export const setReachedHandler = (handler: (answered: boolean) => void) => {
  tellReached = handler
}
/** The one function that hears of every answer that refuses the member's sign-in. */
export const setSignedOutHandler = (handler: (code: string | undefined) => void) => {
  tellSignedOut = handler
}

/** Something else than the server may answer, with none of the fields. */
export async function api<Name extends Method, Path extends PathFor<Name>>(
  method: Name,
  path: Path,
  ...[body]: Question<AddressOf<Name, Path>>
): Promise<Partial<AnswerOf<AddressOf<Name, Path>>>> {
  const json = await answered(bridge().api(method, path, body))
  return json as Partial<AnswerOf<AddressOf<Name, Path>>>
}

/** For a call of the bridge that asks the server, too. */
export async function answered(asked: Promise<ServerAnswer>): Promise<JsonRecord> {
  const answer = await asked
  tellReached(answer.status !== 0)
  throwIfRefused(answer)
  return answer.json
}

/** For calls that the core makes on the way, too. */
export function throwIfRefused({ status, json }: ServerAnswer) {
  if (status >= 200 && status < 300) return
  const code = typeof json.code === 'string' ? json.code : undefined
  if (status === 401) tellSignedOut(code)
  throw new ApiError(status, code, asString(json.error))
}
