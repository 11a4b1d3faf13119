// Draws the picture of the tutorial with all that the finder would know of it:
//   npx tsx tools/drawTutorial.ts && npm run format
// What comes of it lies in howto/Pic and is committed: the tutorial works at once, without a server.

import { copyFile, cp, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import sharp from 'sharp'
import { BACKGROUND, type ElementCut, type Outline } from '../desktop/main/kit/pictures/elementFolder'
import { createFontFamilies } from '../desktop/main/media/fontFamilies'
import { letterFonts, measureLetters } from '../desktop/main/pictures/letterFonts'
import type { PictureElement } from '../shared/server/finder'
import { buildCore, repoDir } from './build'
import { openKit } from './openKit'
import { quill } from './pictures/quillPoster'
import { openSamples } from './samplePictures'

const { width, height } = quill
const png = { compressionLevel: 9, adaptiveFiltering: true } as const
const everywhere: Outline = [
  [0, 0],
  [1, 0],
  [1, 1],
  [0, 1],
]
const all = { x: 0, y: 0, width: 1, height: 1 }

/** Nothing in `target` is touched before everything is drawn and measured. Its guides stay. */
export async function drawTutorial(target: string) {
  // Everything is made in a temporary folder first, layers and result side by side; that folder
  // goes away whether the drawing worked or not.
  const work = await mkdtemp(join(tmpdir(), 'tutorial-'))
  try {
    const drawn = join(work, 'Pic')
    const letters = await drawInto(drawn, work)
    // `cp` adds and overwrites but removes nothing, so cut-outs of an earlier drawing would stay;
    // the loop below takes them out, and looks into `elements` alone.
    await cp(drawn, target, { recursive: true })
    const fresh = await readdir(join(drawn, 'elements'))
    for (const name of await readdir(join(target, 'elements')))
      if (!fresh.includes(name)) await rm(join(target, 'elements', name))
    return letters
  } finally {
    await rm(work, { recursive: true, force: true })
  }
}

async function drawInto(folder: string, samplesDir: string) {
  const samples = await openSamples()
  const { file, elements, known } = await samples.draw('quill', samplesDir).finally(samples.close)
  const dir = join(folder, 'elements')
  await mkdir(dir, { recursive: true })

  // The cut-outs need no cutting: each layer was drawn alone.
  const cuts: Record<string, ElementCut> = {}
  const layers = await readdir(join(samplesDir, 'quill'))
  for (const { id, outline } of elements) {
    // The name of a layer holds its id and its place: `E3_120_45.png` is element E3 at x 120, y
    // 45. The underscore in the search keeps E1 from finding E12.
    const layer = layers.find(name => name.startsWith(`${id}_`))!
    const [, x, y] = layer.replace('.png', '').split('_')
    const cut = await sharp(join(samplesDir, 'quill', layer))
      .png(png)
      .toFile(join(dir, `cut-${id}.png`))
    cuts[id] = { x: Number(x), y: Number(y), width: cut.width, height: cut.height, outline: outline! }
  }
  // The first layer serves as the background and is drawn from its SVG on the full canvas, without
  // the elements that cover it in the picture.
  const [sky] = quill.layers
  const background = Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${sky!.svg}</svg>`,
  )
  await sharp(background)
    .png(png)
    .toFile(join(dir, `cut-${BACKGROUND}.png`))
  await sharp(file).removeAlpha().png(png).toFile(join(folder, 'Pic.png'))
  // The whole picture is an element as well and takes the next id: after five elements, E6. This
  // counts on the ids running from E1 without a gap.
  const whole = `E${elements.length + 1}`
  await copyFile(join(folder, 'Pic.png'), join(dir, `cut-${whole}.png`))
  // Both cover the full canvas, so they share one place and outline.
  for (const id of [BACKGROUND, whole]) cuts[id] = { x: 0, y: 0, width, height, outline: everywhere }
  await writeFile(join(dir, 'cuts.json'), JSON.stringify({ canvas: { width, height }, cuts, pieces: {} }))

  // Measuring is given `dir`, so it comes after the cut-outs there are written.
  const letters = await lettersIn(dir, elements)
  const full = { kind: 'other', text: null, box: all, outline: everywhere }
  // Titles are taken by position, so `known.elements` must stand in the same order as `elements`.
  // The background comes first and the whole picture last.
  const record = {
    width,
    height,
    elements: [
      { id: BACKGROUND, title: { en: 'Background', zh: '背景' }, ...full, solid: true, background: true },
      ...elements.map((element, index) => ({ ...element, title: known.elements[index]!.title })),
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
  await writeFile(join(folder, 'elements.json'), `${JSON.stringify(record)}\n`)
  return letters
}

/** Measured on their whole layers: in the picture the monster hides their feet, and they would seem to be bent. */
async function lettersIn(dir: string, elements: PictureElement[]) {
  await buildCore()
  const fonts = await letterFonts(createFontFamilies(), [join(repoDir, 'shared/fonts')])
  const own = fonts.filter(font => font.local === undefined)
  const { kit, close } = await openKit()
  const letters = await measureLetters(kit, own, { dir, elements }).finally(close)
  // An element with words must have its letters measured, or the drawing fails here, before the
  // target is touched. Elements without text pass.
  const unfitted = elements.find(({ id, text }) => text && !letters[id])
  if (unfitted) throw new Error(`No font fits "${unfitted.text}"`)
  return letters
}

// True when the file is run by itself; importing `drawTutorial`, as the test does, draws nothing.
if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const letters = await drawTutorial(join(repoDir, 'howto', 'Pic'))
  console.log(Object.entries(letters).map(([id, { font }]) => `${id} ${font.family}`))
}
