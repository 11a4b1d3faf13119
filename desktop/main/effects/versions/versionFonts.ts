// Which faces of this computer an effect draws with. Effects fall back on what is installed, and whoever opens one
// elsewhere sees other letters without them.

import { existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Cue } from '../../../../shared/effectFormat'
import { readRecord } from '../../../../shared/node/readEffectFile'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import { livePage } from '../../../../shared/playerPage'
import { FONT_FILE, type FontFamilies } from '../../media/fontFamilies'
import { coverageOf, faceBytes } from '../../media/fontFile'
import { shut } from '../drawing/effectStage'
import type { OpenStage, StageFont } from '../drawing/stage'
import { CONTENT, PLAYER_PAGE, TEMPLATE } from '../library/effectFiles'
import { cuesOf, drawnSize } from '../library/effectTexts'
import { type EffectVersion, filesIn, fontFile, sha256Of, type VersionFont } from './effectVersion'

/**
 * Together with the limit on cues this bounds the work to 72 drawings per effect.
 */
const FRAMES = 6
const CUES = 12
/** The fonts are the same in a small picture, which costs half the time. */
const SMALLER = 4
/**
 * Matches whole family names only, in any case. These words name no particular installed font, so
 * they do not count as asking for one.
 */
const GENERIC =
  /^(serif|sans-serif|monospace|cursive|fantasy|system-ui|ui-[\w-]+|math|emoji|fangsong|-apple-system|BlinkMacSystemFont|inherit|initial|unset)$/i

/** Notes the installed faces that the page names when it makes its own. */
const NOTE_LOCALS = `<script>
window.__lqLocals = []
window.FontFace = class extends FontFace {
  constructor(family, source, ...more) {
    super(family, source, ...more)
    if (typeof source !== 'string') return
    for (const [, , name] of source.matchAll(/local\\(\\s*(["']?)(.*?)\\1\\s*\\)/g)) __lqLocals.push({ family, name })
  }
}
</script>
`

export type FontsDeps = {
  openStage: OpenStage
  serveStaged: (key: string, folder: string) => () => void
  faceOnComputer: FontFamilies['faceOnComputer']
}

/**
 * Draws the effect, then keeps a copy of each installed face that it names itself or that had to
 * fill in for characters its own font files lack. Uses that share a face are gathered into one
 * entry.
 */
export async function fontsOf(
  { id, files }: EffectVersion,
  versionDir: string,
  deps: FontsDeps,
): Promise<VersionFont[]> {
  const dir = filesIn(versionDir)
  const covers = await Promise.all(
    files
      .filter(({ path }) => FONT_FILE.test(path))
      .map(async ({ path }) => coverageOf(await readFile(join(dir, path)))),
  )
  // Whitespace needs no glyph. Without font files in the effect every other character counts as
  // uncovered.
  const isUncovered = (char: string) => !/\s/.test(char) && !covers.some(has => has(char.codePointAt(0)!))
  // Null marks a face that could not be taken out, so that it is not tried again for the next use.
  const fonts = new Map<string, VersionFont | null>()
  // Holds promises, keyed by both names that the stage reports.
  const faces = new Map<string, ReturnType<FontsDeps['faceOnComputer']>>()
  function faceOf({ postscript, family }: StageFont) {
    const key = `${postscript} ${family}`
    const known = faces.get(key) ?? deps.faceOnComputer(postscript, family)
    faces.set(key, known) // the same few faces draw every frame, and their files are large
    return known
  }
  for (const use of await usesOf(id, dir, deps)) {
    if (use.custom) continue
    const face = await faceOf(use)
    // Every Mac has those.
    if (!face || face.file.startsWith('/System/')) continue
    const asked = use.families.filter(family => !GENERIC.test(family))
    const names = [use.postscript, use.family, face.family, face.zh, face.postscript].map(plain)
    // A single local name is taken as it is. Among several, only those that match one of the
    // face's own names count, since the others may stand for faces that were not drawn.
    const locals =
      use.locals.length === 1 ? use.locals : use.locals.filter(name => names.includes(plain(name)))
    const isNamed = asked.length + locals.length > 0
    // Fallback characters matter only where the effect loaded fonts of its own and did not name
    // this face.
    const chars = isNamed || use.loaded.length === 0 ? [] : [...use.text].filter(isUncovered)
    if (!isNamed && chars.length === 0) continue

    // One font file can hold several faces, so the path alone would mix them up.
    const key = `${face.file} ${face.index}`
    if (!fonts.has(key)) fonts.set(key, await keepFace(face, use, versionDir))
    const font = fonts.get(key)
    if (!font) continue
    font.families = merged(font.families, asked)
    font.locals = merged(font.locals, locals)
    if (chars.length === 0) continue
    const { families = [], chars: known = '' } = font.fallback ?? {}
    // Later uses add to what is known: "ab" followed by the characters b and c becomes "abc".
    font.fallback = { families: merged(families, use.loaded), chars: merged([...known], chars).join('') }
  }
  return [...fonts.values()].filter(font => font !== null)
}

