import { fork } from 'node:child_process'
import { join } from 'node:path'
import { AS_WORKER, endWithUs, OWN_GROUP } from '../../shared/node/endGroup'
import type { Worker, WorkerOptions } from './shell'

/** A Node process of its own for one built entry of the core. In it, `process.send` and "message" are the channel. */
export function startWorker(builtDir: string, { name, entry }: WorkerOptions): Worker {
  const child = fork(join(builtDir, `${entry}.js`), [], {
    // Byte arrays stay byte arrays.
    serialization: 'advanced',
    ...OWN_GROUP,
    env: { ...process.env, ...AS_WORKER },
    execArgv: [`--title=${name}`, '--enable-source-maps', '--import', LEAVE_WITH_CORE],
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  const exitListeners = new Set<(exitCode: number | null) => void>()
  let ended = false
  const kill = endWithUs(child)
  function end(exitCode: number | null) {
    if (ended) return
    ended = true
    kill() // programs that outlived it
    for (const listener of exitListeners) listener(exitCode)
  }
  child.on('exit', end)
  child.on('error', () => child.pid === undefined && end(null))

  return {
    send(message) {
      if (child.connected) child.send(message as object, () => {}) // an ending worker reports its exit
    },
    onMessage(listener) {
      child.on('message', listener)
      return () => void child.off('message', listener)
    },
    onExit(listener) {
      exitListeners.add(listener)
      return () => void exitListeners.delete(listener)
    },
    kill,
  }
}

// When the core is killed its workers lose their channel and end with everything they started. Looked at by a timer
// because a listener would keep a finished worker from ending.
const LEAVE_WITH_CORE = `data:text/javascript,${encodeURIComponent(
  `setInterval(() => {
    if (!process.connected) try { process.kill(-process.pid, 'SIGKILL') } finally { process.exit(1) }
  }, 1000).unref()`,
)}`
