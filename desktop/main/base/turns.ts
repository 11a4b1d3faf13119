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
