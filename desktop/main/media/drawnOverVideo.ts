// How captions and effects get onto a video, as filters of ffmpeg. Colours must come out as the member chose them,
// and the way there differs: effects are RGB pictures, the caption renderer thinks in the old television matrix.

import { filterPath } from './ffmpeg'
import type { Matrix, PictureFacts } from './probe'
import { MATRIX_TAGS } from './shownPicture'

/** The matrix of the finished film: that of the video, where it has one and needs no other colours. */
export const matrixOf = ({ matrix, hdr }: PictureFacts): Matrix =>
  hdr || matrix === 'rgb' ? 'bt709' : matrix

/** Goes on from `shownPicture` to what H.264 holds. */
export const plainPicture = (matrix: Matrix) => [
  `scale=out_color_matrix=${matrix}:out_range=tv`,
  'format=yuv420p',
  `setparams=colorspace=${MATRIX_TAGS[matrix]}`,
]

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
    `setparams=colorspace=${MATRIX_TAGS.bt601}`,
    draw,
    `colormatrix=bt601:${matrix}`,
    `setparams=colorspace=${MATRIX_TAGS[matrix]}`,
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
