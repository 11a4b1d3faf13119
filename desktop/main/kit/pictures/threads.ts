import { Worker } from 'node:worker_threads'

/** So many pixels are worked on at the same time, at some fifty bytes each. */
const MOST_PIXELS = 8_000_000

/** Threads of one built file. Each gets the data, and then answers one message after the other. */
export function startThreads(file: string, count: number, data: unknown) {
  // They would inherit what watches over this process from within.
  const options = { workerData: data, execArgv: [] }
  const threads = Array.from({ length: count }, () => new Worker(file, options))
  const failed = new Promise<never>((_, reject) => {
    for (const thread of threads) thread.on('error', reject)
  })
  failed.catch(() => {}) // whoever asks hears of it

  return {
    /** Nobody answers this. */
    tellAll(message: unknown) {
      for (const thread of threads) thread.postMessage(message)
    },
    /** The answers in the order of the asks, which come with how many pixels they look at. */
    askEach<Answer>(asks: readonly unknown[], pixels: readonly number[]): Promise<Answer[]> {
      const answers: Answer[] = []
      const waiting = [...asks.keys()].sort((a, b) => pixels[b]! - pixels[a]!)
      const idle = [...threads]
      let inWork = 0
      const done = new Promise<Answer[]>(resolve => {
        function startNext() {
          if (waiting.length === 0 && idle.length === threads.length) resolve(answers)
          while (idle.length > 0) {
            const next = waiting.findIndex(ask => inWork === 0 || inWork + pixels[ask]! <= MOST_PIXELS)
            if (next < 0) return
            const ask = waiting.splice(next, 1)[0]!
            const thread = idle.pop()!
            inWork += pixels[ask]!
            thread.once('message', (answer: Answer) => {
              answers[ask] = answer
              inWork -= pixels[ask]!
              idle.push(thread)
              startNext()
            })
            thread.postMessage(asks[ask])
          }
        }
        startNext()
      })
      return Promise.race([done, failed])
    },
    end: () => Promise.all(threads.map(thread => thread.terminate())),
  }
}
