// Draws the sample pictures:
//   npx tsx tools/samplePictures.ts FOLDER [quill …]
// Beside each lies a folder with every layer alone. The development server learns what is true of them.

import { mkdir, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { prettyJson, readJson } from '../desktop/main/base/jsonFiles'
import { openPage, type PageHandle } from '../desktop/main/kit/link'
import type { CutImage } from '../desktop/main/kit/pictures/areas'
import type { Outline } from '../desktop/main/kit/pictures/elementFolder'
import { pointsOf, simpler } from '../desktop/main/kit/pictures/outlines'
import { asSharp, readRgba } from '../desktop/main/kit/pictures/pictureFiles'
import { mapOf } from '../desktop/main/kit/pictures/squareMap'
import type { RgbaImage } from '../desktop/shell/shell'
import { type KnownElement, type KnownPicture, lookOf } from '../devserver/eyes/knownPictures'
import { writeAtomic } from '../shared/node/wholeFile'
import type { PictureElement } from '../shared/server/finder'
import { repoDir } from './build'
import { openKit } from './openKit'
import type { Scene } from './pictures/layers'
import { SCENES, type SceneName } from './pictures/scenes'

const KNOWN = join(repoDir, 'devserver/eyes/drawnPictures.json')

const FONTS = [
  ['Anton', 400, 'Anton-Regular'],
  ['Baloo 2', 800, 'Baloo2-ExtraBold'],
  ['DM Serif Display', 400, 'DMSerifDisplay-Regular'],
  ['Poppins', 600, 'Poppins-SemiBold'],
  ['Poppins', 800, 'Poppins-ExtraBold'],
] as const

/**
 * In `elements` an outline is a list of points from 0 to 1; in `known` it stays a path string in
 * ten-thousandths of the picture's size.
 */
export type SamplePicture = { file: string; elements: PictureElement[]; known: KnownPicture }

/** Draws pictures until it is closed. `scale` enlarges one: its lines stay sharp. */
export async function openSamples() {
  const kit = await openKit()
  kit.linkHere()
  return {
    close: kit.close,
    async draw(name: SceneName, folder: string, scale = 1): Promise<SamplePicture> {
      const scene: Scene = SCENES[name]
      const size = { width: Math.round(scene.width * scale), height: Math.round(scene.height * scale) }
      const page = await openPage({ html: pageOf(scene, scale), files: fontFiles() })
      try {
        await page.size(size.width, size.height)
        await page.evaluate(
          'document.fonts.ready.then(() => Promise.all([...document.fonts].map(font => font.load())))',
        )
        // Has to come before the pictures are taken: the transforms stay on the page, so the whole
        // picture and the single layers shot in knownElements show the same bent ink.
        await bend(page, scene, size)
        const file = await writePicture(await shot(page, size), join(folder, name), scene.file)
        const known = {
          look: await lookOf(file),
          width: scene.width,
          height: scene.height,
          elements: await knownElements(page, scene, size, join(folder, name)),
        }
        // Turns the path back into points: 2500 becomes 0.25. The first loop is enough, because
        // pathOf writes everything as one path.
        const elements = known.elements.map(({ whole: _, title, outline, ...element }) => ({
          ...element,
          title: title.en,
          outline: pointsOf(outline)[0]!.map(([x, y]): Outline[0] => [x / 1e4, y / 1e4]),
        }))
        return { file, elements, known }
      } finally {
        await page.close()
      }
    },
  }
}
type Size = { width: number; height: number }

const fontFiles = () =>
  Object.fromEntries(
    FONTS.map(([, , name]) => [`/${name}.ttf`, join(repoDir, 'shared/fonts', `${name}.ttf`)]),
  )

function pageOf({ width, height, layers }: Scene, scale: number): string {
  const faces = FONTS.map(
    ([family, weight, name]) =>
      `@font-face{font-family:"${family}";font-weight:${weight};src:url(/${name}.ttf)}`,
  )
  const drawn = layers.map(
    ({ svg }) =>
      `<svg viewBox="0 0 ${width} ${height}" width="${width * scale}" height="${height * scale}">${svg}</svg>`,
  )
  // All layers lie on top of each other at the page's corner. The transform origin has to be that
  // corner too, since bend reckons its matrix from there and not from the middle of a layer.
  const style = 'body{margin:0;overflow:hidden}svg{position:absolute;left:0;top:0;transform-origin:0 0}'
  return `<!doctype html><meta charset="utf-8"><style>${faces.join('')}${style}</style>${drawn.join('')}`
}

/** Takes the page with one layer only, or with all. */
async function shot(page: PageHandle, { width, height }: Size, only?: number): Promise<RgbaImage> {
  const shown = only === undefined ? 'true' : `index === ${only}`
  // Not by visibility: noise is drawn by what is hidden too.
  await page.evaluate(
    `document.querySelectorAll('svg').forEach((svg, index) => { svg.style.display = ${shown} ? '' : 'none' })`,
  )
  return page.shot(width, height)
}

/** Lays the ink of some layers onto four corners. */
async function bend(page: PageHandle, { width, layers }: Scene, size: Size) {
  for (const [index, { onto }] of layers.entries()) {
    if (!onto) continue
    // Measured with the layer alone and not yet transformed, in pixels of the enlarged page. The
    // corners in `onto` are in units of the scene and are scaled to match.
    const { x, y, width: w, height: h } = inkOf(await shot(page, size, index))
    const scale = size.width / width
    // The eighth number is called i because h is already the height of the ink. matrix3d takes its
    // numbers column by column, so x becomes (ax + by + c) / (gx + iy + 1), and z is left alone.
    const [a, b, c, d, e, f, g, i] = mapOf(onto.map(([x, y]) => [x * scale, y * scale]))!
    // First the ink onto the unit square, then that onto the corners.
    const matrix = `matrix3d(${[a, d, 0, g, b, e, 0, i, 0, 0, 1, 0, c, f, 0, 1]})`
    // CSS applies these from right to left: move the ink to the origin, shrink it to 1 by 1, then
    // bend it. With ink from x = 100 and 200 wide, the pixel at 300 goes to 200 and then to 1.
    const transform = `${matrix} scale(${1 / w}, ${1 / h}) translate(${-x}px, ${-y}px)`
    await page.evaluate(`document.querySelectorAll('svg')[${index}].style.transform = '${transform}'`)
  }
}

/**
 * Cuts the picture down to the box around all pixels with an alpha of 40 or more. At least one
 * such pixel is expected: the limits start out reversed, and only a hit puts them right. The right
 * and bottom limits are exclusive, hence the + 1.
 */
function inkOf({ width, height, data }: RgbaImage): CutImage {
  let [left, top, right, bottom] = [width, height, 0, 0]
  for (let y = 0, at = 3; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      if (data[at]! < 40) continue
      left = Math.min(left, x)
      right = Math.max(right, x + 1)
      top = Math.min(top, y)
      // No Math.max is needed here, as the rows are visited from top to bottom.
      bottom = y + 1
    }
  }
  const size = { width: right - left, height: bottom - top }
  const ink = new Uint8Array(size.width * size.height * 4)
  for (let y = 0; y < size.height; y++) {
    // Four bytes to a pixel: in a picture 100 wide, ink from row 10 and column 5 starts at byte
    // (10 * 100 + 5) * 4 = 4020.
    const start = ((top + y) * width + left) * 4
    ink.set(data.subarray(start, start + size.width * 4), y * size.width * 4)
  }
  return { x: left, y: top, ...size, data: ink }
}

