// Makes the effect of a found style: looks at the original until it can be drawn again, writes the sources, and
// compares what they draw with the video.

import type { ElementKind } from '../../../shared/effectFormat'
import { asString, isNumber, isRecord, type JsonRecord } from '../../../shared/narrow'
import type { Project } from '../../projects'
import { languageOf } from '../../work'
import { RunFailure, type Script } from '../runs'
import { appearancesOf, settledIn } from '../seeing/appearances'
import { createFilm, type FilmFacts } from '../seeing/film'
import { type StudiedFont, seeLetters } from '../seeing/seeLetters'
import { seeSticker } from '../seeing/seeSticker'
import { changed, wishedChanges } from '../talking/wishes'
import { build } from './buildEffect'
import { keywordAnswer, type Made, summaryOf } from './describeMade'
import { findFolder, jsonIn } from './findFolder'
import { hasChinese } from './fonts'
import { matchVideo } from './matchVideo'
import { type EffectFiles, isStill, letterFiles, stickerFiles } from './seenToFiles'

type Asked = {
  project: Project
  style: JsonRecord
  found: { segments: JsonRecord[] }
  body: JsonRecord
}

const hubFolders = { get: 'Plumcast', add: 'Dabcast' }

/**
 * Returns a script that does its work when it is run with a hand. Size, project folder and
 * appearances are checked before `new_effect`, so a run that fails on one of them leaves no effect
 * behind.
 */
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

    const canvas = { width: facts.width, height: facts.height, fps: facts.fps }
    const origin = { kind: 'made', project: project.id, style: style.id }
    const { json } = await hand.tool('new_effect', { name: title, origin, canvas })
    const effect = { id: asString(json.id), folder: asString(json.folder) }
    // Reported as soon as the folder exists. Later calls repeat it with the class, and at the end
    // with the keyword answer too.
    hand.made(effect)

    const film = createFilm(hand, folder, facts)
    // One line of text in one appearance is enough to make it lettering. For a sticker, `kindOf`
    // does not look at the style's own kind.
    const isSticker = seen.appearances.every(({ lines }) => lines.length === 0)
    const kind = kindOf(style.kind, isSticker)
    // The functions below can be called before they are written, but they read `canvas`, `film`
    // and `kind`, which must have their values by now.
    const { files, settled, made, png } = isSticker ? await stickerEffect() : await letterEffect()

    async function stickerEffect() {
      const sight = await seeSticker(hand, film, seen!)
      const { x, y } = sight.picture
      const about = aboutOf({ ...sight, by: 'all', x, y })
      const summary = summaryOf(about, names)
      const written = stickerFiles({ ...sight, name: title, summary, kind, canvas }, names)
      return { files: written, settled: sight.settled, made: about, png: sight.png }
    }
    /** The measuring kit knows all fonts of this computer, where the computer can read. */
    async function studiedFonts(): Promise<StudiedFont[]> {
      const first = seen!.appearances[0]!
      // What it finds comes into the effect, and Chinese fonts are far too large for that.
      if (first.lines.some(({ text }) => hasChinese(text))) return []
      // What is there already before the first of these moments counts as part of the video.
      const spans = [first.from, settledIn(first)].map(at => ({ from: Math.max(0, at - 0.1), to: at + 0.1 }))
      const ask = { effect: effect.folder, project: folder, title, spans, names }
      const { ok, json } = await hand.tryTool('study', ask)
      if (!ok || !isRecord(json.files)) return [] // a make goes on without it
      const { tokens } = jsonIn(asString(json.files['template.json']))
      // Of the template's tokens only those with a file are kept, which leaves out plain numbers
      // and colours.
      return Object.values(isRecord(tokens) ? tokens : {})
        .filter(isRecord)
        .map(({ value, file }) => ({ family: asString(value), file: asString(file) }))
        .filter(({ file }) => file)
    }
    async function letterEffect() {
      // `studiedFonts` is handed over without being called, so the study costs nothing unless
      // `seeLetters` asks for it.
      const sight = await seeLetters(hand, film, folder!, seen!, kind, studiedFonts)
      const about = aboutOf(sight)
      const summary = summaryOf(about, names)
      const written = letterFiles({ ...sight, name: title, summary, kind, canvas }, names)
      return { files: written, settled: sight.settled, made: about, png: null }
    }
    type Sight = Pick<Made, 'by' | 'enter'> &
      Parameters<typeof isStill>[0] & { x: number; y: number; plate?: unknown; highlight?: unknown }
    // Places in pixels become fractions here: x 960 in a video 1920 wide gives across 0.5. A style
    // is still only if nothing moves, it comes all at once and it is no regular caption.
    function aboutOf(sight: Sight): Made {
      return {
        kind,
        title,
        by: sight.by,
        enter: sight.enter,
        isStill: isStill(sight) && sight.by === 'all' && kind !== 'regular',
        hasPlate: Boolean(sight.plate),
        hasHighlight: Boolean(sight.highlight),
        across: sight.x / facts.width,
        down: sight.y / facts.height,
      }
    }

    hand.phase('write')
    hand.say(summaryOf(made, names))
    // Only stickers have a picture. It is put into the folder before the build, under the public
    // files from which the effect loads it.
    if (png) {
      const path = `${effect.folder}/public/sticker.png`
      await hand.tool('put_file', { path, base64: png.toString('base64') })
    }
    // The style's own name asks for nothing, though it may well be "Yellow title".
    const wished = withWishes(files, asString(body.text).replaceAll(title, ''))
    // Everything is written before the build, and the build comes before `matchVideo`, which
    // renders the effect. A failed build throws and ends the run here.
    for (const [name, content] of Object.entries(wished.files)) {
      await hand.tool('write_file', { path: `${effect.folder}/${name}`, content })
    }
    await build(hand, effect.folder)

    // `matchVideo` calls this after its first comparison. An effect that is too unlike the video
    // throws before that, so its class is never reported.
    const show = () => {
      hand.phase('refine')
      hand.made({ ...effect, class: files.class })
    }
    // Gets the files as seen, even when wishes changed the template on disk. Mending may write
    // that template back, but it runs only when `wished` and `files` are one object, so no wish is
    // lost.
    await matchVideo(hand, {
      effect: effect.folder,
      project: folder,
      canvas,
      files,
      seconds: settled,
      show,
      isAsSeen: wished === files,
    })
    hand.phase('check')
    hand.phase('serve')
    hand.made({ ...effect, class: files.class, words: keywordAnswer(made) })
  }
}

/**
 * All four numbers have to be above zero, since sizes and times are divided by them later. A
 * missing video becomes an empty record and fails the same check, and the cast at the end rests on
 * it.
 */
function factsIn(raw: unknown): FilmFacts {
  const video = isRecord(raw) ? raw : {}
  const { width, height, fps, duration } = video
  if (![width, height, fps, duration].every(value => isNumber(value) && value > 0)) {
    throw new RunFailure('no-video', 'the video has no size')
  }
  return { width, height, fps, duration } as FilmFacts
}

const kindOf = (raw: unknown, isSticker: boolean): ElementKind =>
  isSticker ? 'other' : raw === 'regular' ? 'regular' : 'flower'

function withWishes(files: EffectFiles, text: string): EffectFiles {
  const template = jsonIn(files.files['template.json']!)
  const changes = wishedChanges(text, template)
  // The same object has to come back when nothing is wished. The caller compares by identity, and
  // a copy would switch off the comparison with the video.
  if (changes.length === 0) return files
  // Wishes are applied in order, each to the result of the one before.
  const next = changes.reduce(changed, template)
  return { ...files, files: { ...files.files, 'template.json': `${JSON.stringify(next, null, 2)}\n` } }
}
