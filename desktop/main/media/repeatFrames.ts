// Most of a title stands still, and encoding a frame costs a hundred times what it costs to copy one. So a movie may be
// encoded without its repetitions, which are put in here. In the formats for editing, every frame stands for itself.

import { type FileHandle, open } from 'node:fs/promises'

/**
 * The header begins at byte "at", the contents at "start"; "end" is the first byte behind the box.
 */
type Box = { type: string; at: number; start: number; end: number }

/**
 * Shows each frame of a QuickTime movie with one track, of equally long frames, as often as its place in `times` says.
 * The file is what it would be had every frame been encoded.
 */
export async function repeatFrames(path: string, fps: number, times: readonly number[]) {
  const count = times.reduce((sum, one) => sum + one, 0)
  if (count === times.length) return
  const file = await open(path, 'r+')
  try {
    const { size } = await file.stat()
    const boxes = await boxesOf(file, size)
    const [data, index] = ['mdat', 'moov'].map(type => boxes.find(box => box.type === type))
    // The index has to stand behind the frames: they grow over its old place, so it is read into
    // memory first and written again behind their new end.
    if (!data || !index || index.start < data.end) throw new Error('not a movie of ours')
    const moov = Buffer.alloc(index.end - index.at)
    await file.read(moov, 0, moov.length, index.at)
    const sizes = sampleSizes(moov)
    if (sizes.length !== times.length) throw new Error(`${sizes.length} frames, not ${times.length}`)

    const end = await spread(file, data, sizes, times)
    await file.write(dataHeader(data, end), 0, data.start - data.at, data.at)
    // One entry for each frame shown: sizes [100, 200] with times [1, 3] become [100, 200, 200,
    // 200].
    const shown = sizes.flatMap((bytes, frame) => Array<number>(times[frame]!).fill(bytes))
    const rebuilt = withSamples(moov, fps, shown, data.start)
    await file.write(rebuilt, 0, rebuilt.length, end)
    await file.truncate(end + rebuilt.length)
  } finally {
    await file.close()
  }
}

const MOST_AT_ONCE = 1024 * 1024

/** From the last frame to the first: no frame is written over one that is still to be read. Answers the new end. */
async function spread(file: FileHandle, data: Box, sizes: readonly number[], times: readonly number[]) {
  // The frames must fill the box exactly, as their places are summed from the sizes and not looked
  // up in the index.
  let from = data.start + sizes.reduce((sum, bytes) => sum + bytes, 0)
  if (from !== data.end) throw new Error('more than frames in the movie')
  const end = data.start + sizes.reduce((sum, bytes, frame) => sum + bytes * times[frame]!, 0)
  let to = end
  // Once from and to meet, the frames still ahead stay where they are. With sizes [100, 100, 100]
  // and times [1, 1, 3], counted from the start of the data, they begin at 300 and 500 and meet at
  // 200 after the last frame.
  for (let frame = sizes.length - 1; frame >= 0 && from !== to; frame--) {
    const bytes = sizes[frame]!
    from -= bytes
    const sample = Buffer.allocUnsafe(bytes)
    await file.read(sample, 0, bytes, from)
    // Repetitions go out in blocks of about 1 MiB, not one by one. A frame of 300,000 bytes shown
    // 10 times gives a block of 4 copies, written as 4, 4 and 2.
    const several = Buffer.alloc(bytes * Math.min(times[frame]!, Math.ceil(MOST_AT_ONCE / bytes)), sample)
    for (let left = bytes * times[frame]!; left > 0; left -= several.length) {
      const written = Math.min(left, several.length)
      to -= written
      await file.write(several, 0, written, to)
    }
  }
  return end
}

async function boxesOf(file: FileHandle, fileEnd: number): Promise<Box[]> {
  const boxes: Box[] = []
  const header = Buffer.alloc(16)
  for (let at = 0; at < fileEnd; at = boxes.at(-1)!.end) {
    await file.read(header, 0, 16, at)
    const short = header.readUInt32BE(0)
    // A length of 1 says that the real one follows the type, in 8 bytes.
    const size = short === 1 ? Number(header.readBigUInt64BE(8)) : short
    // With a length of 0 the loop would never move on.
    if (size < 8) throw new Error('not a movie of ours')
    const start = at + (short === 1 ? 16 : 8)
    boxes.push({ type: header.toString('latin1', 4, 8), at, start, end: at + size })
  }
  // An empty box before the frames keeps room for a longer header.
  const data = boxes.findIndex(({ type }) => type === 'mdat')
  const room = boxes[data - 1]
  // The 8 spare bytes join the header, which then has the 16 that dataHeader asks for.
  if (room?.type === 'wide' && boxes[data]!.start - boxes[data]!.at === 8) boxes[data]!.at = room.at
  return boxes
}

