// What the measuring kit finds out for an agent.

import { parse } from 'node:path'
import { asList, asString, isNumber, type JsonRecord } from '../../../shared/narrow'
import type { BuildAnswer } from '../../../shared/node/effectBuild'
import { isSpan } from '../base/pageArguments'
import type { Kit } from '../kit/host/runKit'
import type { ToolAnswer } from './agentTask'
import { picture } from './lookAtVideo'

const MOST_SPANS = 200
const MOST_FRAMES = 14

export type KitLook = {
  kit: Kit
  /** The effect's folder. */
  effect: string
  video: string
  /** A folder for what the kit leaves. */
  out: string
  input: JsonRecord
  signal: AbortSignal | undefined
}

/** Measures an effect in the video, and drafts it in a folder that nobody has written in yet. */
export async function study({ kit, effect, video, out, input, signal }: KitLook): Promise<ToolAnswer> {
  const spans = asList(input.spans).filter(isSpan).slice(0, MOST_SPANS)
  const found = await kit(
    'material',
    {
      dir: effect,
      video,
      out,
      filesDir: 'fonts',
      title: asString(input.title),
      spans: spans.length > 0 ? spans : null,
      names: input.names === 'en' ? 'en' : 'zh',
    },
    signal,
  )
  const { report, files, properties, images } = found
  const named = images.map(({ file, still }) => ({ name: parse(file).name, still }))
  return {
    ok: true,
    json: { report, files, properties, images: named },
    images: await Promise.all(images.map(({ file }) => kitPicture(file))),
  }
}

/** Brings an effect's numbers closer to the video, and tells what still differs. */
export async function fit(
  { kit, effect, video, out, input, signal }: KitLook,
  build: (dir: string) => Promise<BuildAnswer>,
): Promise<ToolAnswer> {
  const built = await build(effect)
  if (!built.ok) {
    const text = `the build failed, nothing compared:\n${built.errors.join('\n')}`
    return { ok: true, text, json: { build: buildReport(built) } }
  }
  const frames = asList(input.frames)
    .filter((frame): frame is number => Number.isInteger(frame) && (frame as number) >= 0)
    .slice(0, MOST_FRAMES)
  const cue = isNumber(input.cue) ? String(input.cue) : asString(input.cue)
  const { text, files } = await kit('fit', { dir: effect, video, cue, frames, out }, signal)
  return {
    ok: true,
    text,
    json: { build: buildReport(await build(effect)) },
    images: await Promise.all(files.map(kitPicture)),
  }
}

/** The errors only when there are any. */
export const buildReport = ({ ok, errors }: BuildAnswer) => ({ ok, ...(!ok && { errors }) })

const kitPicture = (file: string) => {
  const { name, ext } = parse(file)
  return picture(file, ext === '.png' ? 'image/png' : 'image/jpeg', name)
}
