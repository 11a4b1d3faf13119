import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isNumber } from '../../shared/narrow'
import { readRecord } from './instance'

// In a browser of the member's own the page's storage hangs on the port, so the first one is kept. While another
// program holds it the window works under a port of the day, and finds its storage again later.
const portFile = (userDataDir: string) => join(userDataDir, 'window-port.json')
const FIRST_PORT = 21_000 // below the range from which systems give ports to outgoing connections

export function keptPort(userDataDir: string): number {
  const port = readRecord(portFile(userDataDir))?.port
  return isNumber(port) ? port : FIRST_PORT + Math.floor(Math.random() * 9000)
}

export function keepPort(userDataDir: string, port: number) {
  const kept = readRecord(portFile(userDataDir))?.port
  if (!isNumber(kept)) writeFileSync(portFile(userDataDir), JSON.stringify({ port }))
  else if (kept !== port)
    console.log(
      `Port ${kept} is taken by another program: the window forgets its layout until it is free again.`,
    )
}
