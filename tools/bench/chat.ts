/*
 * Measures what a long conversation costs, first in the recorder alone and then in the page of the
 * running application. For the page, a small server stands between the application and the
 * development server: it answers the chat requests itself, counts them, and passes everything else
 * on. The time the page was busy, divided by the reads in that time, gives the cost of one read.
 * That is compared with changing a single letter while the reads are held back.
 */
import { createServer, request as httpRequest } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startDevserver } from '../../devserver/start'
import { AgentRecorder } from '../../kits/chat-view/agentRecorder'
import type { RecorderWords } from '../../kits/chat-view/turnRecorder'
import type { BenchRow, BenchRows } from '../benchRow'
import { repoDir } from '../build'
import { freshHome, removeHome, startApp } from '../drive'
import { signedInEnvironment } from '../signedIn'

const EVENTS = 20_000

const words: RecorderWords = {
  rowTitle: kind => kind,
  stepTitle: () => 'Step',
  retrying: ({ attempt }) => String(attempt),
  retried: String,
}
/** A long turn: an answer that comes word by word, and calls that are reported twice. */
const events = Array.from({ length: EVENTS }, (_, index) => {
  if (index % 4 < 2) return { kind: 'delta', text: `word ${index}${index % 40 === 0 ? '\n' : ' '}` }
  // Two events in a row share an id, as 6 >> 2 and 7 >> 2 are both 1: event 6 reports the call c1
  // as running, event 7 as done.
  const step = { kind: 'read', text: `file ${index}`, id: `c${index >> 2}`, tool: 'read_file' }
  return { kind: 'step', text: JSON.stringify({ ...step, status: index % 4 === 2 ? 'running' : 'ok' }) }
})
type Metric = { name: string; value: number }
/**
 * Does not wait for a promise, so the work has to be synchronous.
 */
const timed = (work: () => unknown) => {
  const startedMs = performance.now()
  work()
  return performance.now() - startedMs
}

const ANSWERS = 100
const STEPS = 50
const answers = Array.from({ length: ANSWERS }, (_, id) => {
  const events = Array.from({ length: STEPS }, (_, index) => {
    const step = { kind: 'read', text: `第 ${index} 个`, id: `c${index}`, tool: 'read_file', status: 'ok' }
    // 200 characters of output for each step, which makes 5,000 steps with some weight in every
    // read of the talk.
    return { kind: 'step', text: JSON.stringify({ ...step, outputTail: 'line '.repeat(40) }) }
  })
  return { id, role: 'ai', text: `Answer ${id}`, status: 'done', agent: { events } }
})

/** Stands before a server and answers for it in every conversation, in which a message is being answered. */
async function talkingServer(server: string, { speaks }: { speaks: boolean }) {
  // Counts the answered reads, and numbers the new words when the server speaks.
  let reads = 0
  /** A read waits for it. */
  let rest = Promise.resolve()
  const site = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, server)
    if (pathname.endsWith('/chat')) {
      // Settled at first. While whileSilent works, reads hang here and the page gets nothing new
      // to draw.
      await rest
      reads++
      const last = { seq: speaks ? reads : 1, kind: 'delta', text: `word ${reads} ` }
      // When it speaks, the third read carries number 3, which is new to a reader that has seen 2.
      // When it does not, the number stays 1, so only a reader that has not seen it yet gets the
      // event.
      const events = last.seq > Number(searchParams.get('after')) ? [last] : []
      const asked = {
        id: ANSWERS,
        role: 'user',
        text: 'Go on',
        status: 'running',
        live: { run: 'a_1', events },
      }
      response.setHeader('content-type', 'application/json')
      return response.end(JSON.stringify({ messages: [...answers, asked] }))
    }
    const { method, headers } = request
    const passed = httpRequest(server + request.url, { method, headers }, answer => {
      response.writeHead(answer.statusCode!, answer.headers)
      answer.pipe(response)
    })
    // The headers may already be on their way, too late for an error status, so the connection is
    // cut.
    passed.on('error', () => response.destroy())
    request.pipe(passed)
  })
  // Port 0 lets the system choose a free one, which the address below then reads back.
  await new Promise<void>(resolve => site.listen(0, '127.0.0.1', resolve))
  return {
    address: `http://127.0.0.1:${(site.address() as AddressInfo).port}`,
    reads: () => reads,
    async whileSilent(work: () => Promise<number>) {
      let speakAgain = () => {}
      // The promise calls its function at once, so speakAgain is the real one before the work
      // begins. Reads are let go even when the work fails.
      rest = new Promise(resolve => {
        speakAgain = resolve
      })
      return work().finally(speakAgain)
    },
    close: () => site.close(),
  }
}

