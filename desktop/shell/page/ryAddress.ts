// No browser lets us add a scheme, so the shell answers ry addresses on this computer's loopback address. This is
// the one translation, for page and shell alike:
//
//   ry://gallery/0a1b2c3d4e/live/index.html  →  http://<place>.gallery-<token>.localhost/0a1b2c3d4e/live/index.html
//
// The token proves that the address came from the application. Each host has its own, made from the run's secret, and
// in the gallery each effect: its page knows its own address and must not be able to work out any other. The place,
// made from the first part of the path, lets more than six videos load at once: browsers open no more connections to
// one host.

export type RyPlaces = {
  secret: string
  /** ":47100", or "" for the browser's own default. */
  port: string
}

export function createRyAddress({ secret, port }: RyPlaces): (address: string) => string {
  const tokens = new Map<string, string>()
  function tokenOf(room: string): string {
    const token = tokens.get(room) ?? ryToken(secret, room)
    tokens.set(room, token)
    return token
  }
  return address => {
    const [, host, rest = ''] = /^ry:\/\/([^/?#]+)(.*)$/is.exec(address) ?? []
    if (!host) return address
    const name = host.toLowerCase()
    const path = rest.startsWith('/') ? rest : `/${rest}`
    const token = tokenOf(roomOf(name, path))
    return `http://${placeOf(firstPart(path))}.${name}-${token}.localhost${port}${path}`
  }
}

/** What shares one token: a whole host, or one effect of the gallery. */
export const roomOf = (host: string, path: string) =>
  host === 'gallery' ? `${host}/${firstPart(path)}` : host

export const ryToken = (secret: string, room: string) => sha256(`${secret}/${room}`).slice(0, 24)

const firstPart = (path: string) => path.split(/[/?#]/, 2)[1] ?? ''

function placeOf(text: string): string {
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index++)
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193) >>> 0
  return `p${hash.toString(36)}`
}

// The browser's own SHA-256 only answers later, and an address is needed at once. Texts here are ASCII.
function sha256(text: string): string {
  const bytes = new Uint8Array(((text.length + 72) >> 6) << 6)
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index)
  bytes[text.length] = 0x80
  const view = new DataView(bytes.buffer)
  view.setUint32(bytes.length - 4, text.length * 8)

  const state = FIRST_PRIMES.slice(0, 8).map(prime => fraction(prime ** (1 / 2)))
  const rounds = FIRST_PRIMES.map(prime => fraction(prime ** (1 / 3)))
  const turn = (value: number, by: number) => (value >>> by) | (value << (32 - by))
  const words = new Int32Array(64)
  for (let block = 0; block < bytes.length; block += 64) {
    for (let index = 0; index < 64; index++) {
      if (index < 16) {
        words[index] = view.getInt32(block + index * 4)
        continue
      }
      const far = words[index - 15]!
      const near = words[index - 2]!
      const small = turn(far, 7) ^ turn(far, 18) ^ (far >>> 3)
      const large = turn(near, 17) ^ turn(near, 19) ^ (near >>> 10)
      words[index] = words[index - 16]! + small + words[index - 7]! + large
    }
    let [a, b, c, d, e, f, g, h] = state as [number, number, number, number, number, number, number, number]
    for (let index = 0; index < 64; index++) {
      const choice = (e & f) ^ (~e & g)
      const majority = (a & b) ^ (a & c) ^ (b & c)
      const first = h + (turn(e, 6) ^ turn(e, 11) ^ turn(e, 25)) + choice + rounds[index]! + words[index]!
      const second = (turn(a, 2) ^ turn(a, 13) ^ turn(a, 22)) + majority
      ;[h, g, f, e, d, c, b, a] = [g, f, e, (d + first) | 0, c, b, a, (first + second) | 0]
    }
    for (const [index, value] of [a, b, c, d, e, f, g, h].entries())
      state[index] = (state[index]! + value) | 0
  }
  return state.map(word => (word >>> 0).toString(16).padStart(8, '0')).join('')
}

const fraction = (value: number) => ((value % 1) * 2 ** 32) | 0
const FIRST_PRIMES = Array.from({ length: 312 }, (_, index) => index).filter(number => {
  for (let divisor = 2; divisor * divisor <= number; divisor++) if (number % divisor === 0) return false
  return number > 1
})
