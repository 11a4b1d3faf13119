// What a request is refused with: the frame of the routes makes the answer of it.

/** Members read `error` when the page has no words for `code`; it is Chinese as on the real service. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    readonly error: string,
  ) {
    super(`${status} ${code}`)
  }
}

export const badRequest = () => new Refusal(400, 'bad request', '请求的内容不完整或格式不对。')
export const notFound = (error = '没有找到。') => new Refusal(404, 'not-found', error)
