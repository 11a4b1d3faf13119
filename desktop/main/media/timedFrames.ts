// Raw frames that say when they are shown, so that those between may be left out. Matroska is the plainest container
// that ffmpeg reads from a pipe and that knows such frames.

export type Rate = readonly [num: number, den: number]

/** Arguments for an input of these frames; their filters have to begin with `inFrames`. */
export const TIMED_FRAMES = ['-f', 'matroska', '-i', '-']

/** Gives frames the very times that a film of this rate has. The container rounds them. */
export const inFrames = ([num, den]: Rate) => `settb=${den}/${num}`

/** Stands once before all frames. */
export function timedStart({ width, height }: { width: number; height: number }, [num, den]: Rate): Buffer {
  const picture = [element('b0', width), element('ba', height), element('2eb524', Buffer.from('RGBA'))]
  const track = [
    element('d7', 1),
    element('73c5', 1),
    element('83', 1),
    element('86', Buffer.from('V_UNCOMPRESSED')),
  ]
  return Buffer.concat([
    element('1a45dfa3', element('4282', Buffer.from('matroska'))),
    Buffer.from('1853806701ffffffffffffff', 'hex'), // as long as the pipe is open
    element('1549a966', element('2ad7b1', Math.round((1e9 * den) / num))),
    element('1654ae6b', element('ae', ...track, element('e0', ...picture))),
  ])
}

/** Stands before each frame. Its pixels follow: red, green, blue and alpha. */
export function timedHeader(frame: number, bytes: number): Buffer {
  const place = element('e7', frame)
  const block = Buffer.concat([head('a3', bytes + 4), Buffer.from('81000080', 'hex')])
  return Buffer.concat([head('1f43b675', place.length + block.length + bytes), place, block])
}

function head(id: string, size: number): Buffer {
  const length = Buffer.alloc(8)
  length.writeBigUInt64BE(2n ** 56n + BigInt(size))
  return Buffer.concat([Buffer.from(id, 'hex'), length])
}

function element(id: string, ...content: (Buffer | number)[]): Buffer {
  const parts = content.map(part => {
    if (typeof part !== 'number') return part
    const bytes = Buffer.alloc(4)
    bytes.writeUInt32BE(part)
    return bytes
  })
  const whole = Buffer.concat(parts)
  return Buffer.concat([head(id, whole.length), whole])
}
