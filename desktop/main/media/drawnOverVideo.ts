// How captions and effects get onto a video, as filters of ffmpeg. Colours must come out as the member chose them,
// and the way there differs: effects are RGB pictures, the caption renderer thinks in the old television matrix.

import { asList, isRecord } from '../../../shared/narrow'
import { ffprobePath, filterPath, run } from './ffmpeg'

/** What the exports need to know of a file beyond its facts. */
export type Streams = {
  /** How the picture's colours are written. Null when the file does not say. */
  colorSpace: string | null
  /** How much wider than high a pixel is shown: camcorders and old discs store wide pictures squeezed. */
  pixelAspect: number
  /** The codec of every sound track, null for one that ffmpeg does not know. */
  sounds: (string | null)[]
}

export async function streamsOf(file: string, signal?: AbortSignal): Promise<Streams> {
  const entries =
    'stream=codec_type,codec_name,color_space,pix_fmt,sample_aspect_ratio:stream_disposition=attached_pic'
  const output = await run(
    ffprobePath(),
    ['-v', 'error', '-show_entries', entries, '-of', 'json', '-i', file],
    signal,
  )
  const { streams } = JSON.parse(output) as { streams?: unknown }
  const all = asList(streams).filter(isRecord)
  const picture = all.find(
    ({ codec_type, disposition }) =>
      codec_type === 'video' && !(isRecord(disposition) && disposition.attached_pic === 1),
  )
  const isRgb = /^(gbr|rgb|bgr|argb|abgr|pal8)/.test(String(picture?.pix_fmt))
  const told = typeof picture?.color_space === 'string' ? picture.color_space : null
  const [across = 0, down = 0] = String(picture?.sample_aspect_ratio).split(':').map(Number)
  const isSqueezed = across > 0 && down > 0 && Math.abs(across / down - 1) > 0.02
  return {
    colorSpace: isRgb ? 'gbr' : told,
    pixelAspect: isSqueezed ? across / down : 1,
    sounds: all
      .filter(stream => stream.codec_type === 'audio')
      .map(({ codec_name: name }) =>
        typeof name === 'string' && !/^(none|unknown)$/.test(name) ? name : null,
      ),
  }
}

type Matrix = 'bt709' | 'bt2020' | 'smpte240m' | 'bt601'
const TAGS: Record<Matrix, string> = {
  bt709: 'bt709',
  bt2020: 'bt2020nc',
  smpte240m: 'smpte240m',
  bt601: 'smpte170m',
}

/** A video that does not say how its colours are written is read the way browsers read it: by its height. */
export function matrixOf(colorSpace: string | null, height: number): Matrix {
  if (colorSpace === 'gbr') return 'bt709'
  if (colorSpace === 'bt709' || colorSpace === 'smpte240m') return colorSpace
  if (colorSpace?.startsWith('bt2020')) return 'bt2020'
  if (colorSpace && /^(smpte170m|bt470bg|fcc)$/.test(colorSpace)) return 'bt601'
  return height < 720 ? 'bt601' : 'bt709'
}

/** The video's own picture, ready to be drawn on, at a steady rate: captions move where it stands still, too. */
export function pictureFilters(colorSpace: string | null, matrix: Matrix, rate: string): string[] {
  const toMatrix = colorSpace === 'gbr' ? [`scale=out_color_matrix=${matrix}`] : []
  return [`fps=${rate}`, ...toMatrix, 'format=yuv420p', `setparams=colorspace=${TAGS[matrix]}`]
}

export type CaptionFiles = { assFile: string; fontsDir: string; coloured: boolean }

export const captionFilter = ({ assFile, fontsDir }: CaptionFiles) =>
  `ass=${filterPath(assFile)}:fontsdir=${filterPath(fontsDir)}`

/**
 * The renderer writes every colour in the matrix of old television, so that green on an HD video comes out dark.
 * Where there are colours, the video is brought into that matrix and back; grey is the same in all of them.
 */
export function captionFilters(captions: CaptionFiles, matrix: Matrix): string[] {
  const draw = captionFilter(captions)
  if (!captions.coloured || matrix === 'bt601') return [draw]
  return [
    `colormatrix=${matrix}:bt601`,
    `setparams=colorspace=${TAGS.bt601}`,
    draw,
    `colormatrix=bt601:${matrix}`,
    `setparams=colorspace=${TAGS[matrix]}`,
  ]
}

type Size = { width: number; height: number }

/**
 * Brings effect frames to the video's size. Scaled as they are, the black behind transparent places would bleed
 * into the edges.
 */
export function scaledEffects(track: Size, { width, height }: Size): string[] {
  if (track.width === width && track.height === height) return []
  return ['format=gbrap', 'premultiply=inplace=1', `scale=${width}:${height}`, 'unpremultiply=inplace=1']
}

export const effectFilters = (track: Size, video: Size, matrix: Matrix) => [
  ...scaledEffects(track, video),
  `scale=out_color_matrix=${matrix}`,
  'format=yuva420p',
]

/** H.264 in its usual form has only even sides. */
export const evenSides = ({ width, height }: Size) =>
  width % 2 || height % 2 ? ['crop=trunc(iw/2)*2:trunc(ih/2)*2:0:0'] : []

/**
 * The same on a transparent picture, which may hold effects already. The renderer leaves the colours of soft edges
 * multiplied with their alpha, video editors expect them plain.
 */
export const transparentCaptions = (captions: CaptionFiles, { overEffects }: { overEffects: boolean }) => [
  'format=gbrap',
  ...(overEffects ? ['premultiply=inplace=1'] : []),
  `${captionFilter(captions)}:alpha=1`,
  'unpremultiply=inplace=1',
]
