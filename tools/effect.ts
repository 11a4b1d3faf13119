// Looks at one effect folder, builds it or draws a frame of its first cue, without starting the application:
//   npx tsx tools/effect.ts info <folder>
//   npx tsx tools/effect.ts build <folder>
//   npx tsx tools/effect.ts draw <folder> <picture.png> [frame]

import { writeFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { showFitted } from '../desktop/main/effects/drawing/effectStage'
import { createStage } from '../desktop/main/effects/drawing/stage'
import { CONTENT, EFFECT_META, TEMPLATE } from '../desktop/main/effects/library/effectFiles'
import { createGalleryResponse } from '../desktop/main/effects/library/galleryResponse'
import { describeKey, isChanged, sourceFiles, sourceHash } from '../desktop/main/effects/library/sourceHash'
import { DEFAULT_CANVAS, INVALID_META, isCue, metaOf, stillFrame } from '../shared/effectFormat'
import { cuesIn } from '../shared/effectRecords'
import { asList, isRecord } from '../shared/narrow'
import { createEffectBuild } from '../shared/node/effectBuild'
import { readEffectFile, readRecord } from '../shared/node/readEffectFile'
import { holdsOf } from '../shared/vocabulary'
import { repoDir } from './build'
import { startOffscreenPages } from './offscreenPages'

function jsonOf(folder: string, name: string): unknown {
  const file = readEffectFile(folder, name)
  if (file && 'value' in file) return file.value
  const { line, message } = file?.problem ?? { line: null, message: 'missing' }
  console.log(`${name}${line ? `:${line}` : ''}: ${message}`)
  return null
}

function info(folder: string) {
  const raw = jsonOf(folder, EFFECT_META)
  const meta = metaOf(raw)
  // Without a raw value jsonOf has already printed the reason, so this speaks only for a file that
  // could be read but makes no valid meta.
  if (raw && !meta) console.log(INVALID_META)
  const template = jsonOf(folder, TEMPLATE)
  const content = jsonOf(folder, CONTENT)
  const cues = isRecord(content) ? asList(content.cues) : []
  const base = meta?.base ?? null
  // Where meta is null the spread adds nothing, and the rest is still printed.
  console.log({
    ...meta,
    types: isRecord(template) ? asList(template.effects).map(type => isRecord(type) && type.class) : [],
    cues: cues.map(cue => (isCue(cue) ? `${cue.id} ${cue.start} to ${cue.end} s` : 'not a cue')),
    holds: holdsOf(cues),
    sources: sourceFiles(folder),
    sourceHash: sourceHash(folder),
    describeKey: describeKey(folder),
    changed: isChanged({ dir: folder, base }),
  })
}

/**
 * Needs a valid id before it builds. Errors are printed whatever the outcome, but only a result
 * that is not ok sets the exit code, and the process is left to end by itself.
 */
async function build(folder: string) {
  const id = metaOf(jsonOf(folder, EFFECT_META))?.id
  if (!id) throw new Error(INVALID_META)
  const { ok, errors } = await createEffectBuild(repoDir).buildEffectFolder(folder, id)
  for (const error of errors) console.error(error)
  if (!ok) process.exitCode = 1
}

async function draw(folder: string, picture: string, frame?: string) {
  await build(folder)
  // Taken before the pages start: a folder without a cue throws while there is nothing yet to
  // close.
  const [cue] = cuesIn(readRecord(folder, CONTENT))
  if (!cue) throw new Error(`${CONTENT} has no cue to draw`)
  const { pageScripts } = createEffectBuild(repoDir)
  // Whatever is looked up, the answer is this one folder, so the effect need not stand in a
  // gallery.
  const { galleryResponse } = createGalleryResponse({ find: () => ({ dir: folder }), pageScripts })
  const pages = await startOffscreenPages(galleryResponse)
  // The pages are closed even when loading or drawing throws.
  try {
    const stage = await createStage(pages)(DEFAULT_CANVAS.width, DEFAULT_CANVAS.height)
    await stage.load('ry://gallery/effect/live/index.html?export')
    const { frames, fps } = await showFitted(stage, cue)
    // The argument is still text here: "0" counts as given and draws frame 0, and only a missing
    // or empty one leaves the choice to stillFrame.
    writeFileSync(picture, await stage.draw(frame ? Number(frame) : stillFrame(frames, fps, false)))
  } finally {
    await pages.close()
  }
}

const [command, folder, picture, frame] = process.argv.slice(2)
// Paths are resolved against the folder the command was called from. A draw without a picture
// falls through to the usage below, with exit code 2 instead of the 1 of a failed build.
if (folder && command === 'info') info(resolve(folder))
else if (folder && command === 'build') await build(resolve(folder))
else if (folder && command === 'draw' && picture) await draw(resolve(folder), resolve(picture), frame)
else {
  console.error('Usage: npx tsx tools/effect.ts info|build|draw <effect folder>')
  process.exitCode = 2
}
