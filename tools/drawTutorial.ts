// Draws the picture of the tutorial with all that the finder would know of it:
//   npx tsx tools/drawTutorial.ts
// What comes of it lies in howto/Pic and is committed: the tutorial works at once, without a server.

import { copyFile, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { BACKGROUND, type ElementCut, type Outline } from '../desktop/main/kit/pictures/elementFolder'
import { createFontFamilies } from '../desktop/main/media/fontFamilies'
import { STILL_MAX_EDGE } from '../desktop/main/media/stills'
import { letterFonts, measureLetters } from '../desktop/main/pictures/letterFonts'
import type { PictureElement } from '../shared/server/finder'
import { buildCore, repoDir } from './build'
import { openKit } from './openKit'
import { quill } from './pictures/quillPoster'
import { openSamples } from './samplePictures'

const target = join(repoDir, 'howto', 'Pic')
const dir = join(target, 'elements')
const { width, height } = quill
const png = { compressionLevel: 9, adaptiveFiltering: true } as const
const everywhere: Outline = [
  [0, 0],
  [1, 0],
  [1, 1],
  [0, 1],
]
const all = { x: 0, y: 0, width: 1, height: 1 }
const drawn = await mkdtemp(join(tmpdir(), 'tutorial-'))
try {
  const samples = await openSamples()
  const { file, known } = await samples.draw('quill', drawn).finally(samples.close)
  const elements = known.elements as unknown as (PictureElement & { title: { en: string; zh: string } })[]
  const inEnglish = elements.map(element => ({ ...element, title: element.title.en }))

  // The letters are measured as in every picture. The cut-outs need no cutting: each layer was drawn alone.
  await rm(dir, { recursive: true, force: true })
  await mkdir(dir, { recursive: true })
  await buildCore()
  const { kit, close } = await openKit()
  const letters = await (async () => {
    await kit('readPicture', { file, dir, longest: STILL_MAX_EDGE })
    await kit('cutPicture', { dir, elements: inEnglish, pieces: {}, alone: true })
    const fonts = await letterFonts(createFontFamilies(), [join(repoDir, 'shared/fonts')])
    const own = fonts.filter(font => font.local === undefined)
    return measureLetters(kit, own, { dir, elements: inEnglish })
  })().finally(close)
  for (const name of await readdir(dir)) if (!name.startsWith('font-')) await rm(join(dir, name))

  const cuts: Record<string, ElementCut> = {}
  const layers = await readdir(join(drawn, 'quill'))
  for (const { id, outline } of elements) {
    const layer = layers.find(name => name.startsWith(`${id}_`))!
    const [x, y] = layer.replace('.png', '').split('_').slice(1).map(Number) as [number, number]
    const cut = await sharp(join(drawn, 'quill', layer))
      .png(png)
      .toFile(join(dir, `cut-${id}.png`))
    cuts[id] = { x, y, width: cut.width, height: cut.height, outline: outline! }
  }
  const [sky] = quill.layers
  const background = Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${sky!.svg}</svg>`,
  )
  await sharp(background)
    .png(png)
    .toFile(join(dir, `cut-${BACKGROUND}.png`))
  await sharp(file).removeAlpha().png(png).toFile(join(target, 'Pic.png'))
  const whole = `E${elements.length + 1}`
  await copyFile(join(target, 'Pic.png'), join(dir, `cut-${whole}.png`))
  for (const id of [BACKGROUND, whole]) cuts[id] = { x: 0, y: 0, width, height, outline: everywhere }

  const full = { kind: 'other', text: null, box: all, outline: everywhere }
  const record = {
    width,
    height,
    elements: [
      { id: BACKGROUND, title: { en: 'Background', zh: '背景' }, ...full, solid: true, background: true },
      ...elements,
      {
        id: whole,
        title: { en: 'Original', zh: '原图' },
        ...full,
        solid: false,
        whole: true,
        of: [BACKGROUND, ...elements.map(({ id }) => id)],
      },
    ],
    letters,
  }
  await writeFile(join(target, 'elements.json'), `${JSON.stringify(record)}\n`)
  await writeFile(join(dir, 'cuts.json'), JSON.stringify({ canvas: { width, height }, cuts, pieces: {} }))
  console.log(Object.entries(letters).map(([id, { font }]) => `${id} ${font.family}`))
} finally {
  await rm(drawn, { recursive: true, force: true })
}
