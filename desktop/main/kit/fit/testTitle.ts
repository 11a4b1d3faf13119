// A title with a plate that slides in, and the video of it: what a fit has to bring its template back to.

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { writeJson } from '../../base/jsonFiles'
import { newEffect } from '../../effects/library/newEffect'
import { pipeToFfmpeg } from '../../media/ffmpeg'
import { renderStills } from '../link'

/**
 * How many frames of bare background stand on each side of the effect. `makeTitle` turns it into
 * the cue's start and `filmTitle` into the range of its loop, so the video and the cue agree only
 * while both use it.
 */
const BEFORE = 10

/**
 * While `shown` goes from 0 to 1, the plate widens from its fixed left edge and the text moves in
 * from 300 pixels further left. With `x` at 240, the text stands at 240 − 300 = −60 where `shown`
 * is 0, and at 240 where it is 1.
 */
const SOURCE = `import { AbsoluteFill, useCurrentFrame } from 'remotion'
import { ease, part, type Cue } from './spec'
const [title, plate] = [part('title'), part('plate')]
export function Effect({ cue }: { cue: Cue }) {
  const shown = ease('ease-out-cubic', useCurrentFrame() / title('in-frames'))
  return <AbsoluteFill>
    <div style={{ position: 'absolute', left: plate('left'), top: plate('top'), width: plate('width') * shown,
      height: plate('height'), background: plate('background') }} />
    <div style={{ position: 'absolute', left: title('x') - (1 - shown) * 300, top: title('y'), whiteSpace: 'nowrap',
      fontFamily: title('font-family'), fontSize: title('font-size'), color: title('color'),
      opacity: title('opacity') }}>{cue.lines?.[0]?.text}</div>
  </AbsoluteFill>
}`

/**
 * Each call builds new tokens, parts and effects, so changing one template leaves the next as it
 * was; only `canvas` is the caller's own object.
 */
export const titleTemplate = (canvas: { width: number; height: number; fps: number }) => ({
  canvas,
  tokens: {
    ink: { name: 'Ink', value: '#FFE14D' },
    plate: { name: 'Plate', value: '#1E3A8A' },
    anton: { name: 'Anton', value: 'Anton', file: 'fonts/Anton-Regular.ttf' },
  },
  parts: {
    title: {
      styles: {
        'font-family': '$anton',
        'font-size': 90,
        x: 240,
        y: 330,
        'in-frames': 12,
        opacity: 1,
        color: '$ink',
      },
    },
    plate: { styles: { background: '$plate', left: 180, top: 320, width: 700, height: 150 } },
  },
  properties: { x: { name: 'X', unit: 'px' }, 'in-frames': { name: 'In', unit: 'frames' } },
  effects: [{ class: 'title', name: 'Title', kind: 'regular', parts: ['title', 'plate'] }],
})
export type TitleTemplate = ReturnType<typeof titleTemplate>

export function makeTitle(home: string, name: string, template: TitleTemplate, frames = 40): string {
  const { dir } = newEffect(home, name, { kind: 'new' })
  const { fps } = template.canvas
  // For 40 frames at 25 fps the cue runs from 10 / 25 = 0.4 to 50 / 25 = 2 seconds. `filmTitle`
  // must be given the same `frames`, or its video ends at another place than the cue.
  const cue = { id: 'title_1', class: 'title', start: BEFORE / fps, end: (BEFORE + frames) / fps }
  writeJson(join(dir, 'template.json'), template)
  writeJson(join(dir, 'content.json'), { cues: [{ ...cue, lines: [{ text: 'Morning News' }] }] })
  writeFileSync(join(dir, 'src/Effect.tsx'), SOURCE)
  return dir
}

/** Some frames without the effect stand before and after it. */
export async function filmTitle(dir: string, file: string, { canvas }: TitleTemplate, frames = 40) {
  const stills = await renderStills(
    dir,
    0,
    Array.from({ length: frames }, (_, frame) => frame),
    `${file}.stills`,
  )
  const { width, height, fps } = canvas
  const create = { width, height, channels: 3 as const, background: '#46505a' }
  // Raw video has no header, so ffmpeg must be told size, pixel format and rate. It cuts the
  // stream into pictures by width × height × 3 bytes alone.
  const input = [
    '-f',
    'rawvideo',
    '-pix_fmt',
    'rgb24',
    '-s',
    `${width}x${height}`,
    '-r',
    String(fps),
    '-i',
    'pipe:0',
  ]
  // The filter converts with the BT.709 matrix and the flag writes that into the stream; if the
  // two differed, players would show shifted colours.
  const code = [
    '-vf',
    'scale=out_color_matrix=bt709',
    '-colorspace',
    'bt709',
    '-c:v',
    'libx264',
    '-preset',
    'veryfast',
    '-crf',
    '12',
    '-pix_fmt',
    'yuv420p',
  ]
  await pipeToFfmpeg(['-v', 'error', '-y', ...input, ...code, file], async write => {
    // For 40 frames this runs from −10 to 49, which makes 60 pictures. `stills` was asked for 0 to
    // 39 only, so the others stay plain background.
    for (let frame = -BEFORE; frame < frames + BEFORE; frame++) {
      const still = stills.get(frame)
      const picture = sharp({ create }).composite(still ? [{ input: still }] : [])
      // A still with transparency can bring a fourth channel, which would shift every later byte
      // of an `rgb24` stream.
      await write(await picture.removeAlpha().raw().toBuffer())
    }
  })
}
