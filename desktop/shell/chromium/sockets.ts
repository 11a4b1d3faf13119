import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { WebSocket, WebSocketServer } from 'ws'

/** Accepts web sockets. Their package is loaded for the first one: the window's browser starts before that. */
export function createSockets(maxPayload: number) {
  let server: Promise<WebSocketServer> | null = null
  return async (
    request: IncomingMessage,
    socket: Duplex,
    head: Buffer,
    onOpen: (client: WebSocket) => void,
  ) => {
    server ??= import('ws').then(ws => new ws.WebSocketServer({ noServer: true, maxPayload }))
    const sockets = await server
    sockets.handleUpgrade(request, socket, head, onOpen)
  }
}
