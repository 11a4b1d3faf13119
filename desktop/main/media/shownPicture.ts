// A film's picture as everybody sees it: stills, exports and whatever is measured on a film all begin with these
// filters, so that their colours and sizes agree.

import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { readOnce } from '../base/readOnce'
import { filterPath, readFromFfmpeg, secondsText } from './ffmpeg'
import { colorTable, type HdrTransfer, lightOf, nitsOf, plainLight, storedFor } from './hdrColors'
import { type Matrix, type PictureFacts, probe, type VideoFacts } from './probe'

/** How ffmpeg names a matrix in a frame's tags. */
export const MATRIX_TAGS: Record<Matrix, string> = {
  bt709: 'bt709',
  smpte240m: 'smpte240m',
  bt2020: 'bt2020nc',
  bt601: 'smpte170m',
}

type Size = { width: number; height: number }

/**
 * Filters to stand before all others. After them the picture has the size that `probe` tells, or fits into `room`,
 * and every filter reads its colours right. A film in HDR comes out as RGB, in the colours of Rec. 709.
 */
export async function shownPicture(file: string, signal?: AbortSignal, room?: Size): Promise<string[]> {
  const { width, height, picture } = await probe(file, signal)
  const { matrix, hdr, isSqueezed, isInterlaced } = picture
  const size = room ? within(room, { width, height }) : { width, height }
  const isSized = isSqueezed || size.width !== width || size.height !== height
  return [
    namedMatrix(matrix),
    ...(isInterlaced ? ['bwdif=mode=send_frame:deint=interlaced'] : []),
    ...(isSized ? [`scale=${size.width}:${size.height}`, 'setsar=1'] : []),
    // Last, for it takes long on large pictures.
    ...(hdr ? await plainColors(file, hdr, signal) : []),
  ]
}

/** Never enlarged, and with even sides, which most formats want. */
function within(room: Size, { width, height }: Size): Size {
  const scale = Math.min(1, room.width / width, room.height / height)
  const even = (side: number) => Math.max(2, Math.floor((side * scale) / 2 + 0.01) * 2)
  return { width: even(width), height: even(height) }
}

// Some decoders forget what the file says, and ffmpeg then reads every size as old television.
const namedMatrix = (matrix: PictureFacts['matrix']) =>
  matrix === 'rgb' ? 'null' : `setparams=colorspace=${MATRIX_TAGS[matrix]}`

/** The stream that `shownPicture` speaks of. */
export const pictureStream = ({ picture }: VideoFacts) => ['-map', `0:${picture.stream}`]

async function plainColors(file: string, hdr: HdrTransfer, signal?: AbortSignal) {
  const light = lightOf(await brightestNits(file, signal))
  const table = join(tablesDir(), `${hdr}-${light.brightest}-${process.pid}.cube`)
  if (!existsSync(table)) writeAtomic(table, colorTable(hdr, light))
  const stretched = `min(val/${storedFor(hdr, light.brightest)}\\,maxval)`
  return [
    'format=gbrp10le',
    `lutrgb=${[stretched, stretched, stretched].join(':')}`,
    `lut3d=${filterPath(table)}`,
    'setparams=color_primaries=bt709:color_trc=bt709',
  ]
}

// A worker inherits the folder of the core by it, and so leaves nothing behind when it is ended.
const TABLES_DIR = 'LUMAQUILL_COLOR_TABLES'

function tablesDir(): string {
  const known = process.env[TABLES_DIR]
  if (known && existsSync(known)) return known
  const dir = mkdtempSync(join(tmpdir(), 'lumaquill-colors-'))
  process.env[TABLES_DIR] = dir
  process.once('exit', () => rmSync(dir, { recursive: true, force: true }))
  return dir
}

const LOOKS = 6
const [WIDE, HIGH] = [160, 90]
/** What is brighter in no more than this share of the picture is a glint. */
const GLINTS = 0.001
const MOST_NITS = 1000

const brightestNits = readOnce(async (file: string) => {
  const { duration, picture } = await probe(file)
  const nits = Array.from({ length: 256 }, (_, value) => nitsOf(picture.hdr ?? 'hlg', value / 255))
  const lights: number[] = []
  const look = (_: unknown, index: number) => {
    const at = secondsText((duration * (index + 0.5)) / LOOKS)
    // The nearest frame that can be decoded by itself will do.
    const input = ['-v', 'error', '-noaccurate_seek', '-ss', at, '-i', file, '-map', `0:${picture.stream}`]
    // Single pixels have the colour of their neighbours in part, and at the edges of letters come out far too bright.
    const small = `${namedMatrix(picture.matrix)},scale=${WIDE}:${HIGH}:flags=area,format=rgb24`
    const output = ['-frames:v', '1', '-vf', small, '-f', 'rawvideo', '-']
    return readFromFfmpeg([...input, ...output], WIDE * HIGH * 3, pixels => {
      for (let at = 0; at < pixels.length; at += 3) {
        const light = plainLight([nits[pixels[at]!]!, nits[pixels[at + 1]!]!, nits[pixels[at + 2]!]!])
        lights.push(Math.max(...light))
      }
    }).catch(() => {}) // a damaged part of the film tells nothing
  }
  await Promise.all(Array.from({ length: LOOKS }, look))
  const brightest = lights.sort((a, b) => b - a)[Math.floor(lights.length * GLINTS)] ?? MOST_NITS
  return Math.round(Math.min(MOST_NITS, brightest))
})
