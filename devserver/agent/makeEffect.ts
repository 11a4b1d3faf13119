// Makes the effect of a found style: looks at the original until it can be drawn again, writes the sources, and
// compares what they draw with the video.

import type { ElementKind } from '../../shared/effectFormat'
import { asList, asString, isNumber, isRecord, type JsonRecord } from '../../shared/narrow'
import type { Project } from '../projects'
import { languageOf } from '../work'
import { appearancesOf } from './appearances'
import { keywordAnswer, type Made, summaryOf } from './describeMade'
import { type EffectFiles, isStill, letterFiles, rounded, stickerFiles } from './effectFiles'
import { type Area, createFilm, type FilmFacts } from './film'
import { findFolder, jsonIn } from './findFolder'
import { type Hand, RunFailure, type Script } from './runs'
import { type Check, seeLetters } from './seeLetters'
import { seeSticker } from './seeSticker'
import { changed, wishedChanges } from './wishes'

/**
 * Nothing in `body` has been checked yet: `factsIn` tests the numbers of the video before anything
 * is divided by them.
 */
type Asked = {
  project: Project
  style: JsonRecord
  found: { segments: JsonRecord[] }
  body: JsonRecord
}

const hubFolders = { get: 'Plumcast', add: 'Dabcast' }
const mostRounds = 2
/** Nobody sees less than this many pixels, or this part of the size. */
const fineGap = 0.6
/**
 * Held against the distance of the growth factor from 1: a factor of 1.003 passes as the right
 * size, 1.006 does not.
 */
const fineSize = 0.004

export function makeEffect({ project, style, found, body }: Asked): Script {
  return async hand => {
    const names = languageOf(body.names)
    const title = asString(style.title)
    const facts = factsIn(body.video)
    const folder = await findFolder(hand, {
      parent: hubFolders[project.hub],
      record: 'project.json',
      id: project.id,
      likely: `${hubFolders[project.hub]}/${project.name}`,
    })
    if (!folder) throw new RunFailure('no-video', 'the project is not on this computer')
    const seen = appearancesOf(style, found.segments, body.spans)
    if (!seen) throw new RunFailure('no-style', 'the finder has not kept where this style is')

    const [first] = seen.appearances
    const last = seen.appearances.at(-1)!
    // Half a second of margin on both sides, but nothing later than two seconds after the first
    // appearance begins. A style seen from 3 s to 10 s gives 2.5 to 5; one that begins at 0.2 s
    // starts at 0.
    const [start, end] = [Math.max(0, first!.from - 0.5), Math.min(last.to + 0.5, first!.to + 2)]
    // The stretch is cut into fifteen steps, but none shorter than 0.1 s: 2.5 seconds give a step
    // of about 0.167.
    const every = Math.max(0.1, (end - start) / 15)
    await hand.tool('sheet', { project: folder, start, end, every })
    const canvas = { width: facts.width, height: facts.height, fps: facts.fps }
    const origin = { kind: 'made', project: project.id, style: style.id }
    const { json } = await hand.tool('new_effect', { name: title, origin, canvas })
    const effect = { id: asString(json.id), folder: asString(json.folder) }
    // Told before the looking begins, so that the run names the effect even when a later step
    // fails.
    hand.made(effect)

    const film = createFilm(hand, folder, facts)
    const isSticker = seen.appearances.every(({ lines }) => lines.length === 0)
    const kind = kindOf(style.kind, isSticker)
    // Both branches answer in the same shape, so everything from here on is shared. They use
    // `film` and `kind`, which must have their values before this call.
    const { files, check, made, png } = isSticker ? await stickerEffect() : await letterEffect()

    async function stickerEffect() {
      const sight = await seeSticker(hand, film, seen!)
      const { x, y } = sight.picture
      const about = aboutOf({ ...sight, by: 'all', x, y })
      const summary = summaryOf(about, names)
      const written = stickerFiles({ ...sight, name: title, summary, kind, canvas }, names)
      return { files: written, check: sight.check, made: about, png: sight.png }
    }
    async function letterEffect() {
      const sight = await seeLetters(hand, film, folder!, seen!, kind)
      const about = aboutOf(sight)
      const summary = summaryOf(about, names)
      const written = letterFiles({ ...sight, name: title, summary, kind, canvas }, names)
      return { files: written, check: sight.check, made: about, png: null }
    }
    type Sight = Pick<Made, 'by' | 'enter'> &
      Parameters<typeof isStill>[0] & { x: number; y: number; plate?: unknown; highlight?: unknown }
    // The place becomes a part of the frame, so that it holds for any video size: an x of 540 in a
    // width of 1080 gives 0.5.
    function aboutOf(sight: Sight): Made {
      return {
        ...{
          kind,
          title,
          by: sight.by,
          enter: sight.enter,
          isStill: isStill(sight) && sight.by === 'all' && kind !== 'regular',
        },
        hasPlate: Boolean(sight.plate),
        hasHighlight: Boolean(sight.highlight),
        across: sight.x / facts.width,
        down: sight.y / facts.height,
      }
    }

    hand.phase('write')
    hand.say(summaryOf(made, names))
    if (png) {
      const path = `${effect.folder}/public/sticker.png`
      await hand.tool('put_file', { path, base64: png.toString('base64') })
    }
    // The style's own name asks for nothing, though it may well be "Yellow title".
    const wished = withWishes(files, asString(body.text).replaceAll(title, ''))
    for (const [name, content] of Object.entries(wished.files)) {
      await hand.tool('write_file', { path: `${effect.folder}/${name}`, content })
    }
    await build(hand, effect.folder)

    hand.phase('refine')
    hand.made({ ...effect, class: files.class })
    // `withWishes` hands back the very same object when nothing was wished, so identity tells.
    // With wishes the rounds are skipped, because fitting the effect to the video could undo a
    // wished place or size.
    const isAsSeen = wished === files
    for (let round = 1; round <= mostRounds && isAsSeen; round++) {
      if (!(await bringCloser(hand, { folder, effect: effect.folder, check, isSticker }))) break
    }

    hand.phase('check')
    // The rounds may have rewritten `template.json` since the first build, so what is handed over
    // has to build too.
    await build(hand, effect.folder)
    const middle = Math.round(check.seconds * 1000) / 1000
    const drawn = await drawnAt(hand, { folder, effect: effect.folder, seconds: [middle] })
    // It matters here that something is drawn, not where: a place that is still a little off does
    // not fail the run.
    if (!drawn[0]) throw new RunFailure('extract-unfinished', 'the effect draws nothing')
    hand.phase('serve')
    hand.made({ ...effect, class: files.class, words: keywordAnswer(made) })
  }
}

