// A server on a free port with a data folder of its own, and a client that speaks like the application.

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { JsonRecord } from '../shared/narrow'
import { startDevserver } from './start'

export type TestServer = {
  address: string
  restart: () => Promise<void>
  control: (name: string, body?: JsonRecord) => Promise<JsonRecord>
}

/**
 * Gives work a server over a fresh temporary folder, and removes both even when work throws.
 */
export async function withServer(work: (server: TestServer) => Promise<void>) {
  const dataDir = await mkdtemp(join(tmpdir(), 'devserver-'))
  const options = { port: 0, dataDir, workMs: 0 }
  let running = await startDevserver(options)
  const server: TestServer = {
    address: running.address,
    restart: async () => {
      // The old server must be closed before the next opens the same folder. Data on disk
      // survives, but port 0 may yield another port, so the address is updated in the shared
      // object; a copy of the old string goes stale.
      await running.close()
      running = await startDevserver(options)
      server.address = running.address
    },
    control: async (name, body = {}) => {
      const answer = await fetch(`${server.address}/control/${name}`, {
        method: 'POST',
        body: JSON.stringify(body),
        headers: {},
      })
      if (!answer.ok) throw new Error(`control ${name}: ${answer.status}`)
      return (await answer.json()) as JsonRecord
    },
  }
  try {
    await work(server)
  } finally {
    // After a restart this is the newest server. It closes before its folder is deleted.
    await running.close()
    await rm(dataDir, { recursive: true, force: true })
  }
}

/**
 * Reads server.address at each request, so a client keeps working, token included, across a
 * restart.
 */
export function clientOf(server: Pick<TestServer, 'address'>, device = 'laptop') {
  const client = {
    token: '',
    /** Sent with every request from now on. */
    headers: {} as Record<string, string>,
    // Resolves whatever the status. A Buffer goes out as bytes, anything else as JSON, so a plain
    // string arrives in quotes. Entries in client.headers come last and override the defaults of
    // the same spelling.
    raw(path: string, method = 'GET', body?: unknown, type = 'application/json') {
      return fetch(server.address + path, {
        method,
        headers: {
          'x-lumaquill-client': 'desktop',
          'x-lumaquill-version': '1.9.2',
          'x-lumaquill-device': device,
          'x-lumaquill-device-name': device,
          ...(client.token && { 'x-lumaquill-session': client.token }),
          ...(body !== undefined && { 'content-type': type }),
          ...client.headers,
        },
        body:
          body === undefined
            ? undefined
            : Buffer.isBuffer(body)
              ? new Uint8Array(body)
              : JSON.stringify(body),
      })
    },
    async send(method: string, path: string, body?: unknown, type?: string) {
      // Refusals come back as status and json instead of throwing, but a body that is not JSON
      // rejects; use raw for those.
      const answer = await client.raw(path, method, body, type)
      return { status: answer.status, json: (await answer.json()) as JsonRecord }
    },
    get: (path: string) => client.send('GET', path),
    post: (path: string, body?: unknown) => client.send('POST', path, body),
    async signIn(login: string, password = 'lumaquill') {
      const answer = await client.post('/api/login', { login, password })
      if (answer.status !== 200) throw new Error(`sign-in of ${login}: ${answer.status}`)
      // Later requests carry this token; a failed sign-in throws above and leaves the earlier one
      // in place.
      client.token = String(answer.json.token)
    },
  }
  return client
}