/**
 * Makes spellings comparable: "Noto_Sans-SC Bold" becomes "notosansscbold", and a missing name
 * becomes empty.
 */
const plain = (name: string | null) => (name ?? '').toLowerCase().replace(/[\s_-]/g, '')
/**
 * Drops duplicates and keeps the order in which values first appeared.
 */
const merged = (known: string[], more: string[]) => [...new Set([...known, ...more])]

/** Draws the staged files themselves, so that what is told is true of them and not of a later change. */
async function usesOf(id: string, dir: string, { openStage, serveStaged }: FontsDeps): Promise<StageFont[]> {
  const texts = {
    template: { value: readRecord(dir, TEMPLATE), text: '' },
    content: { value: readRecord(dir, CONTENT), text: '' },
    problems: [],
  }
  // The script has to stand before the root element, so that FontFace is already replaced when
  // later scripts of the page create faces.
  const page = livePage(id, id).replace('<div id="root">', tag => NOTE_LOCALS + tag)
  await writeFile(join(dir, PLAYER_PAGE), page)
  const { width, height } = drawnSize(texts.template.value?.canvas)
  const endServing = serveStaged(id, dir)
  let stage: Awaited<ReturnType<OpenStage>> | null = null
  try {
    // Rounded up to whole pixels: a width of 1921 gives 481.
    stage = await openStage(Math.ceil(width / SMALLER), Math.ceil(height / SMALLER))
    await stage.load(`ry://gallery/${id}/live/index.html?export`)
    const uses: StageFont[] = []
    // One cue after the other, because they all draw on the same stage.
    for (const cue of cuesOf(texts).slice(0, CUES)) uses.push(...(await usesOfCue(stage, cue)))
    return uses
  } finally {
    // Runs after failures too, when the stage may still be null. The folder is served until the
    // stage is shut.
    await shut(stage)
    endServing()
  }
}

async function usesOfCue(stage: Awaited<ReturnType<OpenStage>>, cue: Cue): Promise<StageFont[]> {
  const { frames } = await stage.show(cue)
  const uses: StageFont[] = []
  for (let moment = 0; moment < FRAMES; moment++) {
    // Takes the middle of six equal parts: 30 frames give 2, 7, 12, 17, 22 and 27. A cue of one
    // frame is drawn at 0 each time.
    await stage.draw(Math.min(frames - 1, Math.floor(((moment + 0.5) / FRAMES) * frames)))
    uses.push(...(await stage.fonts()))
  }
  return uses
}

type Face = NonNullable<Awaited<ReturnType<FontsDeps['faceOnComputer']>>>

/** Null for a face that cannot be taken out of its file. */
async function keepFace(
  { file, index, weight, italic, glyphs }: Face,
  { postscript, family }: StageFont,
  versionDir: string,
): Promise<VersionFont | null> {
  const bytes = faceBytes(await readFile(file), index)
  if (!bytes) return null
  // The digest is of the single face taken out, not of the installed file, which may hold more.
  const sha256 = sha256Of(bytes)
  const kept = fontFile(versionDir, sha256)
  await mkdir(dirname(kept), { recursive: true })
  // The name is the digest, so a file already there has the same content.
  if (!existsSync(kept)) writeAtomic(kept, bytes)
  // New lists for each face, because the caller goes on to fill them in.
  const found = { families: [], fallback: null, locals: [] }
  return { sha256, size: bytes.length, ...found, name: postscript || family, weight, italic, glyphs }
}