function factsIn(raw: unknown): FilmFacts {
  const video = isRecord(raw) ? raw : {}
  const { width, height, fps, duration } = video
  // One missing, zero or negative value refuses the whole video; the cast below rests on this
  // test.
  if (![width, height, fps, duration].every(value => isNumber(value) && value > 0)) {
    throw new RunFailure('no-video', 'the video has no size')
  }
  return { width, height, fps, duration } as FilmFacts
}

/**
 * Letters of any kind but 'regular', even of none, count as 'flower'. For a sticker the found kind
 * is not looked at.
 */
const kindOf = (raw: unknown, isSticker: boolean): ElementKind =>
  isSticker ? 'other' : raw === 'regular' ? 'regular' : 'flower'

function withWishes(files: EffectFiles, text: string): EffectFiles {
  const template = jsonIn(files.files['template.json']!)
  const changes = wishedChanges(text, template)
  // Must stay the same object, not a copy: the caller takes a new one as a sign of wishes and
  // would skip the refining.
  if (changes.length === 0) return files
  const next = changes.reduce(changed, template)
  return { ...files, files: { ...files.files, 'template.json': `${JSON.stringify(next, null, 2)}\n` } }
}

export async function build(hand: Hand, effect: string) {
  const { json } = await hand.tool('build', { effect })
  // Anything but a literal true is a failure, and the first error alone reaches the message.
  if (json.ok === true) return
  const [error] = asList(json.errors).filter(isRecord)
  throw new RunFailure('extract-unfinished', `the effect does not build: ${asString(error?.message)}`)
}

async function drawnAt(
  hand: Hand,
  { folder, effect, seconds }: { folder: string; effect: string; seconds: number[] },
): Promise<(Area | null)[]> {
  const { json } = await hand.tool('render', { effect, project: folder, times: seconds })
  return asList(json.times).map(time => {
    const box = isRecord(time) && isRecord(time.drawn) ? time.drawn : null
    // A box that lacks one of its four numbers counts as nothing drawn.
    return box && [box.x, box.y, box.w, box.h].every(isNumber) ? (box as Area) : null
  })
}

/** Moves and sizes the effect until it covers the original. False when there is nothing left to do. */
async function bringCloser(
  hand: Hand,
  about: { folder: string; effect: string; check: Check; isSticker: boolean },
): Promise<boolean> {
  const { effect, check, isSticker } = about
  const [drawn] = await drawnAt(hand, { ...about, seconds: [check.seconds] })
  if (!drawn) return false
  const { box } = check
  // Measured between the centres, so that a difference in size is not taken for a shift. A box at
  // x 100, 200 wide, against a drawing at 90, 210 wide, gives 200 - 195 = 5 px to the right.
  const right = box.x + box.w / 2 - drawn.x - drawn.w / 2
  const down = box.y + box.h / 2 - drawn.y - drawn.h / 2
  // One factor for both directions, the geometric mean of the two ratios: 200 × 50 against 190 ×
  // 50 gives about 1.026.
  const grow = Math.sqrt((box.w / drawn.w) * (box.h / drawn.h))
  hand.think(`Δ ${right.toFixed(1)}, ${down.toFixed(1)} px, × ${grow.toFixed(3)}`)
  const isPlaced = Math.hypot(right, down) < fineGap
  // A factor more than 15 percent off leaves the size alone as well: 1.05 is corrected, 1.3 is
  // not, though the place still is.
  const isSized = Math.abs(grow - 1) < fineSize || Math.abs(grow - 1) > 0.15
  if ((isPlaced && isSized) || isSticker) return false

  const path = `${effect}/template.json`
  const template = jsonIn((await hand.tool('read_file', { path })).text)
  const styles = ['parts', 'text', 'styles'].reduce<unknown>(
    (inner, key) => (isRecord(inner) ? inner[key] : undefined),
    template,
  )
  // Without these three numbers there is nothing to correct, which ends the rounds but not the
  // run.
  if (!isRecord(styles) || ![styles.x, styles.y, styles.size].every(isNumber)) return false
  const { x, y, size } = styles as { x: number; y: number; size: number }
  // Place and size change in one step, so the next round measures what both did together. A factor
  // of 1.026 turns a size of 80 into 82.08.
  const next = [
    { path: ['parts', 'text', 'styles', 'x'], value: rounded(x + right) },
    { path: ['parts', 'text', 'styles', 'y'], value: rounded(y + down) },
    { path: ['parts', 'text', 'styles', 'size'], value: rounded(isSized ? size : size * grow) },
  ].reduce(changed, template)
  await hand.tool('write_file', { path, content: `${JSON.stringify(next, null, 2)}\n` })
  return true
}
