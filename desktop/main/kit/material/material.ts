// What an agent gets before it writes an effect: the study of its video, and a first draft in the effect's folder.

import { existsSync, readFileSync } from 'node:fs'
import type { Cue, EffectTemplate } from '../../../../shared/effectFormat'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import type { Span } from '../../../../shared/server/finder'
import type { Language } from '../../../../shared/vocabulary'
import { stillImages } from '../study/stillImages'
import { study } from '../study/study'
import type { StudyWindow } from '../video/studyWindows'
import { videoInfo } from '../video/videoInfo'
import { KIT } from './drawingHelpers'
import { effectFile, readEffectJson } from './effectRecords'
import { isFresh, prefill } from './prefill'

export type MaterialArgs = {
  /** The effect's folder. */
  dir: string
  /** A folder for reports and pictures. */
  out: string
  video: string
  /** Whether to read words and find their fonts. */
  filesDir: string | null
  title: string | null
  /** Where the member saw the effect, in seconds. */
  spans: Span[] | null
  names?: Language
}
export type MaterialAnswer = {
  report: string
  /** `still`: one whole frame, where the others show many. */
  images: { file: string; still: boolean }[]
  windows: StudyWindow[]
  properties: EffectTemplate['properties']
  /** The texts of the effect's main files. */
  files: Record<string, string>
}

export async function material(args: MaterialArgs): Promise<MaterialAnswer> {
  const { dir, out, video, filesDir, title, spans, names = 'zh' } = args
  const fresh = isFresh(readEffectJson<EffectTemplate>(dir, 'template.json'))
  const result = await study(video, out, { dir: fresh ? dir : null, filesDir, spans })
  if (fresh) {
    const helpers = effectFile(dir, 'src/kit.tsx')
    if (!existsSync(helpers)) writeAtomic(helpers, KIT)
    const { fps } = await videoInfo(video)
    const [first] = result.windows
    const isTold = Boolean(spans?.length)
    const [from, to] = isTold ? [first!.from / fps, (first!.to + 1) / fps] : [null, null]
    prefill(dir, result, { from, to, title: title || null, names })
  }
  const stills = await stillImages(video, out, result)
  const { properties = {}, ...template } = readEffectJson<EffectTemplate>(dir, 'template.json')
  const content = readEffectJson<{ cues: Cue[] }>(dir, 'content.json')
  // Those who study an effect again may have done away with either.
  const sources = ['src/kit.tsx', 'src/Effect.tsx'].filter(name => existsSync(effectFile(dir, name)))
  return {
    report: result.text,
    images: [
      ...result.images.map(file => ({ file, still: false })),
      ...stills.map(({ file }) => ({ file, still: true })),
    ],
    windows: result.windows,
    properties,
    files: {
      'template.json': JSON.stringify(template),
      'content.json': JSON.stringify(content),
      ...Object.fromEntries(sources.map(name => [name, readFileSync(effectFile(dir, name), 'utf8').trim()])),
    },
  }
}
