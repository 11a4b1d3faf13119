import { Cancelled, throwIfCancelled } from './cancelling'

// A counted gate. A slot passes straight to the first waiter, so that a newcomer never overtakes one.
export function slots(count: number) {
  let free = count
  const waiters: (() => void)[] = []

  async function enter(signal?: AbortSignal) {
    throwIfCancelled(signal)
    if (free > 0) {
      free--
      return
    }
    await new Promise<void>((resolve, reject) => {
      const start = () => {
        signal?.removeEventListener('abort', leave)
        resolve()
      }
      const leave = () => {
        waiters.splice(waiters.indexOf(start), 1)
        reject(new Cancelled())
      }
      waiters.push(start)
      signal?.addEventListener('abort', leave, { once: true })
    })
  }

  return async function inSlot<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    await enter(signal)
    try {
      return await work()
    } finally {
      const next = waiters.shift()
      if (next) next()
      else free++
    }
  }
}

const STILL_IN_SIGHT_SECONDS = 20

/** As `slots`, but whatever somebody looks at now comes first. */
export function soughtSlots(count: number) {
  let free = count
  const waiters: { key: string; start: () => void }[] = []
  /** By when each came into sight. What is seen together stays in order, so whole seconds will do. */
  const soughtAt = new Map<string, number>()

  function startNext() {
    const rank = ({ key }: { key: string }) => soughtAt.get(key) ?? 0
    const first = waiters.reduce((best, waiter, at) => (rank(waiter) > rank(waiters[best]!) ? at : best), 0)
    const [next] = waiters.splice(first, 1)
    if (next) next.start()
    else free++
  }

  return {
    seek(key: string) {
      const seconds = Math.floor(performance.now() / 1000) + 1
      // Whoever asks again and again is no more urgent than others in sight.
      if (seconds - (soughtAt.get(key) ?? Number.NEGATIVE_INFINITY) > STILL_IN_SIGHT_SECONDS)
        soughtAt.set(key, seconds)
    },
    async inSlot<T>(key: string, work: () => Promise<T>): Promise<T> {
      if (free > 0) free--
      else await new Promise<void>(start => waiters.push({ key, start }))
      try {
        return await work()
      } finally {
        startNext()
      }
    },
  }
}

// Work that runs alone waits for everything called before it; the rest runs side by side.
export function beside() {
  let lastAlone: Promise<unknown> = Promise.resolve()
  const sideBySide = new Set<Promise<unknown>>()
  const settled = (work: Promise<unknown>) =>
    work.then(
      () => {},
      () => {},
    )

  return function run<T>(alone: boolean, work: () => Promise<T>): Promise<T> {
    if (alone) {
      const before = [lastAlone, ...sideBySide].map(settled)
      const answer = Promise.all(before).then(work)
      lastAlone = settled(answer)
      return answer
    }
    const answer = lastAlone.then(work)
    const done = settled(answer).then(() => {
      sideBySide.delete(done)
    })
    sideBySide.add(done)
    return answer
  }
}