/**
 * Both forms fill 16 bytes, so the frames keep their place. Up to 4,294,967,287 bytes of frames,
 * an empty box stands before a short header; beyond that the length itself takes 8 bytes and
 * counts all 16 of the header.
 */
function dataHeader({ at, start }: Box, end: number): Buffer {
  const header = Buffer.alloc(start - at)
  const isLong = end - start + 8 > 0xffffffff
  if (header.length !== 16) throw new Error('no room for the length of the movie')
  header.write(isLong ? '\0\0\0\x01mdat' : '\0\0\0\x08wide\0\0\0\0mdat', 'latin1')
  if (isLong) header.writeBigUInt64BE(BigInt(end - at), 8)
  else header.writeUInt32BE(end - start + 8, 8)
  return header
}

const CONTAINERS = ['moov', 'trak', 'edts', 'mdia', 'minf', 'stbl']

/** The boxes within a part of the index, with their headers. */
function partsOf(box: Buffer): { type: string; whole: Buffer }[] {
  const parts: { type: string; whole: Buffer }[] = []
  for (let at = 8; at < box.length; at += parts.at(-1)!.whole.length) {
    // At least 8, or a part of length 0 would hold the loop for ever. The parts are views into the
    // box, not copies.
    const whole = box.subarray(at, at + Math.max(8, box.readUInt32BE(at)))
    parts.push({ type: whole.toString('latin1', 4, 8), whole })
  }
  return parts
}

/**
 * Searches in depth and gives an empty buffer when nothing is found; reading a number from that
 * throws.
 */
function find(box: Buffer, wanted: string): Buffer {
  for (const { type, whole } of partsOf(box)) {
    if (type === wanted) return whole
    const found = CONTAINERS.includes(type) ? find(whole, wanted) : null
    if (found?.length) return found
  }
  return Buffer.alloc(0)
}

function sampleSizes(moov: Buffer): number[] {
  const table = find(moov, 'stsz')
  const [same, count] = [table.readUInt32BE(12), table.readUInt32BE(16)]
  return Array.from({ length: count }, (_, frame) => same || table.readUInt32BE(20 + 4 * frame))
}

function withSamples(moov: Buffer, fps: number, sizes: readonly number[], start: number): Buffer {
  const [movieSecond, second] = ['mvhd', 'mdhd'].map(type => find(moov, type).readUInt32BE(20)) as [
    number,
    number,
  ]
  // With 30,000 ticks a second and 29.97 fps, a frame lasts round(1001.001) = 1001 ticks. Twelve
  // make 12,012, which at 1000 movie ticks a second is 400.4, rounded up to 401.
  const frameTicks = Math.round(second / fps)
  const ticks = sizes.length * frameTicks
  const movieTicks = Math.ceil((ticks * movieSecond) / second)
  let at = start
  const offsets = sizes.map(bytes => {
    at += bytes
    return BigInt(at - bytes)
  })
  const patched = (whole: Buffer, place: number, value: number) => {
    const copy = Buffer.from(whole)
    copy.writeUInt32BE(value, place)
    return copy
  }
  function rebuilt(type: string, whole: Buffer): Buffer {
    // Containers are put together anew from their parts, so that their lengths follow the grown
    // tables.
    if (CONTAINERS.includes(type))
      return boxOf(type, ...partsOf(whole).map(part => rebuilt(part.type, part.whole)))
    // These places are those of version 0 of the boxes, whose times have 32 bits.
    if (type === 'mvhd') return patched(whole, 24, movieTicks)
    if (type === 'tkhd') return patched(whole, 28, movieTicks)
    if (type === 'elst') return patched(whole, 16, movieTicks)
    if (type === 'mdhd') return patched(whole, 24, ticks)
    if (type === 'stts') return boxOf(type, words([0, 1, sizes.length, frameTicks]))
    // From chunk 1 on, each chunk holds 1 frame, so the table of places needs one entry for each
    // frame.
    if (type === 'stsc') return boxOf(type, words([0, 1, 1, 1, 1]))
    if (type === 'stsz') return boxOf(type, words([0, 0, sizes.length, ...sizes]))
    // Either table becomes the 64-bit one, as places beyond 4 GiB do not fit into 32 bits.
    if (type === 'stco' || type === 'co64') {
      const places = Buffer.alloc(8 * offsets.length)
      for (const [frame, offset] of offsets.entries()) places.writeBigUInt64BE(offset, 8 * frame)
      return boxOf('co64', words([0, offsets.length]), places)
    }
    return whole
  }
  return rebuilt('moov', moov)
}

function words(values: readonly number[]): Buffer {
  const bytes = Buffer.alloc(4 * values.length)
  for (const [index, value] of values.entries()) bytes.writeUInt32BE(value, 4 * index)
  return bytes
}

function boxOf(type: string, ...parts: Buffer[]): Buffer {
  const size = parts.reduce((sum, part) => sum + part.length, 8)
  return Buffer.concat([words([size]), Buffer.from(type, 'latin1'), ...parts])
}