/** In time of the processor, so that other work on the computer counts little. */
async function readsWhileAnswered(name: string, answer: { speaks: boolean }): Promise<BenchRow> {
  const home = freshHome()
  const server = await startDevserver({ port: 0, dataDir: join(home, 'server') })
  const talking = await talkingServer(server.address, answer)
  const { page, devtools, close } = await startApp({ home, env: signedInEnvironment(talking) })
  await page.click('hub-pic')
  await page.drop('project-import', [join(repoDir, 'docs/lumaquill.png')])
  await page.click('open-chat')
  await page.text('chat-live-answer')
  // Chooses the clock of the durations, so it comes before the first reading of the metrics.
  await devtools('Performance.enable', { timeDomain: 'threadTicks' })

  async function busyMs(work: () => Promise<unknown>) {
    const soFar = async () => {
      const { metrics } = (await devtools('Performance.getMetrics')) as { metrics: Metric[] }
      // A running total in seconds. Only the difference of two readings, in milliseconds, says
      // something about the work between them.
      return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000
    }
    const before = await soFar()
    await work()
    return (await soFar()) - before
  }
  return {
    name: `reading a talk of ${ANSWERS} answers again, ${name}`,
    unit: 'ms of the page',
    async ours() {
      await wait(1000)
      const before = talking.reads()
      const busy = await busyMs(() => wait(4000))
      // 30 ms of work during 4 reads count as 7.5 ms for each. At least one read has to fall into
      // the four seconds.
      return busy / (talking.reads() - before)
    },
    against: {
      name: 'drawing one changed letter',
      measure: () =>
        talking.whileSilent(async () => {
          // Gives the page time to finish drawing a read that was answered just before the
          // silence.
          await wait(1000)
          // The script changes the text ten times, so a tenth is the cost of one change.
          return (await busyMs(() => page.evaluate(CHANGE_LETTERS))) / 10
        }),
    },
    async close() {
      // This is the close of the application from above, not this method. The application goes
      // first, then the server it talks to, then the one behind that, and the folder last.
      await close()
      talking.close()
      await server.close()
      removeHome(home)
    },
  }
}

/**
 * Replaces the last character by a digit, so the length of the text stays the same. The pause of
 * 400 ms lets each change be drawn by itself instead of all ten at once.
 */
const CHANGE_LETTERS = `(async () => {
  const text = document.querySelector('[data-ui-id="chat-live-answer"]').firstChild
  for (let count = 0; count < 10; count++) {
    text.data = text.data.slice(0, -1) + count
    await new Promise(resolve => setTimeout(resolve, 400))
  }
})()`

export const rows: BenchRows = [
  () => ({
    name: `folding ${EVENTS} events of a turn`,
    unit: 'ms',
    ours: async () =>
      timed(() => {
        // A new recorder for each run, or the events of earlier runs would pile up in it.
        const recorder = new AgentRecorder(words)
        for (const { kind, text } of events) recorder.progress(kind, text)
        return recorder.whole('')
      }),
    against: {
      name: 'parsing their JSON',
      // Only steps carry JSON. The words of the answer are skipped.
      measure: async () => timed(() => events.map(({ kind, text }) => kind === 'step' && JSON.parse(text))),
    },
  }),
  () => readsWhileAnswered('nothing new', { speaks: false }),
  () => readsWhileAnswered('a new word each time', { speaks: true }),
]
