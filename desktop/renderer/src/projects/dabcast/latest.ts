// Sends only the newest of many values, one at a time, and goes on trying while nobody answers.

export type Sent = 'saved' | 'refused' | 'lost'
const WAITS_MS = [1000, 3000, 10_000, 30_000]

export type Latest<Value> = ReturnType<typeof latest<Value>>

export function latest<Value>(send: (value: Value) => Promise<Sent>, changed: () => void) {
  let waiting: { value: Value } | null = null
  let isSending = false
  let hasFailed = false
  let lost = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  async function pass() {
    // A put or a flush may come during a wait; the old timer must not send a second time.
    clearTimeout(timer)
    if (isSending || !waiting) return
    const sent = waiting
    isSending = true
    const answer = await send(sent.value).catch((): Sent => 'lost')
    isSending = false
    // Compared as objects: put wraps each value anew, so even an equal value counts as newer.
    const isNewest = waiting === sent
    if (answer !== 'lost') lost = 0
    if (isNewest && answer !== 'lost') waiting = null
    // An outdated value raises no failure, but one already raised stays until something is saved.
    hasFailed = answer !== 'saved' && (isNewest || hasFailed)
    changed()
    if (!waiting) return
    if (answer !== 'lost') return void pass()
    // Counts after reading: the first loss waits 1000, the fourth and later ones 30,000.
    timer = setTimeout(() => void pass(), WAITS_MS[Math.min(lost++, WAITS_MS.length - 1)])
  }

  return {
    put(value: Value) {
      waiting = { value }
      changed()
      void pass()
    },
    isWaiting: () => waiting !== null,
    hasFailed: () => hasFailed,
    flush: () => void pass(),
  }
}