async function writePicture(picture: RgbaImage, path: string, kind: Scene['file']): Promise<string> {
  const file = `${path}.${kind === 'png' ? 'png' : 'jpg'}`
  if (kind === 'png') await asSharp(picture).png().toFile(file)
  else if (kind === 'jpg') await asSharp(picture).flatten().jpeg({ quality: 90 }).toFile(file)
  else {
    // A phone that is held upright writes a lying picture, and tells how it was held.
    const lying = await readRgba(asSharp(picture).rotate(270))
    // Orientation 6 tells a viewer to turn the picture 90 degrees clockwise, which completes the
    // 270 it was turned above. The pixels of an upright 720 × 1280 picture are thus stored as 1280
    // × 720. JPEG has no transparency, so the picture is flattened first.
    await asSharp(lying).flatten().withMetadata({ orientation: 6 }).jpeg({ quality: 88 }).toFile(file)
  }
  return file
}

/** Leaves each layer alone in the folder, named after its element and its place. */
async function knownElements(
  page: PageHandle,
  scene: Scene,
  size: Size,
  folder: string,
): Promise<KnownElement[]> {
  // File names contain the place of the ink, so a layer that has moved would otherwise leave its
  // old file beside the new one.
  await rm(folder, { recursive: true, force: true })
  await mkdir(folder, { recursive: true })
  const known: KnownElement[] = []
  const scale = size.width / scene.width
  for (const [index, { element, onto }] of scene.layers.entries()) {
    if (!element) continue
    // Counts the elements and not the layers: if the first layer has no element, the second one
    // becomes E1.
    const id = `E${known.length + 1}`
    const ink = inkOf(await shot(page, size, index))
    await asSharp(ink)
      .png()
      .toFile(join(folder, `${id}_${ink.x}_${ink.y}.png`))
    const { text = null, solid = false, kind, title } = element
    const [left, top, right, bottom] = [ink.x, ink.y, ink.x + ink.width, ink.y + ink.height]
    // Clockwise from the top left when taken from the ink's box. A bent layer keeps the corners it
    // was laid onto, which follow its slant where the box cannot.
    const corners: Outline = onto?.map(([x, y]): Outline[0] => [x * scale, y * scale]) ?? [
      [left, top],
      [right, top],
      [right, bottom],
      [left, bottom],
    ]
    const box = {
      x: left / size.width,
      y: top / size.height,
      width: ink.width / size.width,
      height: ink.height / size.height,
    }
    // Text is outlined by its four corners, everything else by its traced rim.
    const outline = pathOf([text === null ? outlineOf(ink) : corners], size)
    const whole = solid ? {} : { whole: pathOf(contours(ink), size) }
    known.push({ id, kind, title, text, solid, box, outline, ...whole })
  }
  // Boxes that only share an edge do not meet: one that ends at 0.5 and one that begins there fail
  // the strict comparison.
  const meets = ({ box: a }: KnownElement, { box: b }: KnownElement) =>
    a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height
  // Later layers are painted over earlier ones, so only an element whose box meets that of a later
  // one keeps its `whole`.
  return known.map(({ whole, ...element }, index) =>
    whole && known.slice(index + 1).some(later => meets(element, later)) ? { ...element, whole } : element,
  )
}

