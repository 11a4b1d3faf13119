// How the desktop's message bus writes its messages: each value at a place that its size divides, texts and lists with
// their length before them. Only the types that we meet are here.

/** Bytes are a Buffer, a dictionary is a list of pairs, everything else is as it is. */
export type BusValue = number | string | boolean | Buffer | Variant | BusValue[]
/** A value that brings its type along. */
export type Variant = { type: string; value: BusValue }

/**
 * Turns bus messages into bytes and back, led by type strings such as "a{sv}". Writing encodes the
 * body first, because the head has to state its length, and pads the head to a multiple of 8
 * before joining the two. Reading takes both lengths from the first 16 bytes, and decodes only
 * once the whole message is there. The encoder and the decoder walk a type the same way and each
 * count places from zero in their own buffer, which fits because head and body both begin at a
 * multiple of 8.
 */
type Field = keyof typeof FIELDS
export type BusMessage = {
  kind: number
  serial: number
  /** `type` tells what the body holds. */
  fields: Partial<Record<Field, BusValue>>
  body: BusValue[]
}

export const CALL = 1
export const ANSWER = 2
export const ERROR = 3
export const SIGNAL = 4

const FIELDS = { path: 1, interface: 2, member: 3, error: 4, replyTo: 5, service: 6, type: 8 }
/**
 * A field without an entry here is written as a text, 's'.
 */
const FIELD_TYPES: Partial<Record<Field, string>> = { path: 'o', replyTo: 'u', type: 'g' }
const HEAD = '(yyyyuua(yv))'
/**
 * Four single bytes and three numbers of four bytes. The last number is the size of the field
 * list, so 16 bytes are enough to tell where the head ends.
 */
const HEAD_BYTES = 16
const LOW_BYTE_FIRST = 'l'.charCodeAt(0)

export function writeMessage({ kind, serial, fields, body }: BusMessage): Buffer {
  const bodyBytes = written(`(${fields.type ?? ''})`, body)
  const named = (Object.keys(fields) as Field[]).map(name => [
    FIELDS[name],
    { type: FIELD_TYPES[name] ?? 's', value: fields[name]! },
  ])
  const head = written(HEAD, [LOW_BYTE_FIRST, kind, 0, 1, bodyBytes.length, serial, named])
  // The padding counts neither in the head's list size nor in the body's length, so the reader has
  // to work it out again.
  return Buffer.concat([head, Buffer.alloc(gap(head.length, 8)), bodyBytes])
}

/** The first message and what follows it; null while it is not whole. */
export function readMessage(bytes: Buffer): { message: BusMessage; rest: Buffer } | null {
  if (bytes.length < HEAD_BYTES) return null
  // The list begins at 16, already a multiple of 8, so nothing lies between its size and its first
  // entry. A size of 45 gives a head end of 61 and a body at 64.
  const headEnd = HEAD_BYTES + bytes.readUInt32LE(HEAD_BYTES - 4)
  const bodyAt = headEnd + gap(headEnd, 8)
  const end = bodyAt + bytes.readUInt32LE(4)
  if (bytes.length < end) return null
  const [, kind, , , , serial, named] = read(HEAD, bytes) as [...number[], [number, Variant][]]
  const fields: BusMessage['fields'] = {}
  for (const name of Object.keys(FIELDS) as Field[]) {
    // Going through the known names means that a field with any other number is passed over
    // without an error.
    const found = (named as [number, Variant][]).find(([id]) => id === FIELDS[name])
    if (found) fields[name] = found[1].value
  }
  const body = read(`(${fields.type ?? ''})`, bytes.subarray(bodyAt, end)) as BusValue[]
  return {
    message: { kind: kind as number, serial: serial as number, fields, body },
    rest: bytes.subarray(end),
  }
}

/**
 * The bytes missing to the next multiple: gap(13, 8) is -13 & 7 = 3, and gap(16, 8) is 0. The mask
 * works only for powers of two.
 */
