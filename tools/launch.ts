// `npm start` once everything is installed: build what changed, start the server, then the application.

import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Devserver } from '../devserver/start'
import { buildAll, buildDir, repoDir, withTextReader } from './build'
import { seedBeside } from './seedBeside'

const serverDataDir = join(repoDir, '.run/server')
const SERVER_PORT = 8800 // where the application looks when nothing is said

export async function launch(args: string[]): Promise<number> {
  // It holds a password: only the application gets it, none of the programs that this one starts on the way.
  const { LUMAQUILL_MOCKUP_ACCOUNT } = process.env
  delete process.env.LUMAQUILL_MOCKUP_ACCOUNT
  const built = await buildAll()
  if (built.length > 0) console.log(`Built: ${built.join(', ')}.`)
  const server = process.env.LUMAQUILL_SERVER ? null : await ownServer()
  const address = process.env.LUMAQUILL_SERVER || server!.address
  const elsewhere = !address.endsWith(`:${SERVER_PORT}`)
  console.log(`Starting Lumaquill with the server ${address} …`)

  const core = spawn(process.execPath, [join(buildDir, 'core/main.js'), ...args], {
    stdio: 'inherit',
    env: {
      ...withTextReader,
      ...process.env,
      LUMAQUILL_MOCKUP_ACCOUNT,
      ...(elsewhere && { LUMAQUILL_SERVER: address }),
    },
  })
  const stopSeeding = server ? seedBeside(address, serverDataDir) : () => {}
  // The application ends first: its last calls still find the server.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => core.kill(signal))
  // npm passes a signal on to the shell between it and us, and that one ends without a word.
  const parent = process.ppid
  const watching = setInterval(() => {
    if (!process.env.npm_lifecycle_event || process.ppid === parent) return
    clearInterval(watching) // a second signal would cut short what the application still saves
    core.kill('SIGTERM')
  }, 1000)
  const exitCode = await new Promise<number>(resolve => {
    core.on('error', error => {
      console.error(error)
      resolve(1)
    })
    core.on('exit', code => resolve(code ?? 1))
  })
  clearInterval(watching)
  stopSeeding()
  await server?.close()
  return exitCode
}

async function ownServer(): Promise<Devserver> {
  const { startDevserver } = (await import(
    pathToFileURL(join(buildDir, 'devserver.js')).href
  )) as typeof import('../devserver/start')
  try {
    return await startDevserver({ port: SERVER_PORT, dataDir: serverDataDir })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
  }
  const running = { address: `http://127.0.0.1:${SERVER_PORT}`, close: async () => {} }
  if (await isDevserver(running.address)) return running
  console.log(`Port ${SERVER_PORT} belongs to another program; the server takes a free one.`)
  return startDevserver({ port: 0, dataDir: serverDataDir })
}

async function isDevserver(address: string): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(2000)
    const answer = await fetch(`${address}/control/calls`, { method: 'POST', body: '{}', signal })
    return answer.ok && 'calls' in ((await answer.json()) as object)
  } catch {
    return false
  }
}
