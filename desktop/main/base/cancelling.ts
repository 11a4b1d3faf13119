import { messageOf } from '../../../shared/narrow'

/** How a stopped job answers, to the page and to the one who called it. */
export const CANCELLED = 'cancelled'
export class Cancelled extends Error {
  override name = 'Cancelled'
  constructor() {
    super(CANCELLED)
  }
}

export function throwIfCancelled(signal: AbortSignal | undefined) {
  if (signal?.aborted) throw new Cancelled()
}

export const isCancelled = (error: unknown) => error instanceof Cancelled

/** Why a job failed, as a text for its answer. Once its signal aborted, whatever it failed with came from that. */
export const failureText = (error: unknown, signal: AbortSignal | undefined): string =>
  signal?.aborted || isCancelled(error) ? CANCELLED : messageOf(error)

/** Waits for work that cannot be ended itself, but no longer than until the signal aborts. */
export function orCancelled<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise<T>((resolve, reject) => {
    const leave = () => reject(new Cancelled())
    if (signal.aborted) leave()
    signal.addEventListener('abort', leave, { once: true })
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', leave))
  })
}
