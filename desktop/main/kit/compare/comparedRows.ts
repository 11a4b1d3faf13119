// The pictures of a comparison: a row for each frame with the original, the effect over it, and the effect half
// transparent, in which whatever is off shows twice.

import { join } from 'node:path'
import sharp from 'sharp'
import { pipeToFfmpeg } from '../../media/ffmpeg'
import { label } from '../video/contactPictures'
import { span, time } from '../video/frameLists'
import type { RgbFrame, Size } from '../video/readFrames'
import type { KitVideoInfo } from '../video/videoInfo'

export type ComparedRow = { frame: number; tag: string; panel: Size; panels: Buffer[] }

const MOST_PANEL_PX = 800
const ROWS = 4

export async function drawRow(
  { width, height, fps }: KitVideoInfo,
  frame: number,
  pictures: RgbFrame[],
): Promise<ComparedRow> {
  const across = Math.min(width, MOST_PANEL_PX)
  const panel = { width: across, height: 2 * Math.round((across * height) / width / 2) }
  const panels = pictures.map(picture =>
    sharp(picture, { raw: { width, height, channels: 3 } })
      .resize(panel.width, panel.height, { fit: 'fill' })
      .raw()
      .toBuffer(),
  )
  return { frame, tag: `f${frame} ${time(frame, fps)}s`, panel, panels: await Promise.all(panels) }
}

/** Writes the rows as few pictures, four in each. */
export function stackRows(rows: readonly ComparedRow[], outDir: string): Promise<string[]> {
  const groups = span(0, Math.ceil(rows.length / ROWS) - 1).map(k => rows.slice(k * ROWS, (k + 1) * ROWS))
  return Promise.all(
    groups.map(async group => {
      const file = join(outDir, `对比_${group[0]!.frame}-${group.at(-1)!.frame}.jpg`)
      await writeStack(group, file)
      return file
    }),
  )
}

async function writeStack(rows: readonly ComparedRow[], file: string) {
  const { width, height } = rows[0]!.panel
  const labels = rows.flatMap(({ tag }, row) =>
    [`${tag} original`, 'yours over it', 'onion 50 '].map((text, column) =>
      label(text, String(Math.round(height / 12)), column * width + 8, row * height + 8),
    ),
  )
  const raw = [
    '-f',
    'rawvideo',
    '-pix_fmt',
    'rgb24',
    '-s',
    `${3 * width}x${rows.length * height}`,
    '-i',
    'pipe:0',
  ]
  const output = ['-frames:v', '1', '-q:v', '2', '-update', '1', file]
  await pipeToFfmpeg(['-v', 'error', '-y', ...raw, '-vf', labels.join(','), ...output], async write => {
    // Row of pixels by row of pixels, each from the three panels side by side.
    for (const { panels } of rows) {
      const lines = span(0, height - 1).flatMap(line =>
        panels.map(panel => panel.subarray(line * width * 3, (line + 1) * width * 3)),
      )
      await write(Buffer.concat(lines))
    }
  })
}
