// The agent's tools as Claude Code sees them: a small server on this computer that holds each call until its result
// is known, however long that takes.

import { randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { asString, isRecord, type JsonRecord } from '../../../shared/narrow'

export const SERVER_NAME = 'lq'

export type ToolBlock = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }
export type ToolResult = { content: ToolBlock[]; isError: boolean }
export type ToolServer = { url: string; close: () => void }

export async function startToolServer(
  tools: JsonRecord[],
  call: (id: string, answer: (result: ToolResult) => void) => void,
): Promise<ToolServer> {
  // Known only to the program that is told it: other programs of this computer cannot call the tools.
  const path = `/${randomBytes(24).toString('hex')}`

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const end = (status: number) => void response.writeHead(status).end()
    if (request.method !== 'POST' || request.url !== path) return end(404)
    const asked = parsed(await textOf(request))
    if (!isRecord(asked)) return end(400)
    const { id, method } = asked
    if (id === undefined) return end(202)
    const params = isRecord(asked.params) ? asked.params : {}
    const send = (outcome: JsonRecord) => {
      if (response.destroyed) return
      response.writeHead(200, { 'content-type': 'application/json' })
      response.end(JSON.stringify({ jsonrpc: '2.0', id, ...outcome }))
    }
    if (method === 'tools/call') {
      const about = isRecord(params._meta) ? params._meta : {}
      return call(asString(about['claudecode/toolUseId']), result => send({ result }))
    }
    if (method === 'initialize') {
      const serverInfo = { name: SERVER_NAME, version: '1' }
      return send({
        result: { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo },
      })
    }
    if (method === 'tools/list') return send({ result: { tools: tools.map(listed) } })
    if (method === 'ping') return send({ result: {} })
    send({ error: { code: -32601, message: 'Method not found' } })
  }

  // A tool may work for an hour, or wait for the member.
  const server = createServer({ requestTimeout: 0, headersTimeout: 0, keepAliveTimeout: 0 }, (...both) => {
    answer(...both).catch(() => both[1].destroy()) // the caller has gone in the middle of its words
  })
  server.timeout = 0
  await new Promise<void>((done, failed) => {
    server.once('error', failed)
    server.listen(0, '127.0.0.1', done)
  })
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

const listed = ({ name, description, input_schema }: JsonRecord) => ({
  name,
  description: asString(description),
  inputSchema: input_schema,
})

async function textOf(request: IncomingMessage): Promise<string> {
  const pieces: Buffer[] = []
  for await (const piece of request as AsyncIterable<Buffer>) pieces.push(piece)
  return Buffer.concat(pieces).toString('utf8')
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
