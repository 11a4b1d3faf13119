// A whole Lumaquill server for development and tests: real accounts, files and bills over real data on disk, with an
// AI that is scripted but looks at what it is sent. This file only puts the subjects together.

import { mkdirSync, realpathSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { agentRoutes } from './agent/agentRoutes'
import { aiChoiceRoutes } from './aiChoices'
import { controlRoutes } from './control'
import { dabcastRoutes } from './dabcast'
import { pageRoutes } from './pages'
import { createParts } from './parts'
import { releaseRoutes } from './releases'
import { reportRoutes } from './reports'
import { createFrame } from './routes'

export type DevserverOptions = {
  /** 0 takes any free port. */
  port: number
  dataDir: string
  /** How long AI work takes, about; tests give 0. */
  workMs?: number
}

export type Devserver = { address: string; close: () => Promise<void> }

export async function startDevserver({ port, dataDir, workMs = 2000 }: DevserverOptions): Promise<Devserver> {
  mkdirSync(dataDir, { recursive: true })
  const parts = createParts(dataDir, { workMs })
  const answer = createFrame(
    [
      parts.accounts.routes,
      parts.credits.routes,
      parts.works.routes,
      parts.projects.routes,
      parts.collection.routes,
      parts.library.routes,
      parts.memberEffects.routes,
      agentRoutes(parts),
      dabcastRoutes(parts),
      reportRoutes(parts),
      aiChoiceRoutes,
      pageRoutes(parts),
      releaseRoutes(parts),
      controlRoutes(parts),
    ],
    { signedIn: parts.accounts.signedIn, faults: parts.faults },
  )

  // Long uploads and long waits for the next piece of work are ordinary here.
  const server = createServer({ requestTimeout: 0, keepAliveTimeout: 65_000 }, answer)
  await new Promise<void>((done, failed) => {
    server.once('error', failed)
    server.listen(port, '127.0.0.1', done)
  })
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise(done => {
        server.close(() => done())
        server.closeAllConnections()
      }),
  }
}

const startedDirectly = process.argv[1] && realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)
if (startedDirectly) {
  const port = Number(process.argv[2] ?? process.env.LUMAQUILL_SERVER_PORT ?? 8800)
  const dataDir = resolve(process.env.LUMAQUILL_SERVER_DATA ?? '.run/server')
  try {
    const server = await startDevserver({ port, dataDir })
    console.log(`Lumaquill development server on ${server.address} (data in ${dataDir})`)
    for (const signal of ['SIGINT', 'SIGTERM'] as const) {
      process.once(signal, async () => {
        await server.close()
        process.exit()
      })
    }
  } catch (error) {
    const taken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
    console.error(taken ? `Port ${port} is in use: is another development server running?` : error)
    process.exitCode = 1
  }
}
