import { report } from '../base/report'

const RETRY_MS = 30_000
// A server that lacks the route is older than this copy, and is not replaced within seconds.
const RETRY_OLD_MS = 600_000

/**
 * Makes the flush of an outbox: `sendAll` runs at most once at a time, and runs again later when it asks for
 * that with the status that stopped it.
 */
export function retryingFlush(
  sendAll: (again: (status: number) => void) => Promise<void>,
  retryMs = RETRY_MS,
  slowStatuses = [404],
): () => Promise<void> {
  let sending: Promise<void> | null = null
  let retry: NodeJS.Timeout | null = null

  function again(status: number) {
    if (retry) return
    retry = setTimeout(
      () => {
        retry = null
        void flush()
      },
      slowStatuses.includes(status) ? Math.max(retryMs, RETRY_OLD_MS) : retryMs,
    )
    retry.unref()
  }

  function flush() {
    sending ??= sendAll(again)
      .catch(error => {
        report('Sending what waits in an outbox', error)
        again(0)
      })
      .finally(() => {
        sending = null
      })
    return sending
  }
  return flush
}