const MOST_POINTS = 110

/** The rim of the largest part, as somebody would draw it around the thing by hand. */
function outlineOf(ink: CutImage): Outline {
  // The largest part is the one with the most points left after simplifying, not the one with the
  // greatest area.
  const [loop] = contours(ink).sort((a, b) => b.length - a.length)
  let outline = loop!
  // Each round starts again from the full loop with a coarser tolerance (1, 1.2, 1.44 …), so that
  // the losses of one round do not add to those of the next.
  for (let tolerance = 1; outline.length > MOST_POINTS; tolerance *= 1.2) outline = simpler(loop!, tolerance)
  return outline
}

/** All rims of what the picture shows, those of its holes too. */
function contours({ x: left, y: top, width, height, data }: CutImage): Outline[] {
  // Outside the picture counts as empty, so ink that touches the border gets a rim there too.
  const isOn = (x: number, y: number) =>
    x >= 0 && y >= 0 && x < width && y < height && data[(y * width + x) * 4 + 3]! > 127
  const next = new Map<number, number[]>()
  // Numbers the corners of the pixels, one more to a row than there are pixels. With a width of 3,
  // corner (2, 1) is 1 * 4 + 2 = 6, and the loop below gets back 6 % 4 = 2 and floor(6 / 4) = 1.
  const corner = (x: number, y: number) => y * (width + 1) + x
  // Holds a list because two pixels that touch only diagonally share a corner from which two sides
  // start.
  const side = (from: number, to: number) => next.set(from, [...(next.get(from) ?? []), to])
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!isOn(x, y)) continue
      // Only sides that face an empty pixel are kept, each running clockwise around its own pixel.
      // Every side then ends where another begins, and they join into closed loops; around holes
      // these run the other way.
      if (!isOn(x, y - 1)) side(corner(x, y), corner(x + 1, y))
      if (!isOn(x + 1, y)) side(corner(x + 1, y), corner(x + 1, y + 1))
      if (!isOn(x, y + 1)) side(corner(x + 1, y + 1), corner(x, y + 1))
      if (!isOn(x - 1, y)) side(corner(x, y + 1), corner(x, y))
    }
  }
  const loops: Outline[] = []
  for (const start of next.keys()) {
    const loop: Outline = []
    // Taking each side out as it is walked ends the loop and keeps a side from being used twice. A
    // start whose sides are already gone gives a single point.
    for (let at: number | undefined = start; at !== undefined; at = next.get(at)?.pop())
      loop.push([left + (at % (width + 1)), top + Math.floor(at / (width + 1))])
    // The first and last points of a closed loop are the same, so it is simplified in two halves
    // that have different ends. Both contain the middle point; slice(1) drops the second one.
    const half = loop.length >> 1
    const simple = [...simpler(loop.slice(0, half + 1), 1), ...simpler(loop.slice(half), 1).slice(1)]
    if (simple.length > 3) loops.push(simple)
  }
  return loops
}

/** One path of all loops. The ways from the first to the others are gone there and back, and so enclose nothing. */
function pathOf(loops: Outline[], { width, height }: Size): string {
  const [first = [], ...others] = loops
  const points = [...first, ...others.flatMap(loop => [first[0]!, ...loop])]
  // Whole ten-thousandths of the width and height: x = 180 in a picture 720 wide becomes 2500.
  const places = points.map(([x, y]) => `${Math.round((x / width) * 1e4)},${Math.round((y / height) * 1e4)}`)
  return `M${places.join('L')}Z`
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [folder = 'sample-pictures', ...names] = process.argv.slice(2)
  const samples = await openSamples()
  try {
    await mkdir(folder, { recursive: true })
    const all = Object.keys(SCENES) as SceneName[]
    // Without names all scenes are drawn; a name that is not among the scenes is passed over.
    for (const name of all.filter(name => names.length === 0 || names.includes(name))) {
      const { file, known } = await samples.draw(name, resolve(folder))
      // Read and written anew for each picture: entries of other scenes stay, and those already
      // drawn are kept if a later one fails.
      writeAtomic(KNOWN, prettyJson({ ...(readJson(KNOWN) as object), [name]: known }))
      console.log(file)
    }
  } finally {
    await samples.close()
  }
}
