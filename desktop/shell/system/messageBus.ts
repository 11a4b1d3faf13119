/*
 * Opens a socket to the desktop's message bus, signs in as the current user and returns an object
 * for calls and signals. Replies and signals arrive on one stream, so a shared set of waits links
 * them to callers: each wait has a test for messages, and the first message that passes settles
 * it. A closing socket rejects whatever still waits.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { type BusMessage, type BusValue, CALL, ERROR, readMessage, SIGNAL, writeMessage } from './busMessage'

// The desktop's message bus, for a talk of several calls: the command line tools for it hang up after each one, and
// some services forget a caller who does.

export type BusObject = { service: string; path: string }
export type MessageBus = {
  /** The member with its interface before it: "org.freedesktop.DBus.Hello". */
  call(to: BusObject, member: string, type?: string, ...body: BusValue[]): Promise<BusValue[]>
  /** What the object's next signal of this name says. */
  signal(path: string, member: string): Promise<BusValue[]>
  close(): void
}

export const BUS = { service: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus' }

/** Takes the address that the desktop puts into the environment. */
export async function connectBus(address: string): Promise<MessageBus> {
  // "unix:path=/run/user/1000/bus,guid=1f" gives kind "path" and name "/run/user/1000/bus". An
  // abstract name gets a leading zero byte instead of a file.
  const [, kind, name = ''] = /unix:(path|abstract)=([^,;]+)/.exec(address) ?? []
  if (!kind) throw new Error('There is no message bus')
  const socket = connect((kind === 'abstract' ? '\0' : '') + decodeURIComponent(name))
  const waiting = new Set<{
    takes: (message: BusMessage) => boolean
    end: (with_: BusMessage | Error) => void
  }>()
  const next = (takes: (message: BusMessage) => boolean) =>
    new Promise<BusValue[]>((resolve, reject) => {
      const wait = {
        takes,
        end(answer: BusMessage | Error) {
          waiting.delete(wait)
          if (answer instanceof Error) reject(answer)
          else if (answer.kind === ERROR) reject(new Error(`${answer.fields.error}: ${answer.body[0]}`))
          else resolve(answer.body)
        },
      }
      waiting.add(wait)
    })
  await once(socket, 'connect')
  // Without a listener an error event would end the process.
  socket.on('error', () => {}) // it closes next
  socket.on('close', () => {
    for (const wait of [...waiting]) wait.end(new Error('The message bus has hung up'))
  })

  // The user number goes as hex of its decimal digits: 1000 becomes 31303030.
  const user = Buffer.from(String(process.getuid!())).toString('hex')
  socket.write(`\0AUTH EXTERNAL ${user}\r\n`)
  const [greeting] = (await once(socket, 'data')) as [Buffer]
  if (!greeting.toString().startsWith('OK')) throw new Error('The message bus refused this user')
  socket.write('BEGIN\r\n')

  let received: Buffer = Buffer.alloc(0)
  socket.on('data', (data: Buffer) => {
    received = Buffer.concat([received, data])
    // A chunk may hold several messages or part of one; the unread tail stays for the next chunk.
    for (let read = readMessage(received); read; read = readMessage(received)) {
      received = read.rest
      const { message } = read
      for (const wait of [...waiting]) if (wait.takes(message)) wait.end(message)
    }
  })

  let lastSerial = 0
  const bus: MessageBus = {
    call({ service, path }, member, type, ...body) {
      const serial = ++lastSerial
      const dot = member.lastIndexOf('.')
      const fields = { service, path, interface: member.slice(0, dot), member: member.slice(dot + 1) }
      // The wait is in place before the call is written. Errors carry replyTo too, and reject it.
      const answer = next(({ fields }) => fields.replyTo === serial)
      socket.write(writeMessage({ kind: CALL, serial, fields: { ...fields, ...(type && { type }) }, body }))
      return answer
    },
    // Sees later messages only, so ask before the call that causes the signal.
    signal: (path, member) =>
      next(({ kind, fields }) => kind === SIGNAL && fields.path === path && fields.member === member),
    close: () => void socket.destroy(),
  }
  // The bus accepts no other call before Hello.
  await bus.call(BUS, 'org.freedesktop.DBus.Hello')
  return bus
}