const gap = (at: number, align: number) => -at & (align - 1)
const isStruct = (type: string) => /^[({]/.test(type)
/**
 * Texts and lists start with a four-byte length, so they align like numbers; 'g' and 'v' start
 * with a single byte.
 */
const alignOf = (type: string) => (isStruct(type) ? 8 : /^[ygv]/.test(type) ? 1 : 4)

/** The types one after another: "a{sv}(oay)b" holds three. */
function typesIn(text: string): string[] {
  const types: string[] = []
  let depth = 0
  let from = 0
  for (const [at, letter] of [...text].entries()) {
    if ('({'.includes(letter)) depth++
    if (')}'.includes(letter)) depth--
    // An 'a' is only the start of a type, and inside brackets nothing is complete, so the slice
    // goes on growing.
    if (depth > 0 || letter === 'a') continue
    types.push(text.slice(from, at + 1))
    from = at + 1
  }
  return types
}

function written(type: string, value: BusValue): Buffer {
  const parts: Buffer[] = []
  let length = 0
  function put(part: Buffer) {
    parts.push(part)
    length += part.length
  }
  function putNumber(value: number) {
    const bytes = Buffer.alloc(4)
    bytes.writeUInt32LE(value)
    put(bytes)
  }

  function write(type: string, value: BusValue) {
    put(Buffer.alloc(gap(length, alignOf(type))))
    if (isStruct(type)) {
      for (const [index, part] of typesIn(type.slice(1, -1)).entries())
        write(part, (value as BusValue[])[index]!)
    } else if (type[0] === 'a') {
      const item = type.slice(1)
      const sizeAt = parts.length
      // The size is known only after the items are written, so a zero holds its place until then.
      putNumber(0)
      put(Buffer.alloc(gap(length, alignOf(item)))) // not part of the size
      const from = length
      if (Buffer.isBuffer(value)) put(value)
      else for (const one of value as BusValue[]) write(item, one)
      // This changes the very buffer that is already in the list of parts, so it has to happen
      // before they are joined.
      parts[sizeAt]!.writeUInt32LE(length - from)
    } else if (type === 'v') {
      const variant = value as Variant
      write('g', variant.type)
      write(variant.type, variant.value)
    } else if (type === 'y') put(Buffer.of(Number(value)))
    else if (type === 'b' || type === 'u') putNumber(Number(value))
    else {
      // The length is in bytes, not letters, and leaves out the closing zero, which is written all
      // the same.
      const text = Buffer.from(`${value}\0`)
      if (type === 'g') put(Buffer.of(text.length - 1))
      else putNumber(text.length - 1)
      put(text)
    }
  }
  write(type, value)
  return Buffer.concat(parts)
}

function read(type: string, bytes: Buffer): BusValue {
  let at = 0
  const byte = () => bytes.readUInt8(at++)
  function number() {
    at += 4
    return bytes.readUInt32LE(at - 4)
  }
  function take(length: number) {
    at += length
    return bytes.subarray(at - length, at)
  }

  function next(type: string): BusValue {
    at += gap(at, alignOf(type))
    if (isStruct(type)) return typesIn(type.slice(1, -1)).map(next)
    switch (type[0]) {
      case 'a': {
        const size = number()
        const item = type.slice(1)
        // The gap after the size is skipped even for an empty list, and before the end is worked
        // out, since the size does not count it.
        at += gap(at, alignOf(item))
        // A view of the received bytes, not a copy.
        if (item === 'y') return take(size)
        const items: BusValue[] = []
        for (const end = at + size; at < end; ) items.push(next(item))
        return items
      }
      case 'v': {
        const inner = String(next('g'))
        return { type: inner, value: next(inner) }
      }
      case 'y':
        return byte()
      case 'b':
        return number() === 1
      case 'u':
        return number()
      case 's':
      case 'o':
      case 'g':
        return take((type === 'g' ? byte() : number()) + 1)
          .subarray(0, -1)
          .toString() // a zero ends it
      default:
        throw new Error(`The message bus sent a value of the unknown type "${type}"`)
    }
  }
  return next(type)
}
